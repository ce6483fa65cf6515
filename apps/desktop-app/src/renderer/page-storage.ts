/** A choice that the student made earlier; none when the browser refuses its storage. */
export function readStored(key: string): string | undefined {
  try {
    return localStorage.getItem(key) ?? undefined;
  } catch {
    return undefined;
  }
}

/** Where the browser refuses its storage, a choice lasts until the next load. */
export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // As said above.
  }
}

/** What was stored as a list; an empty one when something else stands there. */
export function readStoredList(key: string): unknown[] {
  try {
    const stored: unknown = JSON.parse(readStored(key) ?? '[]');
    return Array.isArray(stored) ? stored : [];
  } catch {
    return []; // not written by this page
  }
}
