import { readStoredList, writeStored } from '../../page-storage';

/**
 * What the student has written and the platform has not confirmed, for each project. It outlives the page, which
 * may be closed before a note is saved.
 */
export interface NoteDrafts {
  keep(projectId: string, draft: NoteDraft): void;
  /** The platform has this text now. */
  settle(projectId: string, text: string): void;
  /** What the student has to see of a note that the platform gives like this. */
  apply(projectId: string, stored: string): string;
  forgetAll(): void;
}

export interface NoteDraft {
  text: string;
  /** What the platform had when the text was written. */
  base: string;
}

const DRAFTS_KEY = 'zolt-note-drafts';

export function createNoteDrafts(): NoteDrafts {
  const drafts = new Map(readStoredList(DRAFTS_KEY).filter(isDraftEntry));

  function write(): void {
    writeStored(DRAFTS_KEY, JSON.stringify([...drafts]));
  }

  return {
    keep(projectId, draft) {
      drafts.set(projectId, draft);
      write();
    },
    settle(projectId, text) {
      const draft = drafts.get(projectId);
      if (!draft) return;
      if (draft.text === text) drafts.delete(projectId);
      else draft.base = text; // the student has written on since
      write();
    },
    apply(projectId, stored) {
      const draft = drafts.get(projectId);
      if (!draft || draft.text === stored) return stored;
      // What the page had sent may have arrived without its knowing.
      if (draft.base === stored || draft.text.includes(stored)) return draft.text;
      return `${stored}\n\n${draft.text}`; // written somewhere else meanwhile: the student decides what stays
    },
    forgetAll() {
      if (drafts.size === 0) return;
      drafts.clear();
      write();
    },
  };
}

function isDraftEntry(entry: unknown): entry is [string, NoteDraft] {
  if (!Array.isArray(entry) || typeof entry[0] !== 'string') return false;
  const draft = entry[1] as Partial<NoteDraft> | null;
  return typeof draft?.text === 'string' && typeof draft.base === 'string';
}
