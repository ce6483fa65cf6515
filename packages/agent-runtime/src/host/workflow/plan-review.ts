/*
 * Leads a plan from the planning turn that writes it to the student's decision. A planning turn is
 * prepared first, which fixes the plan's id and revision, and that context must be handed back
 * when the turn is closed or has failed. Closing it takes the answer text from the conversation,
 * asks the policy about it and stores a new record; older revisions stay in the list as
 * superseded. Draft updates and decisions must name the exact revision under review and are turned
 * away while a turn or another decision is running. All of this works on one shared live workflow,
 * changed through the plan book or `commitWorkflow`.
 */
import { randomUUID } from 'node:crypto';
import type { FailureReport } from '@zolt/agent-protocol/failures';
import {
  isPlanDecisionRequest,
  isPlanDraftUpdateRequest,
  type PlanDecisionRequest,
  type PlanDraftUpdateRequest,
} from '@zolt/agent-protocol/request-guards';
import type { PlanRecord } from '@zolt/agent-protocol/workflow-types';
import type { TurnResult } from '@zolt/runner-core/engine-types';
import { copyJson } from '../../copy-json';
import type { PlanDraftUpdateResult, PlanReadyPayload } from '../../protocol/cards';
import { createReservation, type Reservation } from '../reservation';
import type { PlanDecisionResult } from '../types';
import { createPlanBook, type PlanBookOptions } from './plan-book';
import { executePlan, type PlanApproval, type PlanExecutionOptions } from './plan-execution';
import {
  buildRevisionMessage,
  enterPhase,
  extractLatestAssistantText,
  type PlanTurnContext,
} from './plan-ledger';
import { askPolicyGate } from './workflow-policy-gate';

export interface PlanReviewOptions extends PlanBookOptions, PlanExecutionOptions {
  isTurnInFlight(): boolean;
  onPlanReady?: (plan: PlanReadyPayload) => void;
  onDecisionEnded(): void;
}

/** Plans of one conversation: written by plan turns, reviewed and decided by the student. */
export interface PlanReview {
  pendingPlan(): PlanReadyPayload | undefined;
  /** The decision in progress, if any. */
  readonly decision: Reservation | undefined;
  preparePlanTurn(userText: string): PlanTurnContext;
  closePlanTurn(
    context: PlanTurnContext,
    result: TurnResult,
    startMessageId: string,
    signal: AbortSignal,
  ): Promise<void>;
  /** Call this when a plan turn ends without a new revision: offers the previous one again, if there is one. */
  restorePlanAfterFailedRevision(context: PlanTurnContext, report: FailureReport): void;
  updateDraft(request: PlanDraftUpdateRequest): PlanDraftUpdateResult;
  decide(request: PlanDecisionRequest): Promise<PlanDecisionResult>;
}

