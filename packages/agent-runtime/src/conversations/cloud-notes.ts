import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { acceptTexts, openJsonFile } from '../storage/json-store';

/**
 * Notes on the cloud's conversations: how current this computer's copies are, and which deletions the cloud may have
 * missed.
 */
export interface CloudNotes {
  /**
   * The `lastSeenAt` that the cloud reported when this computer last had all messages of the conversation. If the cloud
   * now reports another value, there may be new messages.
   */
  getSeenAt(conversationId: string): string | undefined;
  setSeenAt(conversationId: string, seenAt: string): void;
  /** Ids of the conversations that the account deleted here and that the cloud may still have. */
  deletedBy(accountKey: string): string[];
  noteDeleted(accountKey: string, conversationId: string): void;
  /** Call this once the cloud needs no further delete request. */
  forgetDeleted(conversationId: string): void;
}

interface Notes {
  seenAt: Map<string, string>;
  /** Maps the id of each deleted conversation to the key of its account. */
  deleted: Map<string, string>;
}

export function initCloudNotes(userDataDir: string): CloudNotes {
  const file = openJsonFile(join(userDataDir, 'zolt-cloud-notes.json'), acceptNotes);
  let cached: Notes | undefined;

  function load(): Notes {
    cached ??= file.read() ?? { seenAt: new Map(), deleted: new Map() };
    return cached;
  }

  function save(): void {
    const { seenAt, deleted } = load();
    const content = {
      version: 1,
      seenAt: Object.fromEntries(seenAt),
      deleted: Object.fromEntries(deleted),
    };
    try {
      file.write(JSON.stringify(content));
    } catch (error) {
      console.warn('[ZOLT] cloud notes persist failed:', error);
    }
  }

  return {
    getSeenAt: (id) => load().seenAt.get(id),
    setSeenAt(id, seenAt) {
      if (load().seenAt.get(id) === seenAt) return;
      load().seenAt.set(id, seenAt);
      save();
    },
    deletedBy: (accountKey) =>
      [...load().deleted].filter(([, owner]) => owner === accountKey).map(([id]) => id),
    noteDeleted(accountKey, id) {
      load().deleted.set(id, accountKey);
      load().seenAt.delete(id);
      save();
    },
    forgetDeleted(id) {
      if (load().deleted.delete(id)) save();
    },
  };
}

function acceptNotes(content: unknown): Notes | undefined {
  if (!isRecord(content) || content.version !== 1) return undefined;
  return { seenAt: acceptTexts(content.seenAt), deleted: acceptTexts(content.deleted) };
}
