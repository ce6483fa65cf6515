/** Quotes a text so that a shell reads it as one argument. */
export function quote(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}
