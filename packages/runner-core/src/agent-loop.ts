import type { ConversationMessage, ToolUseBlock } from '@zolt/agent-protocol/conversation';
import { errorMessageOf, isAbortError } from '@zolt/agent-protocol/errors';
import type { AgentLoopOptions, TurnResult } from './engine-types';
import { type CompactionResult, compactConversation, estimateConversationChars } from './messages/compaction';
import { earlierMessagesWith } from './messages/earlier-messages';
import { closeOrphanToolUses, enrichMessagesForProvider } from './messages/provider-messages';
import { type ModelResponse, readModelResponse } from './model-response';
import {
  DEFERRAL_NUDGE_TEXT,
  FIXING_TOOL_NAMES,
  isDeferralStall,
  TODO_REMINDER_TEXT,
  TODO_REMINDER_TOOL_CALL_THRESHOLD,
} from './nudges';
import { createDefaultRepairPolicy } from './repair-policy';
import { runToolCalls } from './tool-calls';
import { extractLatestTodos, TODO_WRITE_TOOL_NAME } from './tools/todo-write';
import { attempt, CANCELLED, createTurnRun, type TurnEnd, type TurnRun } from './turn-run';

export const DEFAULT_MAX_ITERATIONS = 20;

const COMPACTION_THRESHOLD_CHARS = 600_000;
const COMPACTION_MIN_MESSAGES = 8;
const COMPACTION_TAIL_MESSAGES = 4;

/**
 * Runs one turn: asks the model, runs the tools it calls, and asks again, until the model ends the turn or a limit, a
 * failure or a cancellation stops it. Failures end the turn and are returned, not thrown.
 */
export async function runAgentLoop(options: AgentLoopOptions): Promise<TurnResult> {
  const run = createTurnRun(options);
  run.emit({ type: 'turn_started' });
  const end = await runToEnd(async () => {
    closeOrphanToolUses(run.conversation, run.newMessageId);
    await compactWhenLong(run);
    return converse(run);
  });
  run.helpers.close();

  const usage = run.usage && { aggregatedUsage: { ...run.usage } };
  if ('errorMessage' in end) run.emit({ type: 'turn_failed', ...end });
  else run.emit({ type: 'turn_completed', ...end, ...usage });
  return { turnId: run.turnId, conversation: run.conversation, ...end, ...usage };
}

/** Runs the turn and returns how it ended. Also returns errors, so that the caller always sends a final event. */
async function runToEnd(turn: () => Promise<TurnEnd>): Promise<TurnEnd> {
  const outcome = await attempt(turn);
  if (outcome.status === 'ok') return outcome.value;
  if (outcome.status === 'aborted') return CANCELLED;
  return { stopReason: 'error', errorMessage: outcome.errorMessage, failure: outcome.failure };
}

/** Replaces all but the newest messages of a long conversation with a summary, once per turn. */
async function compactWhenLong(run: TurnRun): Promise<void> {
  const { conversation, options } = run;
  const { messages } = conversation;
  if (options.disableCompaction || messages.length < COMPACTION_MIN_MESSAGES) return;
  const shorten = options.shortenHistory ?? ((all: ConversationMessage[]) => all);
  const estimatedChars = estimateConversationChars(shorten(messages));
  if (estimatedChars < (options.compactionThresholdChars ?? COMPACTION_THRESHOLD_CHARS)) return;

  const tail = tailOf(messages);
  const head = messages.slice(0, -tail.length);
  if (head.length === 0) return; // an answer with very many tool calls can make the tail include all messages
  run.emit({ type: 'compaction_started', estimatedChars });
  const todos = extractLatestTodos(messages);
  let compaction: CompactionResult;
  try {
    compaction = await compactConversation({
      head: shorten(head),
      ...(todos && { todos }),
      provider: options.provider,
      model: options.compactionModel ?? options.model,
      signal: options.signal,
    });
  } catch (error) {
    if (isAbortError(error)) throw error;
    run.emit({ type: 'compaction_failed', errorMessage: errorMessageOf(error) });
    return;
  }

  const { carryOver, todosCarryOver, inputChars, outputChars, usage } = compaction;
  const carried = todosCarryOver ? [carryOver, todosCarryOver] : [carryOver];
  conversation.earlierMessages = earlierMessagesWith(conversation, head);
  conversation.messages = [...carried, ...tail];
  conversation.updatedAt = new Date().toISOString();
  for (const message of carried) await options.onMessageAppended?.(message, conversation);
  run.emit({
    type: 'compaction_completed',
    inputChars,
    outputChars,
    messagesCompacted: head.length,
    ...(usage && { usage }),
  });
}

