/*
 * Keeps the workflow's record of questions to the student: one pending question at a time, which
 * an answer or a dismissal turns into decisions and then removes. The functions change the
 * workflow object in place and don't save it, so that is up to the caller. The time is passed in,
 * so all records of one call share it.
 */
import { randomUUID } from 'node:crypto';
import type { AskChoiceDecisionRequest } from '@zolt/agent-protocol/request-guards';
import type { DecisionRecord, WorkflowState } from '@zolt/agent-protocol/workflow-types';
import { copyJson } from '../../copy-json';
import type { AskChoiceRequest } from '../../protocol/cards';

type Question = Pick<AskChoiceRequest, 'requestId' | 'questions'>;

export function recordQuestion(
  workflow: WorkflowState,
  { requestId, questions }: Question,
  now: string,
): void {
  // Replaces any question that is still pending. The phase is noted as it was when the question
  // was asked.
  workflow.pendingQuestion = {
    requestId,
    toolUseId: requestId,
    originPhase: workflow.phase,
    askedAt: now,
    questions: copyJson(questions),
  };
}

/** Records the answer to the pending question as decisions, and links them to the policy's requirements. */
export function recordAnswer(workflow: WorkflowState, decision: AskChoiceDecisionRequest, now: string): void {
  const { requestId } = decision;
  // A dismissal with a comment counts as a free-text answer; a blank comment counts as none.
  if (decision.dismissed) {
    const response = decision.response?.trim();
    workflow.decisions.push(
      response
        ? { ...newDecision(requestId, 'free_text', now), response }
        : newDecision(requestId, 'dismissed', now),
    );
  } else {
    for (const answer of decision.answers) {
      // Without a policy or a matching requirement, the decision is still recorded, just without a
      // category or link.
      const requirement = workflow.policy?.requirements.find(
        ({ requirementId }) => requirementId === answer.requirementId,
      );
      const record: DecisionRecord = {
        ...newDecision(requestId, 'selected', now),
        questionId: answer.questionId,
        ...(answer.requirementId && { requirementId: answer.requirementId }),
        selected: [...answer.selected],
        question: answer.question,
        header: answer.header,
        ...(requirement?.category && { category: requirement.category }),
      };
      workflow.decisions.push(record);
      // Two answers for the same requirement add two ids, one for each decision.
      requirement?.decisionIds.push(record.decisionId);
    }
  }
  delete workflow.pendingQuestion;
}

/** Closes the pending question without an answer. Returns whether there was one. */
export function recordDismissal(workflow: WorkflowState, reason: string, now: string): boolean {
  // With nothing pending, no decision is added, so `recoverInterruptedWorkflow` doesn't report a
  // change because of it.
  if (!workflow.pendingQuestion) return false;
  const { requestId } = workflow.pendingQuestion;
  workflow.decisions.push({ ...newDecision(requestId, 'dismissed', now), response: reason });
  delete workflow.pendingQuestion;
  return true;
}

/**
 * Starts with an empty selection; callers spread the record first and then add or override fields.
 */
function newDecision(requestId: string, kind: DecisionRecord['kind'], now: string): DecisionRecord {
  return { decisionId: `decision_${randomUUID()}`, requestId, kind, selected: [], decidedAt: now };
}
