/*
 * Keeps one account's conversations in the shape that the cloud routes return. A recorded exchange
 * does not extend the stored messages: they are rebuilt from all messages in the request plus the
 * reply, and replace the earlier entry. Changes go through one function, which swaps the list and
 * then reports the change to the memory.
 */
import { randomUUID } from 'node:crypto';
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import type { Memory } from './memory';
import type { ModelRequest, ReplyStep } from './model-reply';

/** The cloud service's own record of one account's conversations. */
export interface ConversationLog {
  /** Newest first. */
  list(): LoggedConversation[];
  messages(id: string): LoggedMessage[];
  remove(id: string): boolean;
  record(request: ModelRequest, reply: ReplyStep[]): void;
}

export interface LoggedConversation {
  id: string;
  /**
   * The id that the app sent, by which later requests find their conversation. The routes use
   * `id`, which is made here.
   */
  client_conversation_id: string;
  title: string | null;
  first_seen_at: string;
  last_seen_at: string;
}

export interface LoggedMessage {
  message_id?: string;
  /**
   * Position in the request's message list. Tool results take a number but are not logged, so
   * there can be gaps: 0, 1, 3.
   */
  sequence: number;
  role: 'user' | 'assistant';
  content: string;
  content_json?: { tool_uses: { tool_use_id: string; name: string; input: unknown }[] };
  is_meta: boolean;
}

interface Entry {
  conversation: LoggedConversation;
  messages: LoggedMessage[];
}

/** Matches the text of attached files, which the app puts before the student's own words. */
const ATTACHED_CONTENT = /<<attachment [\s\S]*?<<end attachment id="[^"]*">>/g;
const TITLE_LENGTH = 40;

export function createConversationLog(memory: Memory, accountId: string): ConversationLog {
  const { value: log, changed } = memory.record(`conversations/${accountId}`, () => ({
    entries: [] as Entry[],
  }));

  function replaceEntries(next: Entry[]): void {
    log.entries = next;
    changed();
  }

  return {
    list: () => log.entries.map(({ conversation }) => conversation),
    // An unknown id gives an empty list, not an error.
    messages: (id) => log.entries.find(({ conversation }) => conversation.id === id)?.messages ?? [],
    remove(id) {
      const rest = log.entries.filter(({ conversation }) => conversation.id !== id);
      const isFound = rest.length < log.entries.length;
      if (isFound) replaceEntries(rest);
      return isFound;
    },
    record(request, reply) {
      if (request.tools.length === 0) return; // the app sends no tools when it only wants a summary
      const isSameConversation = ({ conversation }: Entry) =>
        conversation.client_conversation_id === request.conversationId;
      const messages = [...request.messages, assistantMessageOf(reply)].flatMap(toLoggedMessages);
      const now = new Date().toISOString();
      // The order of the properties matters. A stored conversation overwrites the new id, title
      // and first date, so these stay as first recorded, even a null title. `last_seen_at` comes
      // after it and is always renewed.
      const conversation = {
        id: `cloud_${randomUUID()}`,
        client_conversation_id: request.conversationId,
        title: titleOf(messages),
        first_seen_at: now,
        ...log.entries.find(isSameConversation)?.conversation,
        last_seen_at: now,
      };
      // Putting the entry in front keeps the list newest first, also when an old conversation
      // continues.
      replaceEntries([
        { conversation, messages },
        ...log.entries.filter((entry) => !isSameConversation(entry)),
      ]);
    },
  };
}

/**
 * Rebuilds one message from the streamed steps: the text pieces become a single block, followed by
 * the tool calls.
 */
function assistantMessageOf(reply: ReplyStep[]): ConversationMessage {
  const stop = reply.find((step) => step.type === 'stop');
  const text = reply.map((step) => (step.type === 'assistant_text_delta' ? step.text : '')).join('');
  return {
    role: 'assistant',
    ...(stop?.assistantMessageId && { messageId: stop.assistantMessageId }),
    content: [{ type: 'text', text }, ...reply.filter((step) => step.type === 'tool_use')],
  };
}

function toLoggedMessages(message: ConversationMessage, sequence: number): LoggedMessage[] {
  if (message.role === 'tool_result') return [];
  const calls = message.content.filter((block) => block.type === 'tool_use');
  return [
    {
      ...(message.messageId && { message_id: message.messageId }),
      sequence,
      role: message.role,
      content: message.content.map((block) => (block.type === 'text' ? block.text : '')).join(''),
      ...(calls.length > 0 && {
        content_json: {
          tool_uses: calls.map(({ toolUseId, name, input }) => ({ tool_use_id: toolUseId, name, input })),
        },
      }),
      is_meta: message.role === 'user' && message.isMeta === true,
    },
  ];
}

function titleOf(messages: LoggedMessage[]): string | null {
  // Meta messages are passed over, since the student did not write them.
  const question = messages.find(({ role, is_meta }) => role === 'user' && !is_meta);
  const words = question?.content.replace(ATTACHED_CONTENT, '').trim() ?? '';
  // Null if nothing is left, as when the message holds only attachments.
  return cutText(words, TITLE_LENGTH) || null;
}