/**
 * Returns the newest messages. Starts early enough to include the call of the first tool result, because services
 * refuse a result without its call.
 */
function tailOf(messages: readonly ConversationMessage[]): ConversationMessage[] {
  const tail = messages.slice(-COMPACTION_TAIL_MESSAGES);
  const result = tail.find((message) => message.role === 'tool_result');
  const call = messages.findLastIndex(
    ({ role, content }) =>
      role === 'assistant' &&
      content.some((block) => block.type === 'tool_use' && block.toolUseId === result?.toolUseId),
  );
  return call === -1 ? tail : messages.slice(Math.min(call, messages.length - tail.length));
}

async function converse(run: TurnRun): Promise<TurnEnd> {
  const { options } = run;
  const maxIterations = options.maxIterations ?? DEFAULT_MAX_ITERATIONS;
  const repairPolicy =
    options.repairPolicy ??
    createDefaultRepairPolicy(options.repairCap === undefined ? {} : { cap: options.repairCap });
  // Each nudge is sent at most once per turn, with a single request, and is never stored.
  let nudges: string[] = [];
  let deferralNudged = !FIXING_TOOL_NAMES.some((name) => run.toolsByName.has(name));
  let todoReminded = false;
  let toolCallCount = 0;

  for (let iteration = 1; iteration <= maxIterations; iteration++) {
    if (options.signal.aborted) return CANCELLED;
    if (!todoReminded && wantsTodoReminder(run, toolCallCount)) {
      todoReminded = true;
      nudges.push(TODO_REMINDER_TEXT);
    }
    const response = await askModel(run, nudges);
    nudges = [];

    const { blocks, messageId } = response;
    if (blocks.length > 0) {
      await run.append({ role: 'assistant', ...(messageId && { messageId }), content: blocks });
    }
    if (response.stopReason === 'error') {
      const { errorMessage = 'provider_error', failure = { code: 'serviceTrouble' } } = response;
      return { stopReason: 'error', errorMessage, failure };
    }

    const calls = blocks.filter((block): block is ToolUseBlock => block.type === 'tool_use');
    if (calls.length === 0) {
      if (response.endTurn === false) continue;
      if (!deferralNudged && isDeferralStall(textOf(response))) {
        deferralNudged = true;
        nudges.push(DEFERRAL_NUDGE_TEXT);
        continue;
      }
      return { stopReason: response.stopReason };
    }
    toolCallCount += calls.length;
    const end = await runToolCalls(run, calls, repairPolicy);
    if (end) return end;
  }
  return {
    stopReason: 'max_iterations',
    errorMessage: `Reached max iterations (${maxIterations}) without an end_turn.`,
    failure: { code: 'workLimitReached' },
  };
}

async function askModel(run: TurnRun, nudges: string[]): Promise<ModelResponse> {
  const { options } = run;
  const stored = run.conversation.messages;
  const { messages, summaries, warnings } = await enrichMessagesForProvider(
    options.shortenHistory?.(stored) ?? stored,
    options.toolHost,
    options.signal,
    options.attachments,
  );
  if (summaries.length > 0) run.emit({ type: 'attachments_materialized', attachments: summaries });
  for (const message of warnings) run.emit({ type: 'attachment_warning', message });
  for (const text of nudges) {
    messages.push({
      role: 'user',
      messageId: run.newMessageId(),
      isMeta: true,
      content: [{ type: 'text', text }],
    });
  }
  const stream = options.provider.streamTurn(
    {
      model: options.model,
      systemPrompt: options.systemPrompt,
      messages,
      tools: run.tools,
      ...options.generation,
      ...(options.onBehalfOf !== undefined && { onBehalfOf: options.onBehalfOf }),
      ...(options.learningContext && { learningContext: options.learningContext }),
    },
    options.signal,
  );
  return readModelResponse(run, stream);
}

function wantsTodoReminder(run: TurnRun, toolCallCount: number): boolean {
  return (
    !run.options.disableTodoReminder &&
    run.toolsByName.has(TODO_WRITE_TOOL_NAME) &&
    toolCallCount >= TODO_REMINDER_TOOL_CALL_THRESHOLD &&
    !extractLatestTodos(run.conversation.messages)
  );
}

function textOf({ blocks }: ModelResponse): string {
  return blocks.map((block) => (block.type === 'text' ? block.text : '')).join('');
}
