/** A 32-bit fingerprint of a text: it tells whether a text has changed, and protects nothing. */
export function djb2(text: string): string {
  let hash = 5381;
  for (let index = 0; index < text.length; index += 1) {
    hash = (Math.imul(hash, 33) + text.charCodeAt(index)) | 0;
  }
  return (hash >>> 0).toString(16);
}
