import type { FailureReport } from '@zolt/agent-protocol/failures';
import {
  type ApprovalDecisionRequest,
  type AskChoiceDecisionRequest,
  type FillBlanksDecisionRequest,
  isApprovalDecisionRequest,
  isAskChoiceDecisionRequest,
  isFillBlanksDecisionRequest,
  isPlanDecisionRequest,
  isPlanDraftUpdateRequest,
  type PlanDecisionRequest,
  type PlanDraftUpdateRequest,
} from '@zolt/agent-protocol/request-guards';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type { WorkflowQuestion } from '@zolt/agent-protocol/workflow-types';
import { event, request } from './channel';

/** Cards with the agent's questions to the student, and permissions to act without asking. */
export const cardChannels = {
  APPROVAL_DECISION: request<[ApprovalDecisionRequest]>(
    isApprovalDecisionRequest,
    'Invalid approval decision request.',
  ),
  PLAN_DECISION: request<[PlanDecisionRequest], PlanDecisionAnswer>(
    isPlanDecisionRequest,
    'Invalid plan decision request.',
  ),
  UPDATE_PLAN_DRAFT: request<[PlanDraftUpdateRequest], PlanDraftUpdateResult>(
    isPlanDraftUpdateRequest,
    'Invalid plan draft update request.',
  ),
  ASK_CHOICE_DECISION: request<[AskChoiceDecisionRequest]>(
    isAskChoiceDecisionRequest,
    'Invalid ask choice decision request.',
  ),
  FILL_BLANKS_DECISION: request<[FillBlanksDecisionRequest]>(
    isFillBlanksDecisionRequest,
    'Invalid fill blanks decision request.',
  ),
  PERMISSIONS_GET: request<[], PermissionsState>(),
  PERMISSIONS_SET: request<[PermissionsSetRequest], PermissionsState>(),

  APPROVAL_REQUEST: event<ApprovalRequestPayload>(),
  APPROVAL_CLOSED: event<ApprovalClosedPayload>(),
  AUTO_APPROVED: event<AutoApprovedPayload>(),
  PLAN_READY: event<PlanReadyPayload>(),
  PLAN_STATUS_CHANGED: event<PlanStatusPayload>(),
  ASK_CHOICE_REQUEST: event<AskChoiceRequest>(),
  ASK_CHOICE_CLOSED: event<CardClosedPayload>(),
  FILL_BLANKS_REQUEST: event<FillBlanksRequest>(),
  FILL_BLANKS_CLOSED: event<CardClosedPayload>(),
};

export type SandboxSummary = { active: true } | { active: false; reason?: string };

export interface ApprovalDiffLine {
  kind: 'add' | 'remove' | 'context' | 'meta';
  text: string;
  /** The meaning of a "meta" line, so that the page can show it in the student's language. */
  note?: ApprovalDiffNote;
}

export type ApprovalDiffNote =
  | { says: 'omitted'; count: number }
  | { says: 'replaced'; before: number; after: number }
  | { says: 'everywhere' };

export interface ApprovalDiff {
  path: string;
  lines: ApprovalDiffLine[];
  added: number;
  removed: number;
  hiddenLines: number;
}

export interface ApprovalRequestPayload {
  conversationId: string;
  toolUseId: string;
  toolName: string;
  input: unknown;
  sandbox?: SandboxSummary;
  isShellTool?: boolean;
  rememberable?: boolean;
  definition: Pick<ToolDefinition, 'name' | 'description' | 'approvalPolicy'>;
  diff?: ApprovalDiff;
  /** Whether a file that the call creates would replace an existing one. */
  replacesFile?: boolean;
}

export interface ApprovalClosedPayload {
  conversationId: string;
  toolUseId: string;
}

export interface AutoApprovedPayload {
  conversationId: string;
  toolUseId: string;
  toolName: string;
  input: unknown;
  reason: string;
  /** Whether the running mission or the project's permissions allowed the call. */
  allowedBy: 'mission' | 'project';
}

export type PermissionMode = 'ask' | 'acceptEdits' | 'auto';

export interface AllowRule {
  toolName: string;
  /** For shell tools: the one normalised command line that is allowed. */
  command?: string;
}

export interface PermissionsState {
  project: string;
  mode: PermissionMode;
  allowRules: AllowRule[];
}

export interface PermissionsSetRequest {
  action: 'setMode' | 'allow' | 'clear';
  mode?: PermissionMode;
  toolName?: string;
  input?: unknown;
  isShellTool?: boolean;
}

export interface WorkflowBlockPayload {
  checkpoint: 'execution' | 'plan_ready' | 'compatibility';
  reason: string;
  requirementIds: string[];
}

export interface PlanReadyPayload {
  conversationId: string;
  planId: string;
  revision: number;
  planText: string;
  status: 'open';
  block?: WorkflowBlockPayload;
}

export interface PlanStatusPayload extends Partial<FailureReport> {
  conversationId: string;
  planId: string;
  revision: number;
  status: 'revising' | 'cancelled' | 'needs_input' | 'accepted' | 'error';
  planText?: string;
  retryable?: boolean;
  block?: WorkflowBlockPayload;
}

export interface PlanDecisionAnswer {
  outcome: 'stale' | 'busy' | 'cancelled' | 'revising' | 'needs_input' | 'executed' | 'execution_failed';
  currentPlan?: PlanReadyPayload;
  /** The turn that ran because of the decision. */
  turn?: { conversationId: string; turnId: string; stopReason: string } & Partial<FailureReport>;
}

export interface PlanDraftUpdateResult {
  updated: boolean;
  currentPlan?: PlanReadyPayload;
}

export interface AskChoiceRequest {
  conversationId: string;
  requestId: string;
  questions: WorkflowQuestion[];
}

export interface FillBlank {
  id: string;
  type: 'text' | 'choice';
  placeholder?: string;
  suggestions?: string[];
  multiline?: true;
  options?: string[];
  allowOther?: true;
  optional?: true;
}

export interface FillBlanksRequest {
  conversationId: string;
  requestId: string;
  lines: { text: string }[];
  blanks: FillBlank[];
  title?: string;
  intro?: string;
  submitLabel?: string;
}

export interface CardClosedPayload {
  conversationId: string;
  requestId: string;
  reason: string;
  /** Set only if the student's decision closed the card. */
  decision?: AskChoiceDecisionRequest | FillBlanksDecisionRequest;
}
