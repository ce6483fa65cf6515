/** Decodes percent-encoded characters, and leaves every other `%` as it is: "50%25" and "50%" both give "50%". */
export function decodeWhereEncoded(text: string): string {
  return text.replace(/(%[0-9a-f]{2})+/gi, (bytes) => {
    try {
      return decodeURIComponent(bytes);
    } catch {
      return bytes; // not UTF-8: a plain percentage, or another encoding
    }
  });
}
