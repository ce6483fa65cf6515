/** Limit for stored drafts: more than a student returns to. Beyond it, the oldest are dropped. */
const MAX_STORED_DRAFTS = 100;

/** Returns a stored setting. Undefined if there is none, or if the browser denies access to its storage. */
export function readStored(key: string): string | undefined {
  try {
    return localStorage.getItem(key) ?? undefined;
  } catch {
    return undefined;
  }
}

/** Stores a setting. If the browser denies access to its storage, the setting lasts until the next load. */
export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // The setting then lasts until the next load.
  }
}

/**
 * The student's unsaved texts by id, such as the project's id for a note. They outlast the page, which may close at any
 * moment.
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

/** Returns a stored list, or an empty one if the stored value is no list. */
export function readStoredList(key: string): unknown[] {
  try {
    const stored: unknown = JSON.parse(readStored(key) ?? '[]');
    return Array.isArray(stored) ? stored : [];
  } catch {
    return []; // the JSON is invalid, so this page did not write it
  }
}
