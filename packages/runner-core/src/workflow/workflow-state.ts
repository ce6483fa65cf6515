/*
 * Turns untrusted stored data into a valid `WorkflowState` and supplies the default policy that
 * picks a mode for each turn. `normalizeWorkflowState` checks the schema version first, then
 * passes each part through a reader that returns undefined for data it can't accept. Decisions are
 * read before the policy, because the policy's requirements are checked against the decisions that
 * survived. `readPolicy` returns either a usable policy or a text with the reason for rejecting
 * it, and that text becomes a blocking policy in the result. The readers near the end define which
 * stored shapes are accepted.
 */
import { isRecord } from '@zolt/agent-protocol/records';
import type {
  DecisionRecord,
  PendingQuestion,
  PlanRecord,
  PolicyBlock,
  PolicyQuestion,
  QuestionOption,
  WorkflowPhase,
  WorkflowPolicyCheckpoint,
  WorkflowPolicyState,
  WorkflowQuestion,
  WorkflowRequirement,
  WorkflowState,
} from '@zolt/agent-protocol/workflow-types';
import {
  type Reader,
  readFlag,
  readList,
  readNonEmpty,
  readNonEmptyText,
  readOneOf,
  readRecord,
  readText,
  readTime,
  readWholeList,
  readWholeNumber,
} from './stored-record';

/** Decides how the turns of a conversation run, and whether a plan may go ahead. */
export interface WorkflowPolicy {
  /**
   * Called to choose the mode of a turn. Like the two gates below, it may answer directly or with
   * a promise, so callers must await the result.
   */
  prepareTurn(context: TurnContext): TurnDirective | Promise<TurnDirective>;
  /** Called when a plan is finished. */
  reviewPlan(context: PlanReviewContext): PolicyGateDecision | Promise<PolicyGateDecision>;
  /** Called before an approved plan runs. */
  authorizeExecution(context: ExecutionContext): PolicyGateDecision | Promise<PolicyGateDecision>;
}

export type PolicyIdentity = Pick<WorkflowPolicyState, 'policyId' | 'policyVersion'>;

interface PolicyContext {
  /** A copy, so that the policy can't change the live state. */
  workflow: WorkflowState;
  scopeId?: string;
  signal: AbortSignal;
}

export interface TurnContext extends PolicyContext {
  userText: string;
  requestedPlanMode: boolean;
  phase: WorkflowPhase;
  hasPendingPlan: boolean;
  /** Oldest first. */
  recentUserMessages: string[];
}

export interface PlanCandidate {
  planId: string;
  revision: number;
  planText: string;
  scopeId?: string;
}

export interface PlanReviewContext extends PolicyContext {
  plan: PlanCandidate;
}

export interface ExecutionContext extends PlanReviewContext {
  /** What the student added when approving the plan. */
  followUp?: string;
}

/**
 * Shared by turn directives and gate decisions, so a policy can add requirements or questions at
 * any of the three calls.
 */
interface PolicyDemands {
  policy?: PolicyIdentity;
  requirements?: WorkflowRequirement[];
  /** Questions that the agent must put to the student. */
  questions?: PolicyQuestion[];
}

export interface TurnDirective extends PolicyDemands {
  mode: 'plan' | 'direct';
  /** Added to the system prompt. */
  promptAddendum?: string;
}

export interface PolicyGateDecision extends PolicyDemands {
  allow: boolean;
  reason?: string;
}

export interface InitialStateOptions {
  phase?: WorkflowPhase;
  now?: Date | string;
}

/**
 * Raising this number makes `normalizeWorkflowState` replace states stored under the old one with
 * the initial state, unless they are converted before the version check.
 */
export const WORKFLOW_STATE_SCHEMA_VERSION = 1;

/** Replaces a policy that could not be read. Blocks the conversation until the stored data is repaired. */
export const COMPATIBILITY_POLICY_ID = 'workflow.compatibility';
export const COMPATIBILITY_POLICY_VERSION = '1';

/**
 * Works above the declaration of the function because function declarations are hoisted. Freezing
 * keeps code that shares this object from replacing its methods.
 */
