import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';

export interface PassedNotesOptions {
  /** What opened the turn that runs: its notes hold. */
  turnOpening: readonly ConversationMessage[];
  guidanceStarts: Conversation['guidanceStarts'];
  /** What a note may say for its own turn only, word for word. */
  passingTexts: readonly string[];
}

/**
 * The conversation without what earlier notes said of a mission and of the language to answer in: it was for their own
 * turn, and a mission that has ended would go on giving orders. Notes about attachments stay.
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

/** Remembers where the guidance begins in the newest message, which ends with it; messages that are gone are forgotten. */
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
