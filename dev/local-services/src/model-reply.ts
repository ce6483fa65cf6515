import { randomUUID } from 'node:crypto';
import type { CloudV2StreamEvent, TokenCounts } from '@zolt/agent-protocol/cloud-stream';
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';

const PAUSE_BETWEEN_WORDS: ReplyStep = { type: 'pause', ms: 35 };

/** What the stand-in model answers to one request, or how it finds the answer. */
export type ModelReply = FixedReply | ((request: ModelRequest) => FixedReply);

/** A text stands for a reply of nothing else. */
export type FixedReply = string | ReplyStep[] | HttpRefusal;

export type ReplyStep =
  | CloudV2StreamEvent
  | { type: 'pause'; ms: number }
  /** Goes on when the promise settles: a gate that a test opens. */
  | { type: 'wait'; until: Promise<unknown> }
  /** Sends the line as it is, however broken. */
  | { type: 'line'; text: string }
  /** Breaks the connection in the middle of the reply. */
  | { type: 'cut' }
  /** Keeps the connection open and says nothing more. */
  | { type: 'silence' };

/** An answer with an HTTP status in place of a stream. */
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

/** The steps of a reply; one that does not end by itself gets the stop that the real service would send. */
export function stepsOf(reply: string | ReplyStep[]): ReplyStep[] {
  const steps = typeof reply === 'string' ? [text(reply)] : reply;
  if (steps.some(({ type }) => type === 'stop' || type === 'cut' || type === 'silence')) return steps;
  const reason = steps.some(({ type }) => type === 'tool_use') ? 'tool_use' : 'end_turn';
  return [...steps, { type: 'stop', reason, assistantMessageId: `msg_${randomUUID()}` }];
}

/** Sends the text word by word, at the speed at which one reads. */
export function atReadingSpeed(steps: ReplyStep[]): ReplyStep[] {
  return steps.flatMap((step) =>
    step.type === 'assistant_text_delta'
      ? (step.text.match(/\s*\S+\s*$|\s*\S+/g) ?? []).flatMap((word) => [text(word), PAUSE_BETWEEN_WORDS])
      : [step],
  );
}