export const DEFAULT_WORKFLOW_POLICY: WorkflowPolicy = Object.freeze(createDefaultWorkflowPolicy());

export function createDefaultWorkflowPolicy(): WorkflowPolicy {
  return {
    prepareTurn({ requestedPlanMode, phase, hasPendingPlan }) {
      // A conversation that is already planning stays in plan mode even if the turn didn't ask for
      // it. For example, `discovery` without a request gives `plan`, while `execution` without a
      // request or a pending plan gives `direct`.
      const isPlanning = phase === 'discovery' || phase === 'plan_review';
      return { mode: requestedPlanMode || isPlanning || hasPendingPlan ? 'plan' : 'direct' };
    },
    // Both gates allow everything and add no requirements, so this policy by itself never holds
    // back a plan.
    reviewPlan: () => ({ allow: true }),
    authorizeExecution: () => ({ allow: true }),
  };
}

export function createInitialWorkflowState({
  phase = 'direct',
  now,
}: InitialStateOptions = {}): WorkflowState {
  // An absent or unreadable `now` falls back to the current time. The arrays are new on each call,
  // so states don't share them.
  return {
    schemaVersion: WORKFLOW_STATE_SCHEMA_VERSION,
    phase,
    stateRevision: 0,
    updatedAt: readTime(now) ?? new Date().toISOString(),
    plans: [],
    decisions: [],
  };
}

/**
 * Turns stored data into a valid state. Damaged entries are dropped, but a damaged policy blocks the conversation, so
 * that damage never lifts a restriction.
 */
export function normalizeWorkflowState(value: unknown, options: InitialStateOptions = {}): WorkflowState {
  // Serves both as the result for unusable data and as the source of defaults for single fields
  // that can't be read.
  const initial = createInitialWorkflowState(options);
  if (!isRecord(value)) return initial;
  // With supported version 1, this reader accepts whole numbers from 2 up. A stored 2 therefore
  // blocks the conversation, while a stored 1 gives undefined and goes on to the check below.
  const futureVersion = readWholeNumber(WORKFLOW_STATE_SCHEMA_VERSION + 1)(value.schemaVersion);
  if (futureVersion !== undefined) {
    const reason = `Workflow schema v${futureVersion} is newer than supported v${WORKFLOW_STATE_SCHEMA_VERSION}. Update the app before continuing.`;
    const policy = blockingPolicy('workflow_schema_compatibility', reason, initial.updatedAt);
    // Carries over nothing from the stored value, since a newer layout can't be interpreted here.
    // The phase is `discovery` whatever the options say.
    return { ...initial, phase: 'discovery', policy };
  }
  // From here on, the code can rely on the version 1 layout.
  if (value.schemaVersion !== WORKFLOW_STATE_SCHEMA_VERSION) return initial;

  const plans = readList(readPlan)(value.plans) ?? [];
  // Looks only among the plans that survived reading, so the state can't point to a dropped plan.
  // If two plans share the id, the first one counts.
  const activePlan = plans.find(({ planId }) => planId === value.activePlanId);
  const pendingQuestion = readPendingQuestion(value.pendingQuestion);
  const decisions = readList(readDecision)(value.decisions) ?? [];
  // A missing policy is normal and leaves the state without one. Any other value must pass
  // `readPolicy`, or it blocks the conversation.
  const policy = value.policy === undefined ? undefined : readPolicy(value.policy, decisions);
  const fault = typeof policy === 'string' ? policy : undefined;
  // Conditional spreads leave absent members out instead of setting them to undefined. The two
  // `policy` spreads exclude each other: the first needs an object, the second a fault text.
  // Unlike with a newer schema, plans and decisions are kept beside a blocking policy.
  return {
    schemaVersion: WORKFLOW_STATE_SCHEMA_VERSION,
    phase: fault ? 'discovery' : (readPhase(value.phase) ?? initial.phase),
    stateRevision: readWholeNumber(0)(value.stateRevision) ?? 0,
    updatedAt: readTime(value.updatedAt) ?? initial.updatedAt,
    plans,
    ...(activePlan && { activePlanId: activePlan.planId }),
    ...(pendingQuestion && { pendingQuestion }),
    decisions,
    ...(typeof policy === 'object' && { policy }),
    ...(fault && { policy: blockingPolicy('workflow_policy_compatibility', fault, initial.updatedAt) }),
  };
}

