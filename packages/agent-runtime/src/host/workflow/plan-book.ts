/*
 * Sits between the plan logic and the live conversation: changes to plans and policy state go
 * through `live.commitWorkflow`, and status reports go to the `onPlanStatusChanged` callback.
 * Reporting saves nothing by itself, so callers commit a change first and then notify, and a
 * listener hears of a state that the workflow already holds. Lookups and payloads read the same
 * shared workflow object on each call, so they reflect earlier commits.
 */
import type { PlanRecord, PolicyBlock, WorkflowPhase } from '@zolt/agent-protocol/workflow-types';
import type { PolicyGateDecision } from '@zolt/runner-core/workflow/workflow-state';
import type { PlanReadyPayload, PlanStatusPayload } from '../../protocol/cards';
import type { LiveConversation } from '../live-conversation';
import { enterPhase, findPendingPlan } from './plan-ledger';
import { applyPolicyGate, type Checkpoint, toWorkflowBlockPayload } from './workflow-policy-gate';

export interface PlanBookOptions {
  live: LiveConversation;
  /** Plans of other scopes are ignored. */
  workflowScopeId?: string;
  onPlanStatusChanged?: (status: PlanStatusPayload) => void;
}

/** Reads and changes the plans of a live conversation, and saves every change. */
export interface PlanBook {
  /** The plan under review. */
  pending(): PlanRecord | undefined;
  toPlanReadyPayload(plan: PlanRecord): PlanReadyPayload;
  /** Changes a plan and the phase of the conversation's workflow. */
  commit(plan: PlanRecord, change: Partial<PlanRecord>, phase: WorkflowPhase): void;
  notify(
    plan: Pick<PlanRecord, 'planId' | 'revision'>,
    status: PlanStatusPayload['status'],
    details: Pick<PlanStatusPayload, 'planText' | 'errorMessage' | 'failure' | 'retryable' | 'block'>,
  ): void;
  /** Saves the policy's answer. Returns the block that applies afterwards, if any. */
  applyPolicyGate(answer: PolicyGateDecision, checkpoint: Checkpoint): PolicyBlock | undefined;
}

export function createPlanBook({ live, workflowScopeId, onPlanStatusChanged }: PlanBookOptions): PlanBook {
  const { record, workflow } = live;
  return {
    pending: () => findPendingPlan(workflow, workflowScopeId),
    // The payload says "open" whatever the status of the record is, so this is meant for a plan
    // that can be decided. The block comes from the workflow's policy, not from the plan.
    toPlanReadyPayload({ planId, revision, text }) {
      const block = workflow.policy?.currentBlock;
      return {
        conversationId: record.id,
        planId,
        revision,
        planText: text,
        status: 'open',
        ...(block && { block: toWorkflowBlockPayload(block) }),
      };
    },
    commit(plan, change, phase) {
      live.commitWorkflow(() => {
        // `updatedAt` comes last, so it wins over a value in `change`. An empty change still
        // renews it.
        Object.assign(plan, change, { updatedAt: new Date().toISOString() });
        enterPhase(workflow, phase, plan.planId);
      });
    },
    notify({ planId, revision }, status, details) {
      onPlanStatusChanged?.({ conversationId: record.id, planId, revision, status, ...details });
    },
    applyPolicyGate(answer, checkpoint) {
      // Set inside the callback and read after `commitWorkflow` returns, so the callback must have
      // run by then.
      let block: PolicyBlock | undefined;
      live.commitWorkflow(() => {
        block = applyPolicyGate(workflow, answer, checkpoint, new Date().toISOString());
      });
      return block;
    },
  };
}
