import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import { isAbortError } from '@zolt/agent-protocol/errors';
import { type FailureReport, reportOf } from '@zolt/agent-protocol/failures';
import { builtInToolDefinitions, type ToolDefinition } from '@zolt/agent-protocol/tools';
import type { AgentLoopOptions, TurnEvent, TurnStopReason, UsageTotals } from './engine-types';
import { createHelperQueue, type HelperQueue } from './helper-queue';

/** How a turn ended, with an error message if it failed. */
export type TurnEnd =
  | { stopReason: Extract<TurnStopReason, 'end_turn' | 'max_tokens' | 'repair_cap'> }
  | ({ stopReason: Extract<TurnStopReason, 'cancelled' | 'error' | 'max_iterations'> } & FailureReport);

export const CANCELLED: TurnEnd = {
  stopReason: 'cancelled',
  errorMessage: 'cancelled',
  failure: { code: 'stopped' },
};

/** The state that all steps of one turn share. */
export interface TurnRun {
  readonly turnId: string;
  readonly options: AgentLoopOptions;
  readonly conversation: Conversation;
  readonly tools: readonly ToolDefinition[];
  readonly toolsByName: ReadonlyMap<string, ToolDefinition>;
  readonly helpers: HelperQueue;
  /** Absent until the provider reports usage. */
  usage?: UsageTotals;
  newMessageId(): string;
  emit(event: TurnEvent): void;
  /** Adds a message to the conversation and calls `onMessageAppended`. */
  append(message: ConversationMessage): Promise<void>;
}

export function createTurnRun(options: AgentLoopOptions): TurnRun {
  const { conversation } = options;
  const turnId = options.idFactory?.() ?? timedId('turn_');
  const tools = options.tools ?? [...builtInToolDefinitions];
  const newMessageId = options.messageIdFactory ?? (() => timedId('msg_'));
  return {
    turnId,
    options,
    conversation,
    tools,
    toolsByName: new Map(tools.map((tool) => [tool.name, tool])),
    helpers: createHelperQueue(),
    newMessageId,
    // `turnId` comes first: V8 copies an object many times slower if a property follows the spread.
    emit: (event) => options.emit?.({ turnId, ...event }),
    async append(message) {
      message.messageId ??= newMessageId();
      conversation.messages.push(message);
      conversation.updatedAt = new Date().toISOString();
      await options.onMessageAppended?.(message, conversation);
    },
  };
}

export type Attempt<T> =
  { status: 'ok'; value: T } | { status: 'aborted' } | ({ status: 'failed' } & FailureReport);

/** Returns errors as values instead of throwing them. */
export async function attempt<T>(call: () => Promise<T>): Promise<Attempt<T>> {
  try {
    return { status: 'ok', value: await call() };
  } catch (error) {
    return isAbortError(error) ? { status: 'aborted' } : { status: 'failed', ...reportOf(error) };
  }
}

function timedId(prefix: string): string {
  const random = Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join('');
  return `${prefix}${Date.now().toString(36)}_${random}`;
}
