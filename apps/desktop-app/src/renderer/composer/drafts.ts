import type { MessageAttachment } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { readStoredList, writeStored } from '../page-storage';
import { messageAttachmentOf } from './attachments/attachment-utils';

/**
 * Unsent messages of the conversations that the student has left. They outlast a sign-out, because no other student can
 * open these conversations and folders.
 */
export interface Drafts {
  keep(conversationId: string, draft: Draft): void;
  /** Removes and returns a conversation's draft. For a conversation that has not begun, `newIn` is its folder. */
  take(conversationId: string | undefined, newIn: string | undefined): Draft | undefined;
  /** Keeps the drafts for the next page load. */
  store(): void;
  /** Keeps the texts for the next start of the app, including the text in the open conversation. */
  storeTexts(open?: { conversationId: string; draft: Draft }): void;
}

export interface Draft {
  text: string;
  attachments: readonly Required<MessageAttachment>[];
  /**
   * Folder of a conversation that has not begun. No list shows such a conversation, so the next new one in the folder
   * gets its draft.
   */
  newIn?: string | undefined;
}

const TEXTS_KEY = 'zolt-message-drafts';

export function createDrafts(): Drafts {
  const drafts = new Map<string, Draft>(navigation.currentEntry?.getState()?.drafts ?? readTexts());
  navigation.updateCurrentEntry({ state: null });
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
      // `localStorage` has no room for the attachments, and changes of `history.state` are lost at `pagehide`.
      navigation.updateCurrentEntry({ state: { drafts: stored } });
    },
    storeTexts(open) {
      // If the box is empty, its text may have just moved to `drafts`, where it must not be overwritten.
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
