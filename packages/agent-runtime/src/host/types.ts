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
  /** Told every event of every turn, numbered from 1. */
  onLifecycleEvent(event: HostLifecycleEvent, sequence: number): void;
  requestApprovalFromRenderer(
    payload: ApprovalRequestPayload,
    signal: AbortSignal,
  ): Promise<ApprovalDecision>;
  /** Turns that change this folder take turns with those of other hosts. */
  workspaceRoot?: string;
  initialConversation?: Conversation;
  workflowScopeId?: string;
  workflowPolicy?: WorkflowPolicy;
  learningContext?: () => LearningContext | undefined;
  missionGuidance?: () => string | undefined;
  /** What a turn's `contextNote` may say that holds for that turn only. */
  passingNotes?: readonly string[];
  /** Why the mission that runs lets the agent or one of its helpers call a tool without a card, or nothing. */
  missionApproval?: (toolName: string, shellSandboxActive: boolean) => string | null;
  /** Why the project lets the agent do so, or nothing. */
  autoApproval?: (call: Omit<PermissionQuery, keyof PermissionEntry>) => string | undefined;
  onAutoApproved?: (payload: AutoApprovedPayload) => void;
  describeShellSandbox?: () => { active: boolean; reason?: string };
  /** Told of what is worth saving; several changes of a running turn may come as one. */
  onConversationChanged?: (conversation: Conversation) => void;
  onQueuedTurnStarting?: (message: QueuedTurn) => void;
  onQueuedTurnDropped?: (message: QueuedTurn, reason: string) => void;
  /** The message comes as unsent unless it is in the conversation by then. */
  onQueuedTurnFailed?: (message: QueuedTurn, error: unknown, unsent: UnsentMessage | undefined) => void;
  onPlanReady?: (plan: PlanReadyPayload) => void;
  onPlanStatusChanged?: (status: PlanStatusPayload) => void;
}

export interface RunTurnOptions {
  /** The caller itself waits for this very turn's result. */
  clientAwaiting?: boolean;
  planMode?: boolean;
  images?: ImageBlock[];
  fileAttachments?: AttachmentBlock[];
  /** For the model only, after the student's message. */
  contextNote?: string;
  /** The person who drives the turn when that is not the owner of the service token. */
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
  /** The turn that the decision ran. */
  result?: TurnResult;
  currentPlan?: PlanReadyPayload;
}
