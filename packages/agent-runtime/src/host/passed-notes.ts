import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';

export interface PassedNotesOptions {
  /** The messages that opened the running turn, whose notes still apply. */
  turnOpening: readonly ConversationMessage[];
  guidanceStarts: Conversation['guidanceStarts'];
  /** Exact texts to remove from the notes of earlier turns. */
  passingTexts: readonly string[];
}

/**
 * Returns the messages, without the mission guidance and the rules on how to answer in the notes of earlier turns.
 * Otherwise, the model would still follow a mission that has ended. Notes about attachments stay.
 */
export function withoutPassedNotes(
  messages: readonly ConversationMessage[],
  { turnOpening, guidanceStarts = {}, passingTexts }: PassedNotesOptions,
): ConversationMessage[] {
  return messages.flatMap((message) => {
    const [block] = message.content;
    const isPassedNote = message.role === 'user' && message.isMeta && !turnOpening.includes(message);
    if (!isPassedNote || block?.type !== 'text') return [message];
    const ownText = block.text.slice(0, guidanceStarts[message.messageId ?? '']);
    const text = passingTexts.reduce((rest, passing) => rest.replace(passing, ''), ownText).trim();
    return text ? [{ ...message, content: [{ type: 'text', text }] }] : [];
  });
}

/**
 * Stores where the guidance starts in the newest message, which ends with the guidance. Also forgets the positions in
 * messages that no longer exist.
 */
export function rememberGuidance(conversation: Conversation, guidance: string): void {
  const { messages, guidanceStarts = {} } = conversation;
  const { messageId = '', content = [] } = messages.at(-1) ?? {};
  const [note] = content;
  if (note?.type !== 'text') return;
  const ids = new Set(messages.map((message) => message.messageId));
  const kept = Object.entries(guidanceStarts).filter(([id]) => ids.has(id));
  conversation.guidanceStarts = Object.fromEntries([
    ...kept,
    [messageId, note.text.length - guidance.trim().length],
  ]);
}
