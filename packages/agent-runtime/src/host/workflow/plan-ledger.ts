import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import type { PlanRecord, WorkflowPhase, WorkflowState } from '@zolt/agent-protocol/workflow-types';
import { recordDismissal } from './question-ledger';

const RECENT_USER_MESSAGES = 8;
const INTERRUPTED_QUESTION = 'The question was interrupted because its agent turn was no longer running.';

/** The plan that a plan turn will write: a new one, or the next revision of an existing one. */
export interface PlanTurnContext {
  planId: string;
  revision: number;
  previousRevision?: number;
  /** Text of the previous revision, if the student asked for a new one in a chat message. */
  basePlanText?: string;
  feedback?: string;
}

/** The plan under review that belongs to this scope. */
export function findPendingPlan(workflow: WorkflowState, scopeId?: string): PlanRecord | undefined {
  return workflow.plans.findLast(
    (plan) =>
      plan.planId === workflow.activePlanId &&
      plan.status === 'awaiting_review' &&
      isPlanInScope(plan, scopeId),
  );
}

export function isPlanInScope(plan: PlanRecord, scopeId?: string): boolean {
  return !scopeId || plan.scopeId === scopeId;
}

/** Sets the phase and the active plan. In the phase "direct", no plan is active. */
export function enterPhase(workflow: WorkflowState, phase: WorkflowPhase, planId: string): void {
  workflow.phase = phase;
  if (phase === 'direct') delete workflow.activePlanId;
  else workflow.activePlanId = planId;
}

/**
 * Repairs the workflow state of a conversation whose last turn or question was interrupted. Call this before the new
 * host runs a turn. Returns whether anything changed.
 */
export function recoverInterruptedWorkflow(workflow: WorkflowState, now: string, scopeId?: string): boolean {
  let changed = recordDismissal(workflow, INTERRUPTED_QUESTION, now);

  for (const plan of workflow.plans) {
    if (plan.status !== 'awaiting_review' || isPlanInScope(plan, scopeId)) continue;
    Object.assign(plan, { status: 'cancelled', cancelledAt: now, updatedAt: now });
    if (workflow.activePlanId === plan.planId) delete workflow.activePlanId;
    changed = true;
  }
  if (changed && workflow.phase === 'plan_review' && !workflow.activePlanId) {
    workflow.phase = 'direct';
  }

  const awaiting = workflow.plans.filter(({ status }) => status === 'awaiting_review');
  const underReview = awaiting.findLast(({ planId }) => planId === workflow.activePlanId) ?? awaiting.at(-1);
  if (underReview && (workflow.activePlanId !== underReview.planId || workflow.phase !== 'plan_review')) {
    workflow.activePlanId = underReview.planId;
    workflow.phase = 'plan_review';
    changed = true;
  }

  if (workflow.phase === 'execution') {
    workflow.phase = 'direct';
    delete workflow.activePlanId;
    changed = true;
  }

  if (workflow.phase === 'discovery' && workflow.activePlanId) {
    const newest = workflow.plans.findLast(({ planId }) => planId === workflow.activePlanId);
    if (newest?.status === 'superseded') {
      Object.assign(newest, { status: 'awaiting_review', updatedAt: now });
      workflow.phase = 'plan_review';
      changed = true;
    }
  }

  // The first plan turn was interrupted before it wrote a plan.
  if (workflow.phase === 'discovery' && !workflow.activePlanId && !workflow.policy?.currentBlock) {
    workflow.phase = 'direct';
    changed = true;
  }
  return changed;
}

export function buildRevisionMessage(planText: string, feedback?: string): string {
  return [
    'Revise the plan below. Stay in plan mode: investigate with plan-safe tools only and do not implement.',
    '',
    ...planText.split(/\r?\n/).map((line) => `> ${line}`),
    '',
    ...(feedback ? ['Review feedback:', feedback] : ['Improve the plan and return a complete replacement.']),
  ].join('\n');
}

/** The newest messages that the student wrote, oldest first. */
export function recentUserMessageTexts({ messages }: Conversation): string[] {
  return messages
    .filter((message) => message.role === 'user' && !message.isMeta)
    .slice(-RECENT_USER_MESSAGES)
    .map(textOf)
    .filter(Boolean);
}

/**
 * Returns the last answer after the message with this id. An index would not do, since summarizing a long conversation
 * moves its messages.
 */
export function extractLatestAssistantText({ messages }: Conversation, startMessageId: string): string {
  const start = messages.findIndex(({ messageId }) => messageId === startMessageId);
  const answer = messages.slice(start + 1).findLast(({ role }) => role === 'assistant');
  return answer ? textOf(answer).trim() : '';
}

function textOf({ content }: ConversationMessage): string {
  return content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n');
}