export function createPlanReview(options: PlanReviewOptions): PlanReview {
  const { live, policy, workflowScopeId: scopeId } = options;
  const { record: conversation, workflow } = live;
  const scope = scopeId ? { scopeId } : {};
  const book = createPlanBook(options);
  let decision: Reservation | undefined;

  const currentPlan = (): { currentPlan?: PlanReadyPayload } => {
    const plan = book.pending();
    return plan ? { currentPlan: book.toPlanReadyPayload(plan) } : {};
  };

  // Guards against decisions on an outdated card: if revision 3 is under review, a request for
  // revision 2 doesn't match. Without a pending plan, the comparison of ids already fails, so
  // `plan.revision` is not read.
  const matchPendingPlan = (request: PlanDraftUpdateRequest | PlanDecisionRequest) => {
    const plan = book.pending();
    const matches =
      request.conversationId === conversation.id &&
      request.planId === plan?.planId &&
      request.revision === plan.revision;
    return matches ? plan : undefined;
  };

  function preparePlanTurn(userText: string): PlanTurnContext {
    const plan = book.pending();
    if (!plan) {
      // No record exists for a first plan until `closePlanTurn` stores it, so only the phase
      // changes here.
      live.commitWorkflow(() => {
        workflow.phase = 'discovery';
      });
      return { planId: `plan_${randomUUID()}`, revision: 1 };
    }
    const feedback = userText.trim() ? { feedback: userText.trim() } : {};
    // The old revision stays the active plan during "discovery". `recoverInterruptedWorkflow`
    // relies on this to find it and offer it again if the turn never finishes.
    book.commit(plan, { status: 'superseded', ...feedback }, 'discovery');
    book.notify(plan, 'revising', { planText: plan.text });
    return { ...nextRevision(plan), basePlanText: plan.text, ...feedback };
  }

  async function closePlanTurn(
    context: PlanTurnContext,
    result: TurnResult,
    startMessageId: string,
    signal: AbortSignal,
  ): Promise<void> {
    if (result.stopReason !== 'end_turn') {
      const { errorMessage = `Planning stopped: ${result.stopReason}` } = result;
      const { failure = { code: 'workLimitReached' } } = result;
      restorePlanAfterFailedRevision(context, { errorMessage, failure });
      return;
    }
    // Starts at the message that opened this turn, so an answer from an earlier turn can't be
    // taken for the plan.
    const text = extractLatestAssistantText(conversation, startMessageId);
    if (!text) {
      restorePlanAfterFailedRevision(context, {
        errorMessage: 'The planning turn ended without a plan.',
        failure: { code: 'planMissing' },
      });
      return;
    }

    const { planId, revision, feedback } = context;
    const candidate = { planId, revision, planText: text, ...scope };
    // The candidate is not in `workflow.plans` yet. If this call throws, no new revision has been
    // stored and the caller can still restore the previous one.
    const answer = await askPolicyGate(
      () => policy.reviewPlan({ workflow: copyJson(workflow), plan: candidate, ...scope, signal }),
      signal,
      'The workflow policy could not validate this plan.',
    );
    // A block doesn't keep the plan from being stored. It is saved before the payload is built
    // below, so the student sees the plan together with the current block.
    book.applyPolicyGate(answer, 'plan_review');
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
    options.onPlanReady?.(book.toPlanReadyPayload(plan));
  }

  function restorePlanAfterFailedRevision(
    { planId, revision, previousRevision }: PlanTurnContext,
    report: FailureReport,
  ): void {
    // For a first plan, `previousRevision` is undefined and nothing is found. If the turn for
    // revision 3 fails, this finds revision 2.
    const previous = workflow.plans.find(
      (plan) => plan.planId === planId && plan.revision === previousRevision,
    );
    if (previous) {
      book.commit(previous, { status: 'awaiting_review' }, 'plan_review');
    } else {
      live.commitWorkflow(() => enterPhase(workflow, 'direct', planId));
    }
    // Names the revision that is on offer again, not the one that was never written: 2 after a
    // failed revision 3, but 1 for a failed first plan.
    book.notify({ planId, revision: previousRevision ?? revision }, 'error', {
      ...(previous && { planText: previous.text }),
      ...report,
      retryable: previous !== undefined,
    });
  }

  function updateDraft(request: PlanDraftUpdateRequest): PlanDraftUpdateResult {
    if (!isPlanDraftUpdateRequest(request)) throw new TypeError('Invalid plan draft update request.');
    const plan = matchPendingPlan(request);
    // A decision or turn may be working with the current text, so an edit is refused and the
    // stored plan returned, if there is one.
    if (!plan || decision || options.isTurnInFlight()) return { updated: false, ...currentPlan() };
    // Passes the current phase back in, so that editing a draft doesn't move the workflow.
    book.commit(plan, { text: request.planText }, workflow.phase);
    return { updated: true, currentPlan: book.toPlanReadyPayload(plan) };
  }

  async function decide(request: PlanDecisionRequest): Promise<PlanDecisionResult> {
    if (!isPlanDecisionRequest(request)) throw new TypeError('Invalid plan decision request.');
    const plan = matchPendingPlan(request);
    if (!plan) return { outcome: 'stale', ...currentPlan() };
    if (decision || options.isTurnInFlight()) {
      return { outcome: 'busy', currentPlan: book.toPlanReadyPayload(plan) };
    }

    const reservation = createReservation();
    // Nothing is awaited between the check for `decision` and this line, so two calls can't both
    // get past the check.
    decision = reservation;
    // An edited text counts even if it is empty, since `??` falls back only on null or undefined.
    const text = request.editedPlanText ?? plan.text;
    const followUp = request.followUp?.trim() ?? '';
    const { reasoningEffort } = request;
    const approval = { plan, text, followUp, options: reasoningEffort ? { reasoningEffort } : {} };
    try {
      switch (request.action) {
        case 'cancel':
          return cancel(plan, text);
        case 'revise':
          // The `await` matters here and below: without it, `finally` would end the decision as
          // soon as the turn had started, not when it is over.
          return await revise(approval);
        case 'execute':
          return await executePlan(options, book, approval, reservation.signal);
      }
    } finally {
      // Cleared before the two calls below, so code that they run finds no decision in progress.
      // This also happens if the action throws.
      decision = undefined;
      reservation.release();
      options.onDecisionEnded();
    }
  }

  function cancel(plan: PlanRecord, text: string): PlanDecisionResult {
    book.commit(plan, { text, status: 'cancelled', cancelledAt: new Date().toISOString() }, 'direct');
    book.notify(plan, 'cancelled', { planText: text });
    return { outcome: 'cancelled' };
  }

  async function revise({ plan, text, followUp, ...turn }: PlanApproval): Promise<PlanDecisionResult> {
    const feedback = followUp ? { feedback: followUp } : {};
    book.commit(plan, { text, status: 'superseded', ...feedback }, 'discovery');
    book.notify(plan, 'revising', { planText: text });
    // The context has no `basePlanText`, unlike that of `preparePlanTurn`, because the message
    // itself quotes the plan.
    const result = await options.runTurn({
      ...turn,
      text: buildRevisionMessage(text, followUp),
      mode: 'plan',
      planContext: { ...nextRevision(plan), ...feedback },
    });
    // Looked up again after the turn, because the plan under review may now be a new revision or
    // the restored old one.
    return { outcome: 'revising', result, ...currentPlan() };
  }

  return {
    pendingPlan: () => currentPlan().currentPlan,
    // A getter, since `decision` is reassigned; a plain property would stay undefined.
    get decision() {
      return decision;
    },
    preparePlanTurn,
    closePlanTurn,
    restorePlanAfterFailedRevision,
    updateDraft,
    decide,
  };
}

/**
 * Revision 2 gives `revision` 3 and `previousRevision` 2. The id stays the same, so only the
 * revision tells the records apart.
 */
function nextRevision({ planId, revision }: PlanRecord): PlanTurnContext {
  return { planId, revision: revision + 1, previousRevision: revision };
}
