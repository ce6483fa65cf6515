import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { acceptTexts, openJsonFile } from '../storage/json-store';

/** What this computer must remember of the cloud's conversations until it hears from the cloud again. */
export interface CloudNotes {
  /** When the cloud had last heard of a conversation, at the time when this computer knew all of it. */
  getSeenAt(conversationId: string): string | undefined;
  setSeenAt(conversationId: string, seenAt: string): void;
  /** Those that the account has deleted here, and that the cloud may still have. */
  deletedBy(accountKey: string): string[];
  noteDeleted(accountKey: string, conversationId: string): void;
  /** The cloud does not have it any more. */
  forgetDeleted(conversationId: string): void;
}

interface Notes {
  seenAt: Map<string, string>;
  /** The account key by conversation id. */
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
