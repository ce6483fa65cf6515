import { readStored, writeStored } from '../page-storage';
import type { PendingAttachment } from './attachments/attachment-utils';

/** What the student has written and not sent, for each conversation that they have left. */
export interface Drafts {
  keep(conversationId: string, draft: Draft): void;
  take(conversationId: string | undefined): Draft | undefined;
  /** Carries the texts over to the page that is loaded next; whoever starts the app anew begins with an empty box. */
  store(): void;
  forgetAll(): void;
}

export interface Draft {
  text: string;
  attachments: readonly PendingAttachment[];
}

type StoredText = [conversationId: string, text: string];

const DRAFTS_KEY = 'zolt-drafts';

export function createDrafts(): Drafts {
  const drafts = new Map(readTexts().map(([id, text]): [string, Draft] => [id, { text, attachments: [] }]));
  storeTexts([]);
  return {
    keep(conversationId, draft) {
      if (draft.text || draft.attachments.length > 0) drafts.set(conversationId, draft);
    },
    take(conversationId) {
      const draft = drafts.get(conversationId ?? '');
      drafts.delete(conversationId ?? '');
      return draft;
    },
    store: () => storeTexts([...drafts].map(([id, { text }]) => [id, text])),
    forgetAll: () => drafts.clear(),
  };
}

function readTexts(): StoredText[] {
  return JSON.parse(readStored(DRAFTS_KEY, 'sessionStorage') ?? '[]');
}

function storeTexts(texts: readonly StoredText[]): void {
  writeStored(DRAFTS_KEY, JSON.stringify(texts), 'sessionStorage');
}
