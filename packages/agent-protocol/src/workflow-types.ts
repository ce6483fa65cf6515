/**
 * The state of plan mode in a conversation: plans, questions to the student, answers, and the requirements of a
 * workflow policy. Times are ISO 8601 texts.
 */
export interface WorkflowState {
  schemaVersion: 1;
  phase: WorkflowPhase;
  /** Counts the committed changes. */
  stateRevision: number;
  updatedAt: string;
  /** Every revision of every plan, oldest first. */
  plans: PlanRecord[];
  /** The plan under review or being carried out; always one of `plans`. */
  activePlanId?: string;
  /** The question card that is open. */
  pendingQuestion?: PendingQuestion;
  /** Answers, oldest first; entries are only ever added. */
  decisions: DecisionRecord[];
  policy?: WorkflowPolicyState;
}

/**
 * "direct": ordinary turns with all tools; "discovery": a plan is being written; "plan_review": a plan
 * awaits the student's decision; "execution": an approved plan is being carried out.
 */
export type WorkflowPhase = 'direct' | 'discovery' | 'plan_review' | 'execution';

/** One revision of one plan; all revisions of a plan share its id. */
export interface PlanRecord {
  planId: string;
  /** Counts from 1. */
  revision: number;
  status: WorkflowPlanStatus;
  /** The plan with the student's edits. */
  text: string;
  scopeId?: string;
  createdAt: string;
  updatedAt: string;
  /** The changes that the student asked for. Stored with both the old revision and the new one. */
  feedback?: string;
  approvedAt?: string;
  cancelledAt?: string;
}

export type WorkflowPlanStatus = 'draft' | 'awaiting_review' | 'approved' | 'cancelled' | 'superseded';

export interface PendingQuestion {
  requestId: string;
  toolUseId: string;
  /** The phase in which the question came up. */
  originPhase: WorkflowPhase;
  askedAt: string;
  questions: WorkflowQuestion[];
}

export interface WorkflowQuestion {
  id: string;
  /** The requirement that the answer settles. */
  requirementId?: string;
  question: string;
  header: string;
  options: QuestionOption[];
  multiSelect: boolean;
  allowOther: boolean;
}

export interface QuestionOption {
  label: string;
  description?: string;
}

/** A question that a workflow policy requires. */
export interface PolicyQuestion extends WorkflowQuestion {
  requirementId: string;
}

export interface DecisionRecord {
  decisionId: string;
  /** Id of the question card that was answered. */
  requestId: string;
  kind: WorkflowDecisionKind;
  /** Empty unless the kind is "selected". */
  selected: string[];
  decidedAt: string;
  questionId?: string;
  requirementId?: string;
  question?: string;
  header?: string;
  /** The typed answer, or why the question was left open. */
  response?: string;
  category?: string;
  rationale?: string;
}

export type WorkflowDecisionKind = 'selected' | 'free_text' | 'dismissed';

/** What a workflow policy requires of a conversation. `policyId` and `policyVersion` together identify the policy. */
export interface WorkflowPolicyState {
  policyId: string;
  policyVersion: string;
  requirements: WorkflowRequirement[];
  currentBlock?: PolicyBlock;
}

export interface WorkflowRequirement {
  requirementId: string;
  status: WorkflowRequirementStatus;
  /** Where the requirement applies. */
  checkpoints: WorkflowPolicyCheckpoint[];
  /** Ids of the decisions made for this requirement. */
  decisionIds: string[];
  category?: string;
  description?: string;
}

export type WorkflowRequirementStatus = 'pending' | 'satisfied' | 'waived';

/** In this order: before a turn, when a plan is finished, and before an approved plan runs. */
export type WorkflowPolicyCheckpoint = 'turn' | 'plan_review' | 'execution';

/** Why a checkpoint blocks the conversation. */
export interface PolicyBlock {
  checkpoint: WorkflowPolicyCheckpoint;
  /** Shown to the student. */
  reason: string;
  requirementIds: string[];
  questions: PolicyQuestion[];
  blockedAt: string;
}
