import type {
  AttachmentRef,
  ContentBlock,
  Conversation,
  ConversationMessage,
  ToolResultMessage,
} from '@zolt/agent-protocol/conversation';
import type { AgentLoopOptions, AttachmentSummary, ToolHost } from '../engine-types';
import {
  DEFAULT_TOTAL_CAP,
  enforceBudget,
  type MaterializedAttachment,
  materializeAttachment,
} from './attachments';
import { withoutOldPictures } from './old-pictures';

/** The position of an attachment in a conversation. */
export interface AttachmentSlot {
  messageIndex: number;
  contentIndex: number;
  ref: AttachmentRef;
}

export interface EnrichedMessages {
  /** A new list; the conversation's own messages are never changed. */
  messages: ConversationMessage[];
  summaries: AttachmentSummary[];
  warnings: string[];
}

const UNANSWERED_CALL = 'Tool call was cancelled before completing in a previous turn.';

/** Adds an error result for every tool call that an earlier turn left without a result. */
export function closeOrphanToolUses(conversation: Conversation, makeMessageId: () => string): void {
  const messages = withAnsweredToolUses(conversation.messages, (toolUseId) => ({
    ...placeholderResult(toolUseId),
    messageId: makeMessageId(),
  }));
  if (messages.length === conversation.messages.length) return;
  conversation.messages = messages;
  conversation.updatedAt = new Date().toISOString();
}

export function collectAttachmentSlots(messages: readonly ConversationMessage[]): AttachmentSlot[] {
  return messages.flatMap((message, messageIndex) =>
    message.role !== 'user'
      ? []
      : message.content.flatMap((block, contentIndex) =>
          block.type === 'attachment' ? [{ messageIndex, contentIndex, ref: block.ref }] : [],
        ),
  );
}

/**
 * Prepares the messages for one model request. Attachments become their current text, and every tool call gets a
 * result. That includes the to-do list after a summary, which is stored as a call that never ran.
 */
export async function enrichMessagesForProvider(
  messages: readonly ConversationMessage[],
  toolHost: ToolHost,
  signal: AbortSignal,
  options: NonNullable<AgentLoopOptions['attachments']> = {},
): Promise<EnrichedMessages> {
  const paired = withoutOldPictures(withAnsweredToolUses(messages, placeholderResult));
  const slots = collectAttachmentSlots(paired);
  if (slots.length === 0) return { messages: paired, summaries: [], warnings: [] };

  const attachments = await Promise.all(
    slots.map(({ ref }, index) =>
      materializeAttachment(ref, toolHost, {
        id: `att_${index + 1}`,
        signal,
        ...(options.caps && { caps: options.caps }),
      }),
    ),
  );
  const { droppedAttachments, warnings } = shareBudget(slots, attachments, options.budget?.totalCharCap);

  const inSlotOrder = attachments.values();
  const textFor = (block: ContentBlock): ContentBlock[] => {
    if (block.type !== 'attachment') return [block];
    const attachment = inSlotOrder.next().value;
    return attachment && !droppedAttachments.has(attachment)
      ? [{ type: 'text', text: attachment.block }]
      : [];
  };
  return {
    messages: paired.map((message) =>
      message.role === 'user' ? { ...message, content: message.content.flatMap(textFor) } : message,
    ),
    summaries: attachments.map((attachment) => summaryOf(attachment, droppedAttachments.has(attachment))),
    warnings,
  };
}

/** Drops attachments that exceed the limit. Attachments of newer messages take precedence over older ones. */
function shareBudget(
  slots: readonly AttachmentSlot[],
  attachments: readonly MaterializedAttachment[],
  totalCharCap = DEFAULT_TOTAL_CAP,
): { droppedAttachments: ReadonlySet<MaterializedAttachment>; warnings: string[] } {
  const droppedAttachments = new Set<MaterializedAttachment>();
  const allWarnings: string[] = [];
  let left = totalCharCap;
  for (const newest of [...new Set(slots.map(({ messageIndex }) => messageIndex))].reverse()) {
    const ofMessage = attachments.filter((_, index) => slots[index]?.messageIndex === newest);
    const { dropped, warnings, totalChars } = enforceBudget(ofMessage, { totalCharCap: left });
    for (const attachment of dropped) droppedAttachments.add(attachment);
    allWarnings.push(...warnings);
    left -= totalChars;
  }
  return { droppedAttachments, warnings: allWarnings };
}

/** Returns a copy in which results for unanswered calls directly follow the message with the calls. */
function withAnsweredToolUses(
  messages: readonly ConversationMessage[],
  makeResult: (toolUseId: string) => ToolResultMessage,
): ConversationMessage[] {
  const answered = new Set(messages.map((message) => message.role === 'tool_result' && message.toolUseId));
  return messages.flatMap((message): ConversationMessage[] => {
    if (message.role !== 'assistant') return [message];
    const results: ToolResultMessage[] = [];
    for (const block of message.content) {
      if (block.type !== 'tool_use' || answered.has(block.toolUseId)) continue;
      answered.add(block.toolUseId);
      results.push(makeResult(block.toolUseId));
    }
    return [message, ...results];
  });
}

function placeholderResult(toolUseId: string): ToolResultMessage {
  return {
    role: 'tool_result',
    isMeta: true,
    toolUseId,
    content: [{ type: 'error', message: UNANSWERED_CALL }],
  };
}

function summaryOf(attachment: MaterializedAttachment, dropped: boolean): AttachmentSummary {
  const { id, kind, label, charCount, truncated, failed, drifted = false } = attachment;
  return { id, kind, label, charCount, truncated, failed, drifted, dropped };
}
