/*
 * Takes a plan from the turn that writes it through policy checks to the student's decision. A
 * plan turn gets a context with plan ID and revision, and closing it with that context adds the
 * answer as a plan awaiting review. A decision then cancels the plan, starts another plan turn for
 * the next revision, or asks the policy for permission and runs the plan as a direct turn. Failed
 * turns put a plan back on offer where that is possible. Plans and phase live in the saved
 * workflow state, while the running decision exists only in memory.
 */
import { randomUUID } from 'node:crypto';
import {
  isPlanDecisionRequest,
  isPlanDraftUpdateRequest,
  type PlanDecisionRequest,
  type PlanDraftUpdateRequest,
} from '@zolt/agent-protocol/request-guards';
import type {
  PlanRecord,
  PolicyBlock,
  WorkflowPhase,
  WorkflowState,
} from '@zolt/agent-protocol/workflow-types';
import type { TurnResult } from '@zolt/runner-core/engine-types';
import { errorMessageOf, isAbortError } from '@zolt/runner-core/errors';
import { buildExecutionMessage } from '@zolt/runner-core/plan-mode';
import type { PolicyGateDecision, TurnDirective, WorkflowPolicy } from '@zolt/runner-core/workflow-state';
import { copyJson } from '../copy-json';
import type { PlanReadyPayload, PlanStatusPayload } from '../protocol';
import type { LiveConversation } from './live-conversation';
import {
  buildRevisionMessage,
  extractLatestAssistantText,
  findPendingPlan,
  type PlanTurnContext,
} from './plan-ledger';
import { raceAbort } from './race-abort';
import { createReservation, type Reservation } from './reservation';
import type { PlanDecisionResult, PlanDraftUpdateResult } from './types';
import {
  evaluatePolicyGate,
  storeGateDecision,
  toWorkflowBlockPayload,
  withCause,
} from './workflow-policy-gate';

/** A turn that the host starts for a plan, in place of one that the student typed. */
export interface PlanDrivenTurn {
  text: string;
  mode: 'plan' | 'direct';
  planContext?: PlanTurnContext;
  directive?: TurnDirective;
}

export interface PlanReviewOptions {
  live: LiveConversation;
  policy: WorkflowPolicy;
  /** Plans of another scope are not offered here. */
  workflowScopeId?: string;
  isTurnInFlight(): boolean;
  runTurn(turn: PlanDrivenTurn): Promise<TurnResult>;
  /** Asks the policy how a turn should run and keeps its answer. */
  prepareTurn(userText: string, signal: AbortSignal): Promise<TurnDirective>;
  /** Whether a tool that changes something started in the last finished turn. */
  lastTurnMayHaveMutated(): boolean;
  onPlanReady?: (plan: PlanReadyPayload) => void;
  onPlanStatusChanged?: (status: PlanStatusPayload) => void;
  /**
   * Called after the decision has been cleared and its reservation released, also when the
   * decision failed.
   */
  onDecisionEnded(): void;
}

/** Plans of one conversation: written by plan turns, reviewed and decided by the student. */
export interface PlanReview {
  pendingPlan(): PlanReadyPayload | undefined;
  /** Present while a decision holds the conversation. */
  readonly decision: Reservation | undefined;
  openPlanTurn(userText: string): PlanTurnContext;
  /**
   * Needs the context under which the turn was started, since it names the revision to add or, on
   * failure, the one to restore.
   */
  closePlanTurn(
    context: PlanTurnContext,
    result: TurnResult,
    startMessageId: string,
    signal: AbortSignal,
  ): Promise<void>;
  updateDraft(request: PlanDraftUpdateRequest): PlanDraftUpdateResult;
  decide(request: PlanDecisionRequest): Promise<PlanDecisionResult>;
}

