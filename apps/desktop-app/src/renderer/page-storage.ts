/** What lasts until the app is closed is for the next load of the page only. */
type Kind = 'localStorage' | 'sessionStorage';

/** A choice that the student made earlier; none when the browser refuses its storage. */
export function readStored(key: string, kind: Kind = 'localStorage'): string | undefined {
  try {
    return window[kind].getItem(key) ?? undefined;
  } catch {
    return undefined;
  }
}

/** Where the browser refuses its storage, a choice lasts until the next load. */
export function writeStored(key: string, value: string, kind: Kind = 'localStorage'): void {
  try {
    window[kind].setItem(key, value);
  } catch {
    // As said above.
  }
}
