import type { MessageAttachment } from '@zolt/agent-runtime/protocol/chat';
import { messageAttachmentOf } from './attachments/attachment-utils';

/** What the student has written and not sent, for each conversation that they have left. */
export interface Drafts {
  keep(conversationId: string, draft: Draft): void;
  take(conversationId: string | undefined): Draft | undefined;
  /** Carries them over to the page that is loaded next; whoever starts the app anew begins with an empty box. */
  store(): void;
  forgetAll(): void;
}

export interface Draft {
  text: string;
  attachments: readonly Required<MessageAttachment>[];
}

export function createDrafts(): Drafts {
  const drafts = new Map<string, Draft>(history.state?.drafts);
  history.replaceState(null, '');
  return {
    keep(conversationId, draft) {
      if (draft.text || draft.attachments.length > 0) drafts.set(conversationId, draft);
    },
    take(conversationId) {
      const draft = drafts.get(conversationId ?? '');
      drafts.delete(conversationId ?? '');
      return draft;
    },
    store() {
      const stored = [...drafts].map(([id, { text, attachments }]): [string, Draft] => [
        id,
        { text, attachments: attachments.map(messageAttachmentOf) },
      ]);
      history.replaceState({ drafts: stored }, ''); // a storage of the browser has no room for the files
    },
    forgetAll: () => drafts.clear(),
  };
}
