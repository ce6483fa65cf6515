/** More than a student comes back to; the oldest ones go. */
const MAX_STORED_DRAFTS = 100;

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

/**
 * What a student has typed and what is not safe anywhere else yet, by what it belongs to. It outlives the page, which
 * may end at any moment.
 */
export interface StoredDrafts<Draft> {
  ids(): string[];
  get(id: string): Draft | undefined;
  set(id: string, draft: Draft): void;
  delete(id: string): void;
}

export function openStoredDrafts<Draft>(
  key: string,
  isDraft: (value: unknown) => value is Draft,
): StoredDrafts<Draft> {
  const isEntry = (entry: unknown): entry is [string, Draft] =>
    Array.isArray(entry) && typeof entry[0] === 'string' && isDraft(entry[1]);
  const drafts = new Map(readStoredList(key).filter(isEntry).slice(-MAX_STORED_DRAFTS));
  const write = () => writeStored(key, JSON.stringify([...drafts]));
  return {
    ids: () => [...drafts.keys()],
    get: (id) => drafts.get(id),
    set(id, draft) {
      drafts.set(id, draft);
      write();
    },
    delete(id) {
      if (drafts.delete(id)) write();
    },
  };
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