/** Returns the stored policy, or the reason why it is invalid. */
function readPolicy(stored: unknown, decisions: readonly DecisionRecord[]): WorkflowPolicyState | string {
  if (!isRecord(stored)) return 'Stored workflow policy metadata is malformed.';
  const policyId = readNonEmptyText(stored.policyId);
  const policyVersion = readNonEmptyText(stored.policyVersion);
  if (!policyId || !policyVersion) return 'Stored workflow policy identity is malformed.';

  const requirements = readAbsentAsEmpty(readWholeList(readRequirement))(stored.requirements);
  // An empty list passes, but undefined means that a requirement could not be read. A decision
  // dropped as damaged also leads here if a requirement still cites it.
  if (!requirements || !areConsistent(requirements, decisions))
    return 'Stored workflow requirements are malformed.';
  if (stored.currentBlock === undefined) return { policyId, policyVersion, requirements };

  const currentBlock = readBlock(stored.currentBlock);
  if (!currentBlock) return 'Stored workflow policy block is malformed.';
  // Each requirement that the block names, directly or through a question, must be in the policy.
  // With requirement `a` alone, a block on `a` that has a question for `b` is rejected.
  const known = new Set(requirements.map(({ requirementId }) => requirementId));
  const named = [
    ...currentBlock.requirementIds,
    ...currentBlock.questions.map(({ requirementId }) => requirementId),
  ];
  if (!named.every((requirementId) => known.has(requirementId))) {
    return 'Stored workflow policy block references an unknown requirement.';
  }
  return { policyId, policyVersion, requirements, currentBlock };
}

/** Whether all requirements have unique ids and refer only to decisions that were made for them. */
function areConsistent(
  requirements: readonly WorkflowRequirement[],
  decisions: readonly DecisionRecord[],
): boolean {
  // A cited decision that is missing, or that has no `requirementId`, looks up as undefined. That
  // never equals a requirement's id, so the check fails.
  const requirementOf = new Map(
    decisions.map(({ decisionId, requirementId }) => [decisionId, requirementId]),
  );
  // Repeated ids shrink the set: `a`, `b`, `a` gives size 2 against length 3, which counts as
  // inconsistent.
  const ids = new Set(requirements.map(({ requirementId }) => requirementId));
  return (
    ids.size === requirements.length &&
    requirements.every(({ requirementId, decisionIds }) =>
      decisionIds.every((decisionId) => requirementOf.get(decisionId) === requirementId),
    )
  );
}

/**
 * Builds a policy that meets the rules of `readPolicy`: its block names its own requirement, which
 * cites no decisions. So the block survives being stored and read again. `reason` must not be
 * empty, because `readBlock` requires text there.
 */
function blockingPolicy(requirementId: string, reason: string, blockedAt: string): WorkflowPolicyState {
  return {
    policyId: COMPATIBILITY_POLICY_ID,
    policyVersion: COMPATIBILITY_POLICY_VERSION,
    requirements: [
      {
        requirementId,
        status: 'pending',
        checkpoints: ['turn', 'plan_review', 'execution'],
        decisionIds: [],
        category: 'compatibility',
        description: reason,
      },
    ],
    currentBlock: { checkpoint: 'turn', reason, requirementIds: [requirementId], questions: [], blockedAt },
  };
}

const readPhase = readOneOf<WorkflowPhase>('direct', 'discovery', 'plan_review', 'execution');

/**
 * Separate from the phases: `turn` is no phase, and `direct` and `discovery` are no checkpoints.
 */
const readCheckpoint = readOneOf<WorkflowPolicyCheckpoint>('turn', 'plan_review', 'execution');

/**
 * Plan revisions start at 1, whereas the `stateRevision` of a state starts at 0.
 */
