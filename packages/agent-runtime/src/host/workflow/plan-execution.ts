/*
 * Takes a plan that the student wants executed through the policy check and then through the turn
 * that implements it. A refusal or a cancelled check puts the plan back under review without
 * starting a turn; otherwise it is marked approved before the turn runs. After a failed turn, the
 * plan is offered again only if nothing can have been changed. The plan record is shared with the
 * plan book and changed in place, and each commit comes before its notification.
 */
import { randomUUID } from 'node:crypto';
import { abortError, errorMessageOf, isAbortError } from '@zolt/agent-protocol/errors';
import { type FailureReport, reportOf } from '@zolt/agent-protocol/failures';
import type { PlanRecord } from '@zolt/agent-protocol/workflow-types';
import type { TurnResult } from '@zolt/runner-core/engine-types';
import { buildExecutionMessage } from '@zolt/runner-core/workflow/plan-mode';
import type {
  PolicyGateDecision,
  TurnDirective,
  WorkflowPolicy,
} from '@zolt/runner-core/workflow/workflow-state';
import { copyJson } from '../../copy-json';
import type { LiveConversation } from '../live-conversation';
import type { PlanDecisionResult, RunTurnOptions } from '../types';
import type { PlanBook } from './plan-book';
import { enterPhase, type PlanTurnContext } from './plan-ledger';
import { askPolicyGate, toWorkflowBlockPayload, withCause } from './workflow-policy-gate';

/** A turn that the host starts to revise or execute a plan. */
export interface PlanDrivenTurn {
  text: string;
  mode: 'plan' | 'direct';
  options: Pick<RunTurnOptions, 'reasoningEffort'>;
  planContext?: PlanTurnContext;
  directive?: TurnDirective;
}

export interface PlanExecutionOptions {
  live: LiveConversation;
  policy: WorkflowPolicy;
  workflowScopeId?: string;
  runTurn(turn: PlanDrivenTurn): Promise<TurnResult>;
  /** Asks the policy how a turn should run, and saves the answer. */
  prepareTurn(userText: string, signal: AbortSignal): Promise<TurnDirective>;
  /** Whether the last finished turn started a tool that can change something. */
  lastTurnMayHaveMutated(): boolean;
}

/** The student's decision on a plan: `text` is the final plan, `followUp` a comment or "". */
export interface PlanApproval {
  plan: PlanRecord;
  text: string;
  followUp: string;
  options: PlanDrivenTurn['options'];
}

/** Executes a plan if the policy allows it. The signal cancels only the policy check, not the turn. */
export async function executePlan(
  options: PlanExecutionOptions,
  book: PlanBook,
  approval: PlanApproval,
  signal: AbortSignal,
): Promise<PlanDecisionResult> {
  const { live, prepareTurn, runTurn } = options;
  const { plan, text, followUp } = approval;
  let directive: TurnDirective | undefined;
  let answer: PolicyGateDecision;
  try {
    // Finishes before `authorize` copies the workflow, so the copy includes what this step saved.
    directive = await prepareTurn(followUp, signal);
    answer = await authorize(options, approval, signal);
    if (signal.aborted) throw abortError('cancelled'); // cancelled just after the policy's answer
  } catch (error) {
    // A cancelled check says nothing about the plan, so no policy answer is recorded for it. Any
    // other error is turned into a refusal that carries its cause, and takes the same path as a
    // refusal from the policy itself.
    if (isAbortError(error)) return finishInterruptedPolicyExecution(live, book, approval, error);
    answer = { allow: false, reason: withCause('The workflow policy could not prepare execution.', error) };
  }
  const block = book.applyPolicyGate(answer, 'execution');
  if (block) {
    // The status stays "awaiting_review", so the student can decide again, and the edited text is
    // kept.
    book.commit(plan, { text }, 'plan_review');
    book.notify(plan, 'needs_input', {
      planText: text,
      errorMessage: block.reason,
      block: toWorkflowBlockPayload(block),
    });
    return { outcome: 'needs_input', currentPlan: book.toPlanReadyPayload(plan) };
  }

  // Saved before the turn starts. The new status takes the plan out of `pending()`, so no second
  // decision or draft update can match it while it is being executed.
  book.commit(plan, { text, status: 'approved', approvedAt: new Date().toISOString() }, 'execution');
  book.notify(plan, 'accepted', { planText: text });
  let result: TurnResult;
  try {
    result = await runTurn({
      text: buildExecutionMessage(text, followUp),
      mode: 'direct',
      options: approval.options,
      ...(directive && { directive }),
    });
  } catch (error) {
    // The caller still gets the error, but the plan must leave the "execution" phase first, or the
    // workflow would stay there with no turn running.
    endFailedExecution(options, book, plan, reportOf(error));
    throw error;
  }
  if (result.stopReason === 'end_turn') {
    // The plan keeps the status "approved"; entering "direct" only stops it from being the active
    // plan.
    live.commitWorkflow((workflow) => enterPhase(workflow, 'direct', plan.planId));
    return { outcome: 'executed', result };
  }
  // Defaults for a result that gives no details: the stop reason "cancelled" without a message
  // becomes "Execution stopped before completion: cancelled".
  const { errorMessage = `Execution stopped before completion: ${result.stopReason}` } = result;
  const { failure = { code: 'workLimitReached' } } = result;
  const retryable = endFailedExecution(options, book, plan, { errorMessage, failure });
  return {
    outcome: 'execution_failed',
    result,
    ...(retryable && { currentPlan: book.toPlanReadyPayload(plan) }),
  };
}

