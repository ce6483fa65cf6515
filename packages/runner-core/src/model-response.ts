import type { StopReason, TokenCounts } from '@zolt/agent-protocol/cloud-stream';
import type { TextBlock, ToolUseBlock } from '@zolt/agent-protocol/conversation';
import type { FailureReport } from '@zolt/agent-protocol/failures';
import { isNonEmptyIpcString } from '@zolt/agent-protocol/request-guards';
import { shortenText } from '@zolt/agent-protocol/whole-characters';
import { createAnswerLimits } from './answer-limits';
import type { ProviderEvent } from './engine-types';
import type { TurnRun } from './turn-run';

/** One reply of the model, folded from its stream. */
export interface ModelResponse extends Partial<FailureReport> {
  /** Text and tool calls in the order in which the model produced them. */
  blocks: (TextBlock | ToolUseBlock)[];
  stopReason: 'end_turn' | 'max_tokens' | 'error';
  endTurn?: boolean;
  messageId?: string;
}

/** Adding each word to the text by itself would keep them all as objects of their own, until somebody reads it. */
const WORDS_AT_ONCE = 500;
const KEPT_CHARS = 2_000;

/** Reads a reply to its stop event, announcing every piece as it comes. */
export async function readModelResponse(
  run: TurnRun,
  stream: AsyncIterable<ProviderEvent>,
): Promise<ModelResponse> {
  const response: ModelResponse = { blocks: [], stopReason: 'end_turn' };
  let pendingText = '';
  let words: string[] = [];
  const joinWords = () => {
    pendingText += words.join('');
    words = [];
  };
  const flushText = () => {
    joinWords();
    if (pendingText) response.blocks.push({ type: 'text', text: pendingText });
    pendingText = '';
  };
  const refuse = createAnswerLimits();

  reading: for await (const event of stream) {
    const refusal = refuse(event);
    if (refusal) {
      flushText();
      return {
        blocks: beginningOf(response.blocks),
        stopReason: 'error',
        errorMessage: refusal,
        failure: { code: 'answerUnusable' },
      };
    }
    switch (event.type) {
      case 'assistant_text_delta':
        if (words.push(event.text) === WORDS_AT_ONCE) joinWords();
        run.emit({ type: 'assistant_text_delta', text: event.text });
        break;
      case 'reasoning_delta':
        run.emit({ type: 'reasoning_delta', text: event.text });
        break;
      case 'web_search':
        run.emit({
          type: 'web_search',
          status: event.status,
          ...(event.query && { query: event.query }),
        });
        break;
      case 'tool_use':
        flushText();
        response.blocks.push({
          type: 'tool_use',
          toolUseId: callIdOf(event, run),
          name: event.name,
          input: event.input,
        });
        break;
      case 'usage':
        countUsage(run, event);
        break;
      case 'stop':
        response.stopReason = mapProviderStopReason(event.reason);
        if (event.message !== undefined) response.errorMessage = event.message;
        if (event.endTurn !== undefined) response.endTurn = event.endTurn;
        if (event.assistantMessageId !== undefined) response.messageId = event.assistantMessageId;
        break reading;
    }
  }
  flushText();
  return response;
}

/** Of an answer that was refused. The whole of it would go out with every later request. */
function beginningOf(blocks: ModelResponse['blocks']): TextBlock[] {
  const [first] = blocks;
  return first?.type === 'text' ? [{ type: 'text', text: shortenText(first.text, KEPT_CHARS) }] : [];
}

/** The student's answer to a card names the call, and no answer may carry a blank or endless id. */
function callIdOf({ toolUseId }: { toolUseId: string }, run: TurnRun): string {
  return isNonEmptyIpcString(toolUseId) ? toolUseId : run.newMessageId();
}

/** Whether a turn goes on depends on its tool calls, so "tool_use" counts as an ordinary end. */
export function mapProviderStopReason(reason: StopReason): ModelResponse['stopReason'] {
  return reason === 'max_tokens' || reason === 'error' ? reason : 'end_turn';
}

function countUsage(run: TurnRun, { inputTokens, outputTokens, cacheReadTokens }: TokenCounts): void {
  run.usage ??= { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0 };
  run.usage.inputTokens += inputTokens ?? 0;
  run.usage.outputTokens += outputTokens ?? 0;
  run.usage.cacheReadTokens += cacheReadTokens ?? 0;
  run.emit({
    type: 'usage',
    usage: {
      ...(inputTokens !== undefined && { inputTokens }),
      ...(outputTokens !== undefined && { outputTokens }),
      ...(cacheReadTokens !== undefined && { cacheReadTokens }),
    },
  });
}
