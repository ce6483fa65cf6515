import { mergeTexts } from '@zolt/agent-protocol/merge-texts';
import { isRecord } from '@zolt/agent-protocol/records';
import { openStoredDrafts } from '../../page-storage';

/**
 * Notes that the platform has not confirmed yet, by project. They outlast the page, which may close before a note is
 * saved. They also outlast a sign-out, because no other student can open these projects.
 */
export interface NoteDrafts {
  keep(projectId: string, draft: NoteDraft): void;
  /** Call this when the platform is known to have `text`. */
  settle(projectId: string, text: string): void;
  /** Merges the draft into the platform's text, and returns the text to show. */
  apply(projectId: string, stored: string): string;
}

export interface NoteDraft {
  text: string;
  /** The platform's text that the student has edited. Base of the merge. */
  base: string;
  /** The text of the last save request. The platform may have saved it even if no response came. */
  sent?: string;
}

export function createNoteDrafts(): NoteDrafts {
  const drafts = openStoredDrafts('zolt-note-drafts', isNoteDraft);
  return {
    keep: drafts.set,
    settle(projectId, text) {
      const draft = drafts.get(projectId);
      if (draft?.text === text) drafts.delete(projectId);
      else if (draft) drafts.set(projectId, { ...draft, base: text }); // the student has typed more since
    },
    apply(projectId, stored) {
      const draft = drafts.get(projectId);
      if (!draft) return stored;
      return stored === draft.sent ? draft.text : mergeTexts(draft.base, stored, draft.text);
    },
  };
}

function isNoteDraft(value: unknown): value is NoteDraft {
  return isRecord(value) && typeof value.text === 'string' && typeof value.base === 'string';
}
