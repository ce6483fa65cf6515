/** Returns the JSON text of a value, or undefined if JSON can't represent the value. */
export function jsonTextOf(value: unknown, indent?: number): string | undefined {
  try {
    return JSON.stringify(value, null, indent);
  } catch {
    return undefined; // fails for a circular value or a bigint
  }
}
