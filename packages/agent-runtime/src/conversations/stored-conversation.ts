import { type ContentBlock, UNNAMED_CONVERSATION_TITLE } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import type { StoredConversation } from './media-store';

/** Returns a stored conversation without its damaged parts, or undefined if it has no list of messages. */
export function acceptConversation(id: string, stored: unknown): StoredConversation | undefined {
  if (!isRecord(stored) || !Array.isArray(stored.messages)) return undefined;
  const { earlierMessages, unsentMessage, ...facts } = stored;
  return {
    ...(facts as unknown as StoredConversation),
    id,
    title: textOr(UNNAMED_CONVERSATION_TITLE, stored.title),
    createdAt: textOr('', stored.createdAt),
    updatedAt: textOr('', stored.updatedAt),
    messages: stored.messages.flatMap(acceptMessage),
    ...(Array.isArray(earlierMessages) && { earlierMessages: earlierMessages.flatMap(acceptMessage) }),
    ...(isUnsentMessage(unsentMessage) && { unsentMessage }),
  };
}

const textOr = (fallback: string, value: unknown) => (typeof value === 'string' ? value : fallback);

function isUnsentMessage(value: unknown): value is NonNullable<StoredConversation['unsentMessage']> {
  if (!isRecord(value) || !hasTexts(value, ['id', 'text'])) return false;
  const { attachments = [] } = value;
  return (
    Array.isArray(attachments) && attachments.every((file) => isRecord(file) && isStoredAttachment(file))
  );
}

const isStoredAttachment = (file: Record<string, unknown>) =>
  hasTexts(file, ['kind', 'mediaType']) && typeof (file.data ?? file.mediaId) === 'string';

function acceptMessage(message: unknown): StoredConversation['messages'] {
  if (!isRecord(message) || !Array.isArray(message.content)) return [];
  return [{ ...message, content: message.content.filter(isBlock) }];
}

/**
 * Required string members by block type. A block without them would make every turn or save of the conversation fail.
 */
const REQUIRED_BLOCK_TEXTS: ReadonlyMap<unknown, readonly string[]> = new Map([
  ['text', ['text']],
  ['error', ['message']],
  ['tool_use', ['toolUseId', 'name']],
]);

/** Required string members by kind of attachment. */
const REQUIRED_REF_TEXTS: ReadonlyMap<unknown, readonly string[]> = new Map([
  ['file', ['path']],
  ['editor', ['path']],
  ['selection', ['path']],
  ['folder', ['path']],
  ['symbol', ['name']],
  ['docs', ['url']],
]);

function isBlock(value: unknown): value is ContentBlock {
  if (!isRecord(value) || typeof value.type !== 'string') return false;
  switch (value.type) {
    case 'image': // a picture in the media folder has a `mediaId` instead of `data`
      return typeof (value.data ?? value.mediaId) === 'string';
    case 'attachment':
      return isRecord(value.ref) && isAttachmentRef(value.ref);
    default:
      return hasTexts(value, REQUIRED_BLOCK_TEXTS.get(value.type));
  }
}

function isAttachmentRef(ref: Record<string, unknown>): boolean {
  return hasTexts(ref, REQUIRED_REF_TEXTS.get(ref.kind)) && (ref.kind !== 'selection' || isRecord(ref.range));
}

function hasTexts(record: Record<string, unknown>, members: readonly string[] = []): boolean {
  return members.every((member) => typeof record[member] === 'string');
}
