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

/** What the engine sees of a model's stream; the provider swallows heartbeats. */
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
  /** An abort of the signal surfaces as an error named "AbortError". */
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
  /** Never throws, except for an abort: every failure is an error item. */
  execute(request: ToolCallRequest, signal: AbortSignal): Promise<ToolOutcome>;
  /** The failure of a call that cannot run as things are, so that nobody is asked to allow it. */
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

/** What one attachment of the conversation became for the model. */
export interface AttachmentSummary {
  id: string;
  kind: AttachmentKind;
  label: string;
  charCount: number;
  truncated: boolean;
  failed: boolean;
  /** The text under a selection is no longer what it was when the student attached it. */
  drifted: boolean;
  /** The budget had no room for it. */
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

/** One step of a turn. Exactly one "turn_completed" or "turn_failed" ends every run. */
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
  /** Gives what the model reads of the conversation; all of it, when absent. */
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