export function createPlanReview(options: PlanReviewOptions): PlanReview {
  const { live, policy, workflowScopeId: scopeId } = options;
  const { record: conversation, workflow } = live;
  const scope = scopeId ? { scopeId } : {};
  let decision: Reservation | undefined;

  // Looked up afresh on each call, because a commit or a finished turn may have changed which plan
  // is pending.
  const pendingRecord = () => findPendingPlan(workflow, scopeId);

  const toPayload = ({ planId, revision, text }: PlanRecord): PlanReadyPayload => {
    // The block belongs to the workflow, not to the plan, so a payload shows whatever block is
    // stored at the moment it is built.
    const block = workflow.policy?.currentBlock;
    return {
      conversationId: conversation.id,
      planId,
      revision,
      planText: text,
      status: 'open',
      ...(block && { block: toWorkflowBlockPayload(block) }),
    };
  };
  const currentPlan = (): { currentPlan?: PlanReadyPayload } => {
    const plan = pendingRecord();
    return plan ? { currentPlan: toPayload(plan) } : {};
  };

  // The revision has to match too: a request for revision 1 that arrives when revision 2 is
  // pending gets undefined, so nobody decides on a text they have not seen.
  const matchPendingPlan = (request: PlanDraftUpdateRequest | PlanDecisionRequest) => {
    const plan = pendingRecord();
    const matches =
      request.conversationId === conversation.id &&
      request.planId === plan?.planId &&
      request.revision === plan.revision;
    return matches ? plan : undefined;
  };

  const notify = (
    { planId, revision }: Pick<PlanRecord, 'planId' | 'revision'>,
    status: PlanStatusPayload['status'],
    details: Pick<PlanStatusPayload, 'planText' | 'errorMessage' | 'retryable' | 'block'>,
  ) =>
    options.onPlanStatusChanged?.({ conversationId: conversation.id, planId, revision, status, ...details });

  /** Changes a plan and where the conversation stands with it, as one saved step. */
  const commitPlan = (plan: PlanRecord, change: Partial<PlanRecord>, phase: WorkflowPhase) => {
    // Plan and phase change inside one commit, so no save can hold the new status with the old
    // phase. Fields missing from `change` keep their values.
    live.commitWorkflow(() => {
      Object.assign(plan, change, { updatedAt: new Date().toISOString() });
      enterPhase(workflow, phase, plan.planId);
    });
  };

  // Calling `ask` inside `then` turns an exception thrown at once into a rejection, so both kinds
  // of failure take the same path. The race ends the wait on cancellation even if the policy
  // ignores its signal.
  const gate = (
    ask: () => PolicyGateDecision | Promise<PolicyGateDecision>,
    signal: AbortSignal,
    fallbackReason: string,
  ) => evaluatePolicyGate(() => raceAbort(Promise.resolve().then(ask), signal, 'cancelled'), fallbackReason);

  const storeDecision = (answer: PolicyGateDecision, checkpoint: 'plan_review' | 'execution') => {
    // `commitWorkflow` runs its callback before it returns, so `block` is already set when it is
    // read below.
    let block: PolicyBlock | undefined;
    live.commitWorkflow(() => {
      block = storeGateDecision(workflow, answer, checkpoint, new Date().toISOString());
    });
    return block;
  };

  function openPlanTurn(userText: string): PlanTurnContext {
    const plan = pendingRecord();
    if (!plan) {
      live.commitWorkflow(() => {
        workflow.phase = 'discovery';
      });
      return { planId: `plan_${randomUUID()}`, revision: 1 };
    }
    // Blank input leaves the key out entirely. An undefined value would overwrite earlier feedback
    // in `commitPlan`.
    const feedback = userText.trim() ? { feedback: userText.trim() } : {};
    commitPlan(plan, { status: 'superseded', ...feedback }, 'discovery');
    notify(plan, 'revising', { planText: plan.text });
    return { ...nextRevision(plan), basePlanText: plan.text, ...feedback };
  }

  async function closePlanTurn(
    context: PlanTurnContext,
    result: TurnResult,
    startMessageId: string,
    signal: AbortSignal,
  ): Promise<void> {
    // Any other stop reason may have left half a plan, so its text is not used.
    if (result.stopReason !== 'end_turn') {
      restorePlan(context, result.errorMessage ?? `Planning stopped: ${result.stopReason}`);
      return;
    }
    const text = extractLatestAssistantText(conversation, startMessageId);
    if (!text) {
      restorePlan(context, 'The planning turn ended without a plan.');
      return;
    }

    const { planId, revision, feedback } = context;
    const candidate = { planId, revision, planText: text, ...scope };
    const answer = await gate(
      () => policy.reviewPlan({ workflow: copyJson(workflow), plan: candidate, ...scope, signal }),
      signal,
      'The workflow policy could not validate this plan.',
    );
    // Stored before the payload is built below, which reads the current block from the workflow.
    // The answer does not decide whether the plan is offered: it is added for review either way.
    storeDecision(answer, 'plan_review');
    const now = new Date().toISOString();
    const plan: PlanRecord = {
      planId,
      revision,
      status: 'awaiting_review',
      text,
      ...scope,
      createdAt: now,
      updatedAt: now,
      ...(feedback && { feedback }),
    };
    live.commitWorkflow(() => {
      workflow.plans.push(plan);
      enterPhase(workflow, 'plan_review', planId);
    });
    options.onPlanReady?.(toPayload(plan));
  }

  /** Offers the previous revision again after a plan turn that brought no plan. */
  function restorePlan({ planId, revision, previousRevision }: PlanTurnContext, errorMessage: string): void {
    // A first plan has no `previousRevision`, so nothing matches and the conversation goes back to
    // direct mode. After a failed revision 3, the search finds revision 2.
    const previous = workflow.plans.find(
      (plan) => plan.planId === planId && plan.revision === previousRevision,
    );
    if (previous) {
      commitPlan(previous, { status: 'awaiting_review' }, 'plan_review');
    } else {
      live.commitWorkflow(() => enterPhase(workflow, 'direct', planId));
    }
    // Names the revision that is on offer again, not the one that was never written.
    notify({ planId, revision: previousRevision ?? revision }, 'error', {
      ...(previous && { planText: previous.text }),
      errorMessage,
      retryable: previous !== undefined,
    });
  }

  function updateDraft(request: PlanDraftUpdateRequest): PlanDraftUpdateResult {
    if (!isPlanDraftUpdateRequest(request)) throw new TypeError('Invalid plan draft update request.');
    const plan = matchPendingPlan(request);
    // While a decision or turn runs, an edit could change the text it started from. The refusal
    // includes the pending plan, so the caller can show the current state.
    if (!plan || decision || options.isTurnInFlight()) return { updated: false, ...currentPlan() };
    // The revision stays the same, so a request made before the edit still matches this plan.
    commitPlan(plan, { text: request.planText }, workflow.phase);
    return { updated: true, currentPlan: toPayload(plan) };
  }

  async function decide(request: PlanDecisionRequest): Promise<PlanDecisionResult> {
    if (!isPlanDecisionRequest(request)) throw new TypeError('Invalid plan decision request.');
    const plan = matchPendingPlan(request);
    if (!plan) return { outcome: 'stale', ...currentPlan() };
    // Nothing is awaited between this check and setting `decision`, so two requests cannot both
    // get through.
    if (decision || options.isTurnInFlight()) return { outcome: 'busy', currentPlan: toPayload(plan) };

    const reservation = createReservation();
    decision = reservation;
    const text = request.editedPlanText ?? plan.text;
    const followUp = request.followUp?.trim() ?? '';
    try {
      switch (request.action) {
        case 'cancel':
          return cancel(plan, text);
        case 'revise':
          // Without `await`, the `finally` block would run as soon as the promise was returned and
          // end the decision while its turn was still running.
          return await revise(plan, text, followUp);
        case 'execute':
          return await execute(plan, text, followUp, reservation.signal);
      }
    } finally {
      // Cleared first, so that `onDecisionEnded` already sees a conversation without a decision.
      decision = undefined;
      reservation.release();
      options.onDecisionEnded();
    }
  }

  function cancel(plan: PlanRecord, text: string): PlanDecisionResult {
    commitPlan(plan, { text, status: 'cancelled', cancelledAt: new Date().toISOString() }, 'direct');
    notify(plan, 'cancelled', { planText: text });
    return { outcome: 'cancelled' };
  }

  async function revise(plan: PlanRecord, text: string, followUp: string): Promise<PlanDecisionResult> {
    const feedback = followUp ? { feedback: followUp } : {};
    commitPlan(plan, { text, status: 'superseded', ...feedback }, 'discovery');
    notify(plan, 'revising', { planText: text });
    // The context is built here, because the plan is already superseded and its text travels in
    // the message. From revision 2 the turn gets revision 3, with 2 as the one to restore.
    const result = await options.runTurn({
      text: buildRevisionMessage(text, followUp),
      mode: 'plan',
      planContext: { ...nextRevision(plan), ...feedback },
    });
    // Looks for the pending plan only after the turn, so the result carries whatever is on offer
    // by then.
    return { outcome: 'revising', result, ...currentPlan() };
  }

  async function execute(
    plan: PlanRecord,
    text: string,
    followUp: string,
    signal: AbortSignal,
  ): Promise<PlanDecisionResult> {
    let directive: TurnDirective | undefined;
    let answer: PolicyGateDecision;
    try {
      directive = await options.prepareTurn(followUp, signal);
      answer = await authorize(plan, text, followUp, signal);
    } catch (error) {
      // A cancellation says nothing about the policy, so it is not stored as a refusal. Other
      // errors become one below and block execution.
      if (isAbortError(error)) return stopBeforeExecution(plan, text, errorMessageOf(error));
      answer = {
        allow: false,
        reason: withCause('The workflow policy could not prepare execution.', error),
      };
    }
    const block = storeDecision(answer, 'execution');
    if (block) {
      // Keeps the student's edits but not an approval. The status is untouched, so the same
      // revision can be decided again.
      commitPlan(plan, { text }, 'plan_review');
      notify(plan, 'needs_input', {
        planText: text,
        errorMessage: block.reason,
        block: toWorkflowBlockPayload(block),
      });
      return { outcome: 'needs_input', currentPlan: toPayload(plan) };
    }

    // Approval is saved before the turn starts, so the record already shows it while tools run.
    commitPlan(plan, { text, status: 'approved', approvedAt: new Date().toISOString() }, 'execution');
    notify(plan, 'accepted', { planText: text });
    let result: TurnResult;
    try {
      result = await options.runTurn({
        text: buildExecutionMessage(text, followUp),
        mode: 'direct',
        ...(directive && { directive }),
      });
    } catch (error) {
      // The plan's state is saved and reported before the error goes on to the caller.
      endFailedExecution(plan, errorMessageOf(error));
      throw error;
    }
    if (result.stopReason === 'end_turn') {
      live.commitWorkflow(() => enterPhase(workflow, 'direct', plan.planId));
      return { outcome: 'executed', result };
    }
    const message = result.errorMessage ?? `Execution stopped before completion: ${result.stopReason}`;
    // The plan is returned only if it is on offer again.
    const retryable = endFailedExecution(plan, message);
    return { outcome: 'execution_failed', result, ...(retryable && { currentPlan: toPayload(plan) }) };
  }

  const authorize = (plan: PlanRecord, planText: string, followUp: string, signal: AbortSignal) =>
    gate(
      () =>
        policy.authorizeExecution({
          workflow: copyJson(workflow),
          plan: {
            planId: plan.planId,
            revision: plan.revision,
            planText,
            ...(plan.scopeId && { scopeId: plan.scopeId }),
          },
          ...scope,
          ...(followUp && { followUp }),
          signal,
        }),
      signal,
      'The workflow policy could not authorize execution.',
    );

  /** The student cancelled while the policy was still being asked. */
  function stopBeforeExecution(plan: PlanRecord, text: string, reason: string): PlanDecisionResult {
    // A blank reason would leave the student without a message.
    const errorMessage = reason.trim() ? reason : 'cancelled';
    commitPlan(plan, { text }, 'plan_review');
    notify(plan, 'error', { planText: text, errorMessage, retryable: true });
    // No turn has run, so the result gets a turn ID of its own.
    return {
      outcome: 'execution_failed',
      result: { turnId: `policy_${randomUUID()}`, conversation, stopReason: 'cancelled', errorMessage },
      currentPlan: toPayload(plan),
    };
  }

  /** A plan may be tried again only while nothing can have been changed yet. */
  function endFailedExecution(plan: PlanRecord, errorMessage: string): boolean {
    const retryable = !options.lastTurnMayHaveMutated();
    if (retryable) {
      // `commitPlan` can only set fields, not remove them. Deleting first lets its save include
      // the removal.
      delete plan.approvedAt;
      commitPlan(plan, { status: 'awaiting_review' }, 'plan_review');
    } else {
      // The empty change leaves the status at approved, so a plan that may be half done is not
      // offered for a second run.
      commitPlan(plan, {}, 'direct');
    }
    notify(plan, 'error', { planText: plan.text, errorMessage, retryable });
    return retryable;
  }

  return {
    pendingPlan: () => currentPlan().currentPlan,
    // A getter, because a plain property would keep the undefined value from creation.
    get decision() {
      return decision;
    },
    openPlanTurn,
    closePlanTurn,
    updateDraft,
    decide,
  };
}

/** Outside direct mode a conversation is always about one plan. */
function enterPhase(workflow: WorkflowState, phase: WorkflowPhase, planId: string): void {
  workflow.phase = phase;
  // Removing the ID along with the phase keeps direct mode from pointing to a finished plan.
  if (phase === 'direct') delete workflow.activePlanId;
  else workflow.activePlanId = planId;
}

/**
 * Revision 2 gives revision 3 with `previousRevision` 2, under the same plan ID.
 */
function nextRevision({ planId, revision }: PlanRecord): PlanTurnContext {
  return { planId, revision: revision + 1, previousRevision: revision };
}
