import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import { isCarryOver } from './compaction';

/** A conversation, or its stored form. */
interface AnyConversation<Message> {
  messages: Message[];
  earlierMessages?: Message[];
}

/** Returns all messages, with the original ones in place of the summary if the conversation still has them. */
export function allMessagesOf<Message extends { messageId?: unknown }>(
  conversation: AnyConversation<Message>,
): Message[] {
  const { messages, earlierMessages } = conversation;
  if (!earlierMessages) return messages;
  return [...earlierMessages, ...messages.filter((message) => !isCarryOver(message))];
}

/** Returns the `earlierMessages` to store when a summary replaces `head`. */
export function earlierMessagesWith(
  { earlierMessages }: Conversation,
  head: ConversationMessage[],
): ConversationMessage[] {
  return allMessagesOf({ messages: head, ...(earlierMessages && { earlierMessages }) }).flatMap(
    visiblePartOf,
  );
}

/** Removes what only the model reads, which is most of a long conversation. */
function visiblePartOf(message: ConversationMessage): ConversationMessage[] {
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
      return []; // a role from a newer version of the app
  }
}
