/** The JSON text of a value, or nothing when JSON can't hold it. */
export function jsonTextOf(value: unknown, indent?: number): string | undefined {
  try {
    return JSON.stringify(value, null, indent);
  } catch {
    return undefined; // a cycle or a bigint
  }
}
