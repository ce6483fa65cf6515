import { mergeTexts } from '@zolt/agent-protocol/merge-texts';
import { isRecord } from '@zolt/agent-protocol/records';
import { openStoredDrafts } from '../../page-storage';

/**
 * What the student has written and the platform has not confirmed, for each project. It outlives the page, which
 * may be closed before a note is saved, and their sign-in: only they come back to the project.
 */
export interface NoteDrafts {
  keep(projectId: string, draft: NoteDraft): void;
  /** The platform has this text now. */
  settle(projectId: string, text: string): void;
  /** What the student has to see of a note that the platform gives like this. */
  apply(projectId: string, stored: string): string;
}

export interface NoteDraft {
  text: string;
  /** What the platform had when the text was written. */
  base: string;
  /** What it was about to get then: that may have come through although no answer came. */
  sent?: string;
}

export function createNoteDrafts(): NoteDrafts {
  const drafts = openStoredDrafts('zolt-note-drafts', isNoteDraft);
  return {
    keep: drafts.set,
    settle(projectId, text) {
      const draft = drafts.get(projectId);
      if (draft?.text === text) drafts.delete(projectId);
      else if (draft) drafts.set(projectId, { ...draft, base: text }); // the student has written on since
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
