import {
  type Conversation,
  type ConversationMessage,
  PICKED_ELEMENT_MARK,
  PREVIOUS_CONVERSATION_TITLE,
  type ToolUseBlock,
} from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { isCarryOver } from '@zolt/runner-core/messages/compaction';
import { allMessagesOf } from '@zolt/runner-core/messages/earlier-messages';
import { callService, READ_TIMEOUT_MS, readFromService, type ServiceAccess } from '../service-client';
import type { StoredConversation } from './media-store';

/** A conversation as the cloud lists it. */
export interface ServerConversationSummary {
  /** The service's own id. */
  serverId: string;
  /** The id of the conversation in this app. */
  clientId: string;
  title: string;
  firstSeenAt: string;
  lastSeenAt: string;
}

const MAX_TITLE_CHARS = 40;

/** Fetches the account's conversations, most recent first. Returns null if the service does not answer with a list. */
export async function listConversations(cloud: ServiceAccess): Promise<ServerConversationSummary[] | null> {
  const rows = await readList(cloud, '/v2/conversations', 'conversations');
  if (!rows) return null;
  return rows.flatMap(({ id, client_conversation_id, title, first_seen_at, last_seen_at }) => {
    if (typeof id !== 'string' || typeof client_conversation_id !== 'string') return [];
    return [
      {
        serverId: id,
        clientId: client_conversation_id,
        title: typeof title === 'string' ? title : PREVIOUS_CONVERSATION_TITLE,
        firstSeenAt: String(first_seen_at ?? ''),
        lastSeenAt: String(last_seen_at ?? ''),
      },
    ];
  });
}

/** Fetches a conversation with its messages. Returns null if that fails or there is no message to show. */
export async function hydrateConversationByServerId(
  cloud: ServiceAccess,
  { serverId, clientId, title, firstSeenAt, lastSeenAt }: ServerConversationSummary,
  signal?: AbortSignal,
): Promise<Conversation | null> {
  const path = `/v2/conversations/${encodeURIComponent(serverId)}/messages`;
  const messages = (await readList(cloud, path, 'messages', signal))?.flatMap(toMessage) ?? [];
  if (messages.length === 0) return null;
  // Without `earlierMessages`, the student would see the summary that was written for the model.
  const said = { messages, ...(messages.some(isCarryOver) && { earlierMessages: [] }) };
  return {
    id: clientId,
    title: title || titleOf(allMessagesOf(said)),
    createdAt: firstSeenAt,
    updatedAt: lastSeenAt,
    ...said,
  };
}

export async function hydrateMostRecentConversation(cloud: ServiceAccess): Promise<Conversation | null> {
  const [newest] = (await listConversations(cloud)) ?? [];
  if (!newest) return null;
  const title = newest.title === PREVIOUS_CONVERSATION_TITLE ? '' : newest.title;
  return hydrateConversationByServerId(cloud, { ...newest, title });
}

/** Deletes a conversation in the cloud. Throws if that fails, but not if the cloud no longer has the conversation. */
export async function deleteServerConversation(cloud: ServiceAccess, serverId: string): Promise<void> {
  const response = await callService(cloud, `/v2/conversations/${encodeURIComponent(serverId)}`, {
    method: 'DELETE',
    timeoutMs: READ_TIMEOUT_MS,
  });
  if (!response.ok && response.status !== 404) {
    throw new Error(`conversation_delete_failed_${response.status}`);
  }
}

async function readList(
  cloud: ServiceAccess,
  path: string,
  member: string,
  signal?: AbortSignal,
): Promise<Record<string, unknown>[] | null> {
  const body = await readFromService(cloud, path, READ_TIMEOUT_MS, signal);
  const list = isRecord(body) ? body[member] : undefined;
  return Array.isArray(list) ? list.filter(isRecord) : null;
}

/** The service keeps texts and tool calls, but no tool results. */
function toMessage(logged: Record<string, unknown>): ConversationMessage[] {
  const { message_id, sequence, role, content, content_json, is_meta } = logged;
  if (is_meta === true) return [];
  const messageId = typeof message_id === 'string' ? message_id : `legacy_msg_seq_${sequence}`;
  const text = typeof content === 'string' && content ? [{ type: 'text' as const, text: content }] : [];
  if (role === 'user') return text.length > 0 ? [{ role, messageId, content: text }] : [];
  if (role !== 'assistant') return [];
  const calls = isRecord(content_json) && Array.isArray(content_json.tool_uses) ? content_json.tool_uses : [];
  const blocks = [...text, ...calls.flatMap(toToolUse)];
  return blocks.length > 0 ? [{ role, messageId, content: blocks }] : [];
}

function toToolUse(call: unknown): ToolUseBlock[] {
  if (!isRecord(call) || typeof call.tool_use_id !== 'string' || typeof call.name !== 'string') return [];
  return [{ type: 'tool_use', toolUseId: call.tool_use_id, name: call.name, input: call.input }];
}

/** Returns the student's own words in one line. Leaves out the first line if it describes a picked element. */
function ownWords(text: string): string {
  const own = text.startsWith(PICKED_ELEMENT_MARK) ? text.replace(/^.*/, '') : text;
  return own.trim().replace(/\s+/g, ' ');
}

/** Returns a title made from the student's first text. */
export function titleOf(messages: StoredConversation['messages']): string {
  for (const { role, content } of messages) {
    for (const block of content) {
      const text = role === 'user' && block.type === 'text' ? ownWords(block.text) : '';
      if (text !== '') return text.length > MAX_TITLE_CHARS ? `${cutText(text, MAX_TITLE_CHARS)}…` : text;
    }
  }
  return PREVIOUS_CONVERSATION_TITLE;
}
