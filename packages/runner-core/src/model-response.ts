import type { StopReason, TokenCounts } from '@zolt/agent-protocol/cloud-stream';
import type { TextBlock, ToolUseBlock } from '@zolt/agent-protocol/conversation';
import type { FailureReport } from '@zolt/agent-protocol/failures';
import { isNonEmptyIpcString } from '@zolt/agent-protocol/request-guards';
import { shortenText } from '@zolt/agent-protocol/whole-characters';
import { createAnswerLimits } from './answer-limits';
import type { ProviderEvent } from './engine-types';
import type { TurnRun } from './turn-run';

/** One reply of the model, put together from its stream. */
export interface ModelResponse extends Partial<FailureReport> {
  /** Text and tool calls in the order in which the model produced them. */
  blocks: (TextBlock | ToolUseBlock)[];
  stopReason: 'end_turn' | 'max_tokens' | 'error';
  endTurn?: boolean;
  messageId?: string;
}

/**
 * Streamed text is joined in batches of this size. Appending the pieces one by one would keep each as a separate object
 * in memory until the text is read.
 */
const PIECES_PER_JOIN = 500;
const MAX_REJECTED_TEXT_CHARS = 2_000;

/** Reads a reply up to its stop event and emits each piece as it arrives. */
export async function readModelResponse(
  run: TurnRun,
  stream: AsyncIterable<ProviderEvent>,
): Promise<ModelResponse> {
  const response: ModelResponse = { blocks: [], stopReason: 'end_turn' };
  let pendingText = '';
  let pieces: string[] = [];
  const joinPieces = () => {
    pendingText += pieces.join('');
    pieces = [];
  };
  const flushText = () => {
    joinPieces();
    if (pendingText) response.blocks.push({ type: 'text', text: pendingText });
    pendingText = '';
  };
  const checkLimits = createAnswerLimits();

  reading: for await (const event of stream) {
    const violation = checkLimits(event);
    if (violation) {
      flushText();
      return {
        blocks: beginningOf(response.blocks),
        stopReason: 'error',
        errorMessage: violation,
        failure: { code: 'answerUnusable' },
      };
    }
    switch (event.type) {
      case 'assistant_text_delta':
        if (pieces.push(event.text) === PIECES_PER_JOIN) joinPieces();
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

/** Keeps only the beginning of an answer that exceeded a limit, because every later request sends the answer again. */
function beginningOf(blocks: ModelResponse['blocks']): TextBlock[] {
  const [first] = blocks;
  return first?.type === 'text'
    ? [{ type: 'text', text: shortenText(first.text, MAX_REJECTED_TEXT_CHARS) }]
    : [];
}

/** Replaces a blank or very long id. The app would reject the student's answer to a card with such an id. */
function callIdOf({ toolUseId }: { toolUseId: string }, run: TurnRun): string {
  return isNonEmptyIpcString(toolUseId) ? toolUseId : run.newMessageId();
}

/** Treats "tool_use" as an ordinary end: whether the turn goes on depends on the tool calls in the reply. */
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
