import type { CloudV2StreamEvent, TokenCounts } from '@zolt/agent-protocol/cloud-stream';
import type {
  AttachmentRef,
  Conversation,
  ConversationMessage,
  ToolContentItem,
} from '@zolt/agent-protocol/conversation';
import type { LearningContext } from '@zolt/agent-protocol/course/capabilities';
import type { FailureReport } from '@zolt/agent-protocol/failures';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type { RepairPolicy } from './repair-policy';

/** An event of the model's stream. The provider filters out heartbeats. */
export type ProviderEvent = Exclude<CloudV2StreamEvent, { type: 'heartbeat' }>;

export interface GenerationSettings {
  maxOutputTokens?: number;
  temperature?: number;
  reasoningEffort?: string;
  verbosity?: string;
}

export interface ProviderTurnRequest extends GenerationSettings {
  model: string;
  systemPrompt: string;
  messages: ConversationMessage[];
  tools: readonly ToolDefinition[];
  onBehalfOf?: string;
  learningContext?: LearningContext;
}

export interface ModelProvider {
  readonly name: string;
  /** Throws an error named "AbortError" if the signal is aborted. */
  streamTurn(request: ProviderTurnRequest, signal: AbortSignal): AsyncIterable<ProviderEvent>;
}

export interface ToolCallRequest {
  toolUseId: string;
  name: string;
  input: unknown;
}

export interface ToolOutcome {
  content: ToolContentItem[];
  /** True when any item is an error. */
  failed: boolean;
}

export interface ToolHost {
  /** Returns failures as error items. Throws only if the call is aborted. */
  execute(request: ToolCallRequest, signal: AbortSignal): Promise<ToolOutcome>;
  /** Returns the failure if a call can't succeed at the moment, so that the student is not asked to approve it. */
  refuse?(request: ToolCallRequest): Promise<ToolOutcome | undefined>;
}

export interface ApprovalRequest {
  toolUseId: string;
  toolName: string;
  input: unknown;
  definition: ToolDefinition;
}

export interface ApprovalDecision {
  approved: boolean;
  reason?: string;
}

export interface ApprovalGateway {
  requestApproval(request: ApprovalRequest, signal: AbortSignal): Promise<ApprovalDecision>;
}

export type UsageTotals = Required<TokenCounts>;

export type TurnStopReason =
  'end_turn' | 'max_tokens' | 'error' | 'cancelled' | 'repair_cap' | 'max_iterations';

export type AttachmentKind = AttachmentRef['kind'];

/** How an attachment was passed to the model. */
export interface AttachmentSummary {
  id: string;
  kind: AttachmentKind;
  label: string;
  charCount: number;
  truncated: boolean;
  failed: boolean;
  /** Whether the selected text has changed since the student attached it. */
  drifted: boolean;
  /** Whether the attachment was left out because all attachments together were too long. */
  dropped: boolean;
}

export type TurnEvent =
  | { type: 'turn_started' }
  | { type: 'compaction_started'; estimatedChars: number }
  | {
      type: 'compaction_completed';
      inputChars: number;
      outputChars: number;
      messagesCompacted: number;
      usage?: TokenCounts;
    }
  | { type: 'compaction_failed'; errorMessage: string }
  | { type: 'attachments_materialized'; attachments: AttachmentSummary[] }
  | { type: 'attachment_warning'; message: string }
  | { type: 'assistant_text_delta'; text: string }
  | { type: 'reasoning_delta'; text: string }
  | { type: 'web_search'; status: 'started' | 'completed'; query?: string }
  | { type: 'usage'; usage: TokenCounts }
  | {
      type: 'tool_call_awaiting_approval';
      toolUseId: string;
      toolName: string;
      input: unknown;
      definition: ToolDefinition;
    }
  | { type: 'tool_call_started'; toolUseId: string; toolName: string; input: unknown }
  | {
      type: 'tool_call_resolved';
      toolUseId: string;
      toolName: string;
      status: 'ok' | 'error' | 'denied';
      resultPreview?: string;
    }
  | {
      type: 'turn_completed';
      stopReason: 'end_turn' | 'max_tokens' | 'repair_cap';
      aggregatedUsage?: UsageTotals;
    }
  | ({ type: 'turn_failed'; stopReason: 'cancelled' | 'error' | 'max_iterations' } & FailureReport);

/** One step of a turn. Every turn ends with exactly one "turn_completed" or "turn_failed". */
export type LifecycleEvent = TurnEvent & { turnId: string };

export interface TurnResult extends Partial<FailureReport> {
  turnId: string;
  conversation: Conversation;
  stopReason: TurnStopReason;
  aggregatedUsage?: UsageTotals;
}

export interface PreToolUseResult {
  updatedInput?: unknown;
  additionalContext?: string;
  blocked?: boolean;
  blockReason?: string;
}

export interface PostToolUseResult {
  additionalContext?: string;
}

export interface AgentLoopOptions {
  /** Changed in place as the turn goes on. */
  conversation: Conversation;
  provider: ModelProvider;
  toolHost: ToolHost;
  approvalGateway: ApprovalGateway;
  systemPrompt: string;
  model: string;
  signal: AbortSignal;
  tools?: readonly ToolDefinition[];
  maxIterations?: number;
  emit?: (event: LifecycleEvent) => void;
  generation?: GenerationSettings;
  onBehalfOf?: string;
  learningContext?: LearningContext;
  /** Returns the part of the conversation that the model reads. By default, the model reads everything. */
  shortenHistory?: (messages: readonly ConversationMessage[]) => ConversationMessage[];
  onMessageAppended?: (message: ConversationMessage, conversation: Conversation) => void | Promise<void>;
  attachments?: { caps?: Partial<Record<AttachmentKind, number>>; budget?: { totalCharCap?: number } };
  disableCompaction?: boolean;
  compactionThresholdChars?: number;
  compactionModel?: string;
  disableTodoReminder?: boolean;
  repairPolicy?: RepairPolicy;
  repairCap?: number;
  idFactory?: () => string;
  messageIdFactory?: () => string;
  onPreToolUse?: (toolName: string, input: unknown) => Promise<PreToolUseResult | undefined>;
  onPostToolUse?: (
    toolName: string,
    input: unknown,
    summary: { failed: false; outputPreview: string },
  ) => Promise<PostToolUseResult | undefined>;
}