const readPlan = readRecord<PlanRecord>({
  planId: readNonEmptyText,
  revision: readWholeNumber(1),
  status: readOneOf('draft', 'awaiting_review', 'approved', 'cancelled', 'superseded'),
  text: readText,
  scopeId: { optional: readNonEmptyText },
  createdAt: readTime,
  updatedAt: readTime,
  feedback: { optional: readText },
  approvedAt: { optional: readTime },
  cancelledAt: { optional: readTime },
});

const readOption = readRecord<QuestionOption>({
  label: readNonEmptyText,
  description: { optional: readText },
});

/**
 * Must stand above the two question readers, which spread it when the module loads. A question
 * needs at least one readable option.
 */
const questionMembers = {
  question: readNonEmptyText,
  header: readText,
  options: readNonEmpty(readList(readOption)),
  multiSelect: readFlag,
  allowOther: readFlag,
};

const readQuestion = readRecord<WorkflowQuestion>({
  id: readNonEmptyText,
  requirementId: { optional: readNonEmptyText },
  ...questionMembers,
});

/**
 * Here `requirementId` is mandatory, because `readPolicy` checks it against the known
 * requirements.
 */
const readPolicyQuestion = readRecord<PolicyQuestion>({
  id: readNonEmptyText,
  requirementId: readNonEmptyText,
  ...questionMembers,
});

/**
 * Without a readable question there is nothing to answer, so the pending question is dropped as a
 * whole.
 */
const readPendingQuestion = readRecord<PendingQuestion>({
  requestId: readNonEmptyText,
  toolUseId: readNonEmptyText,
  originPhase: readPhase,
  askedAt: readTime,
  questions: readNonEmpty(readList(readQuestion)),
});

/**
 * `selected` must be present but may be empty. `requirementId` is optional, yet a requirement can
 * cite only decisions that carry its id.
 */
const readDecision = readRecord<DecisionRecord>({
  decisionId: readNonEmptyText,
  requestId: readNonEmptyText,
  kind: readOneOf('selected', 'free_text', 'dismissed'),
  selected: readList(readText),
  decidedAt: readTime,
  questionId: { optional: readNonEmptyText },
  requirementId: { optional: readNonEmptyText },
  question: { optional: readText },
  header: { optional: readText },
  response: { optional: readText },
  category: { optional: readText },
  rationale: { optional: readText },
});

const readRequirement = readRecord<WorkflowRequirement>({
  requirementId: readNonEmptyText,
  status: readOneOf('pending', 'satisfied', 'waived'),
  checkpoints: readCheckpoints,
  decisionIds: readIds,
  category: { optional: readText },
  description: { optional: readText },
});

const readBlock = readRecord<PolicyBlock>({
  checkpoint: readCheckpoint,
  reason: readNonEmptyText,
  requirementIds: readIds,
  questions: readAbsentAsEmpty(readWholeList(readPolicyQuestion)),
  blockedAt: readTime,
});

/** Treats a repeated checkpoint as damage. Repeated ids are harmless (see `readIds`). */
function readCheckpoints(value: unknown): WorkflowPolicyCheckpoint[] | undefined {
  // For example, `turn` twice gives a set of 1 against a length of 2, so the result is undefined.
  // That invalidates the requirement and with it the whole policy.
  const checkpoints = readNonEmpty(readWholeList(readCheckpoint))(value);
  return checkpoints && new Set(checkpoints).size === checkpoints.length ? checkpoints : undefined;
}

function readIds(value: unknown): string[] | undefined {
  const ids = readAbsentAsEmpty(readWholeList(readNonEmptyText))(value);
  // Keeps the first occurrence of each id in order: `a`, `b`, `a` becomes `a`, `b`.
  return ids && [...new Set(ids)];
}

/**
 * Only undefined counts as absent. Other values, null included, go to the given reader.
 */
function readAbsentAsEmpty<T>(readEntries: Reader<T[]>): Reader<T[]> {
  return (value) => (value === undefined ? [] : readEntries(value));
}
