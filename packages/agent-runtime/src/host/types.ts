import type {
  AttachmentBlock,
  Conversation,
  ImageBlock,
  UnsentMessage,
} from '@zolt/agent-protocol/conversation';
import type { LearningContext } from '@zolt/agent-protocol/course/capabilities';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type { ApprovalDecision, ModelProvider, ToolHost, TurnResult } from '@zolt/runner-core/engine-types';
import type { WorkflowPolicy } from '@zolt/runner-core/workflow/workflow-state';
import type { PermissionEntry } from '../approvals/permission-store';
import type { PermissionQuery } from '../approvals/permissions';
import type {
  ApprovalRequestPayload,
  AutoApprovedPayload,
  PlanReadyPayload,
  PlanStatusPayload,
} from '../protocol/cards';
import type { HostLifecycleEvent } from '../protocol/chat';

export interface AgentHostOptions {
  tools: readonly ToolDefinition[];
  provider: ModelProvider;
  toolHost: ToolHost;
  systemPrompt: string;
  model: string;
  /** Called for every event of every turn. `sequence` counts from 1. */
  onLifecycleEvent(event: HostLifecycleEvent, sequence: number): void;
  requestApprovalFromRenderer(
    payload: ApprovalRequestPayload,
    signal: AbortSignal,
  ): Promise<ApprovalDecision>;
  /** The project folder. Only one turn at a time can change it, even if several hosts use it. */
  workspaceRoot?: string;
  initialConversation?: Conversation;
  workflowScopeId?: string;
  workflowPolicy?: WorkflowPolicy;
  learningContext?: () => LearningContext | undefined;
  missionGuidance?: () => string | undefined;
  /** Texts in a turn's `contextNote` that apply only to that turn. */
  passingNotes?: readonly string[];
  /**
   * If the running mission allows a tool call without an approval card, returns the reason, otherwise null. Applies to
   * the agent and its sub-agents.
   */
  missionApproval?: (toolName: string, shellSandboxActive: boolean) => string | null;
  /**
   * If the project's permissions allow a tool call without an approval card, returns the reason, otherwise undefined.
   * Applies only to the agent, not to its sub-agents.
   */
  autoApproval?: (call: Omit<PermissionQuery, keyof PermissionEntry>) => string | undefined;
  onAutoApproved?: (payload: AutoApprovedPayload) => void;
  describeShellSandbox?: () => { active: boolean; reason?: string };
  /** Called to save the conversation. During a turn, one call may cover several changes. */
  onConversationChanged?: (conversation: Conversation) => void;
  onQueuedTurnStarting?: (message: QueuedTurn) => void;
  onQueuedTurnDropped?: (message: QueuedTurn, reason: string) => void;
  /** `unsent` is undefined if the message was already added to the conversation. */
  onQueuedTurnFailed?: (message: QueuedTurn, error: unknown, unsent: UnsentMessage | undefined) => void;
  onPlanReady?: (plan: PlanReadyPayload) => void;
  onPlanStatusChanged?: (status: PlanStatusPayload) => void;
}

export interface RunTurnOptions {
  /** Whether the caller waits for the result of this turn. */
  clientAwaiting?: boolean;
  planMode?: boolean;
  images?: ImageBlock[];
  fileAttachments?: AttachmentBlock[];
  /** A note for the model alone, after the student's message. */
  contextNote?: string;
  /** The person who started the turn, if not the owner of the service token. */
  onBehalfOf?: string;
  learningContext?: LearningContext;
  reasoningEffort?: string;
}

export interface NewMessage extends UnsentMessage {
  options: RunTurnOptions;
}

export interface QueuedTurn extends NewMessage {
  queuedAt: string;
}

export type QueueDecision = { status: 'start' } | { status: 'queued' | 'queue_full'; queued: QueuedTurn };

export interface PlanDecisionResult {
  outcome: 'stale' | 'busy' | 'cancelled' | 'revising' | 'needs_input' | 'executed' | 'execution_failed';
  /** Result of the turn that the decision started. */
  result?: TurnResult;
  currentPlan?: PlanReadyPayload;
}
