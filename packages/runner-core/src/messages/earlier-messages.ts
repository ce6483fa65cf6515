import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import { isCarryOver } from './compaction';

/** A conversation, or its stored form. */
interface Spoken<Message> {
  messages: Message[];
  earlierMessages?: Message[];
}

/** All that was said: where the record still has it, in the place of the summary that the model gets. */
export function allMessagesOf<Message extends { messageId?: unknown }>(
  conversation: Spoken<Message>,
): Message[] {
  const { messages, earlierMessages } = conversation;
  if (!earlierMessages) return messages;
  return [...earlierMessages, ...messages.filter((message) => !isCarryOver(message))];
}

/** What the conversation keeps for its reader when a summary takes the place of its oldest messages. */
export function earlierMessagesWithout(
  { earlierMessages }: Conversation,
  head: ConversationMessage[],
): ConversationMessage[] {
  return allMessagesOf({ messages: head, ...(earlierMessages && { earlierMessages }) }).flatMap(readableOf);
}

/** A message without what only the model reads, which is most of a long conversation. */
function readableOf(message: ConversationMessage): ConversationMessage[] {
  switch (message.role) {
    case 'user':
      return message.isMeta ? [] : [message];
    case 'assistant': {
      const content = message.content.map((block) =>
        block.type === 'tool_use' ? { ...block, input: {} } : block,
      );
      return [{ ...message, content }];
    }
    case 'tool_result':
      return [{ ...message, content: message.content.filter(({ type }) => type === 'error') }];
    default:
      return []; // a role that only a newer app knows
  }
}
