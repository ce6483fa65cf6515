import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import { isCarryOver } from '@zolt/runner-core/messages/compaction';

/**
 * Returns the messages that other computers added to a conversation: those in the cloud after the last message that
 * this computer has too. Empty if no message is in both.
 */
export function messagesFromOtherComputers(
  { messages, earlierMessages = [] }: Pick<Conversation, 'messages' | 'earlierMessages'>,
  inCloud: readonly ConversationMessage[],
): ConversationMessage[] {
  const here = [...earlierMessages, ...messages];
  const indexById = new Map(here.flatMap(({ messageId }, index) => (messageId ? [[messageId, index]] : [])));
  const lastCommon = inCloud.findLastIndex(({ messageId = '' }) => indexById.has(messageId));
  if (lastCommon === -1) return [];

  const added = inCloud.slice(lastCommon + 1).filter((message) => !isCarryOver(message));
  // An answer that was interrupted here has another id in the cloud. Adding the cloud's copy would repeat the answer.
  const commonIndex = indexById.get(inCloud[lastCommon]?.messageId ?? '') ?? 0;
  if (!here.slice(commonIndex + 1).some(({ role }) => role === 'assistant')) return added;
  const nextQuestion = added.findIndex(({ role }) => role === 'user');
  return nextQuestion === -1 ? [] : added.slice(nextQuestion);
}
