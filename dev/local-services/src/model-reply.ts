import { randomUUID } from 'node:crypto';
import type { CloudV2StreamEvent, TokenCounts } from '@zolt/agent-protocol/cloud-stream';
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';

const PAUSE_BETWEEN_WORDS: ReplyStep = { type: 'pause', ms: 35 };

/** The stand-in model's reply to one request, or a function that returns it. */
export type ModelReply = FixedReply | ((request: ModelRequest) => FixedReply);

/** A string is short for a reply that consists of this text. */
export type FixedReply = string | ReplyStep[] | HttpRefusal;

export type ReplyStep =
  | CloudV2StreamEvent
  | { type: 'pause'; ms: number }
  /** Pauses the reply until the promise settles. */
  | { type: 'wait'; until: Promise<unknown> }
  /** Sends the line as it is, even if it is malformed. */
  | { type: 'line'; text: string }
  /** Breaks the connection in the middle of the reply. */
  | { type: 'cut' }
  /** Keeps the connection open but sends nothing more. */
  | { type: 'silence' };

/** An HTTP error that is sent instead of a stream. */
export interface HttpRefusal {
  status: number;
  body: string;
}

/** The body of a request to the model stream, as far as the stand-in reads it. */
export interface ModelRequest {
  conversationId: string;
  model: string;
  systemPrompt: string;
  tools: { name: string }[];
  messages: ConversationMessage[];
  reasoningEffort?: string;
  [member: string]: unknown;
}

export const text = (value: string): ReplyStep => ({ type: 'assistant_text_delta', text: value });

export const reasoning = (value: string): ReplyStep => ({ type: 'reasoning_delta', text: value });

export const callTool = (name: string, input: unknown, toolUseId = `call_${randomUUID()}`): ReplyStep => ({
  type: 'tool_use',
  toolUseId,
  name,
  input,
});

export const usage = (counts: TokenCounts): ReplyStep => ({ type: 'usage', ...counts });

/** Returns the reply's steps. Adds a final `stop` event, as the real service does, unless a step ends the reply. */
export function stepsOf(reply: string | ReplyStep[]): ReplyStep[] {
  const steps = typeof reply === 'string' ? [text(reply)] : reply;
  if (steps.some(({ type }) => type === 'stop' || type === 'cut' || type === 'silence')) return steps;
  const reason = steps.some(({ type }) => type === 'tool_use') ? 'tool_use' : 'end_turn';
  return [...steps, { type: 'stop', reason, assistantMessageId: `msg_${randomUUID()}` }];
}

/** Splits text into words with pauses, so that it streams at reading speed. */
export function atReadingSpeed(steps: ReplyStep[]): ReplyStep[] {
  return steps.flatMap((step) =>
    step.type === 'assistant_text_delta'
      ? (step.text.match(/\s*\S+\s*$|\s*\S+/g) ?? []).flatMap((word) => [text(word), PAUSE_BETWEEN_WORDS])
      : [step],
  );
}