function authorize(
  { live, policy, workflowScopeId: scopeId }: PlanExecutionOptions,
  { plan, text, followUp }: PlanApproval,
  signal: AbortSignal,
): Promise<PolicyGateDecision> {
  const { planId, revision } = plan;
  // The plan text is passed separately because an edited text is not in `plan.text` until a
  // commit. The policy works on a copy of the workflow, not on the live state.
  const ask = () =>
    policy.authorizeExecution({
      workflow: copyJson(live.workflow),
      plan: { planId, revision, planText: text, ...(plan.scopeId && { scopeId: plan.scopeId }) },
      ...(scopeId && { scopeId }),
      ...(followUp && { followUp }),
      signal,
    });
  return askPolicyGate(ask, signal, 'The workflow policy could not authorize execution.');
}

/** Offers the plan again after the student has cancelled the policy check. */
function finishInterruptedPolicyExecution(
  { record }: LiveConversation,
  book: PlanBook,
  { plan, text }: PlanApproval,
  error: unknown,
): PlanDecisionResult {
  // The message of an abort error can be blank, which would leave the student without an
  // explanation.
  const reason = errorMessageOf(error);
  const report: FailureReport = {
    errorMessage: reason.trim() ? reason : 'cancelled',
    failure: { code: 'stopped' },
  };
  // The approval was not committed yet, so the status is still "awaiting_review" and needs no
  // change here.
  book.commit(plan, { text }, 'plan_review');
  book.notify(plan, 'error', { planText: text, ...report, retryable: true });
  // No execution turn ran, so the result is built here, with an id of its own that starts with
  // `policy_`.
  return {
    outcome: 'execution_failed',
    result: {
      turnId: `policy_${randomUUID()}`,
      conversation: record,
      stopReason: 'cancelled',
      ...report,
    },
    currentPlan: book.toPlanReadyPayload(plan),
  };
}

/** Offers the plan again if the failed turn cannot have changed anything. Returns whether the plan is offered again. */
function endFailedExecution(
  { lastTurnMayHaveMutated }: PlanExecutionOptions,
  book: PlanBook,
  plan: PlanRecord,
  report: FailureReport,
): boolean {
  // Ask only after the turn has ended, since the answer is about the last finished one.
  const retryable = !lastTurnMayHaveMutated();
  if (retryable) {
    // `commit` merges fields and can't remove one, so the approval time is deleted beforehand.
    delete plan.approvedAt;
    book.commit(plan, { status: 'awaiting_review' }, 'plan_review');
  } else {
    // Executing again could repeat changes that were already made. The plan stays "approved" but
    // is no longer active, so `pending()` doesn't find it.
    book.commit(plan, {}, 'direct');
  }
  book.notify(plan, 'error', { planText: plan.text, ...report, retryable });
  return retryable;
}
