import type { Conversation, ConversationMessage } from '@zolt/agent-protocol/conversation';
import type { PlanRecord, WorkflowPhase, WorkflowState } from '@zolt/agent-protocol/workflow-types';
import { recordDismissal } from './question-ledger';

const RECENT_USER_MESSAGES = 8;
const INTERRUPTED_QUESTION = 'The question was interrupted because its agent turn was no longer running.';

/** What a plan turn is about to write: a first plan, or the next revision of one. */
export interface PlanTurnContext {
  planId: string;
  revision: number;
  previousRevision?: number;
  /** The text of the replaced revision, when a message of the student replaced it. */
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

/** Outside direct mode a conversation is always about one plan. */
export function enterPhase(workflow: WorkflowState, phase: WorkflowPhase, planId: string): void {
  workflow.phase = phase;
  if (phase === 'direct') delete workflow.activePlanId;
  else workflow.activePlanId = planId;
}

/**
 * Settles whatever was in flight when the conversation was last open: no turn of its new host runs yet.
 * Answers whether anything changed.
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
  const addressed = awaiting.findLast(({ planId }) => planId === workflow.activePlanId) ?? awaiting.at(-1);
  if (addressed && (workflow.activePlanId !== addressed.planId || workflow.phase !== 'plan_review')) {
    workflow.activePlanId = addressed.planId;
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

  // A first plan turn was broken off before it brought a plan.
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

/** The newest answer after a message; other messages may have been added or summarised meanwhile. */
export function extractLatestAssistantText({ messages }: Conversation, startMessageId: string): string {
  const start = messages.findIndex(({ messageId }) => messageId === startMessageId);
  const answer = messages.slice(start + 1).findLast(({ role }) => role === 'assistant');
  return answer ? textOf(answer).trim() : '';
}

function textOf({ content }: ConversationMessage): string {
  return content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n');
}
