import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import { isCarryOver } from '@zolt/runner-core/messages/compaction';

/**
 * What was said in a conversation on another computer, given all that the cloud has of it: the messages after the last
 * one that this computer knows too. Of a conversation that shares none nobody can tell where it goes on.
 */
export function saidElsewhere(
  { messages, earlierMessages = [] }: Pick<Conversation, 'messages' | 'earlierMessages'>,
  inCloud: readonly ConversationMessage[],
): ConversationMessage[] {
  const here = [...earlierMessages, ...messages];
  const placeOf = new Map(here.flatMap(({ messageId }, index) => (messageId ? [[messageId, index]] : [])));
  const lastCommon = inCloud.findLastIndex(({ messageId = '' }) => placeOf.has(messageId));
  if (lastCommon === -1) return [];

  const added = inCloud.slice(lastCommon + 1).filter((message) => !isCarryOver(message));
  // An answer that broke off here has another id than the same answer in the cloud.
  const place = placeOf.get(inCloud[lastCommon]?.messageId ?? '') ?? 0;
  if (!here.slice(place + 1).some(({ role }) => role === 'assistant')) return added;
  const nextQuestion = added.findIndex(({ role }) => role === 'user');
  return nextQuestion === -1 ? [] : added.slice(nextQuestion);
}
