import type { MessageAttachment } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { readStoredList, writeStored } from '../page-storage';
import { messageAttachmentOf } from './attachments/attachment-utils';

/**
 * What the student has written and not sent, for each conversation that they have left. It stays when they sign out:
 * nobody else comes to their conversations and folders.
 */
export interface Drafts {
  keep(conversationId: string, draft: Draft): void;
  /** For a conversation that has not begun, `newIn` names its folder. */
  take(conversationId: string | undefined, newIn: string | undefined): Draft | undefined;
  /** Carries them over to the page that is loaded next. */
  store(): void;
  /** Carries the texts over to the next start of the app, with that of a conversation that the student is still in. */
  storeTexts(open?: { conversationId: string; draft: Draft }): void;
}

export interface Draft {
  text: string;
  attachments: readonly Required<MessageAttachment>[];
  /**
   * The folder of a conversation that has not begun. No list leads back to it, so its draft is also for the next new
   * one there.
   */
  newIn?: string | undefined;
}

const TEXTS_KEY = 'zolt-message-drafts';

export function createDrafts(): Drafts {
  const drafts = new Map<string, Draft>(history.state?.drafts ?? readTexts());
  history.replaceState(null, '');
  return {
    keep(conversationId, draft) {
      if (draft.text || draft.attachments.length > 0) drafts.set(conversationId, draft);
    },
    take(conversationId, newIn) {
      const isWanted = ([id]: [string, Draft]) => id === conversationId;
      const isForNew = ([, draft]: [string, Draft]) => newIn !== undefined && draft.newIn === newIn;
      const [id, draft] = [...drafts].find(isWanted) ?? [...drafts].findLast(isForNew) ?? [];
      if (id !== undefined) drafts.delete(id);
      return draft;
    },
    store() {
      const stored = [...drafts].map(([id, draft]): [string, Draft] => [
        id,
        { ...draft, attachments: draft.attachments.map(messageAttachmentOf) },
      ]);
      history.replaceState({ drafts: stored }, ''); // a storage of the browser has no room for the files
    },
    storeTexts(open) {
      // An empty box may only mean that its text was put aside a moment ago.
      const all = new Map(open?.draft.text ? [...drafts, [open.conversationId, open.draft]] : drafts);
      const texts = [...all].filter(([, { text }]) => text);
      writeStored(TEXTS_KEY, JSON.stringify(texts.map(([id, { text, newIn }]) => [id, { text, newIn }])));
    },
  };
}

function readTexts(): [string, Draft][] {
  return readStoredList(TEXTS_KEY).flatMap((entry): [string, Draft][] => {
    const [id, draft] = Array.isArray(entry) ? entry : [];
    if (typeof id !== 'string' || !isRecord(draft) || typeof draft.text !== 'string') return [];
    const { text, newIn } = draft;
    return [[id, { text, attachments: [], ...(typeof newIn === 'string' && { newIn }) }]];
  });
}
