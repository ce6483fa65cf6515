import type { PlanRecord, PolicyBlock, WorkflowPhase } from '@zolt/agent-protocol/workflow-types';
import type { PolicyGateDecision } from '@zolt/runner-core/workflow/workflow-state';
import type { PlanReadyPayload, PlanStatusPayload } from '../../protocol/cards';
import type { LiveConversation } from '../live-conversation';
import { enterPhase, findPendingPlan } from './plan-ledger';
import { applyPolicyGate, type Checkpoint, toWorkflowBlockPayload } from './workflow-policy-gate';

export interface PlanBookOptions {
  live: LiveConversation;
  /** Plans of another scope are not offered here. */
  workflowScopeId?: string;
  onPlanStatusChanged?: (status: PlanStatusPayload) => void;
}

/** The plans in the record of a live conversation. Every change is one saved step. */
export interface PlanBook {
  /** The plan under review. */
  pending(): PlanRecord | undefined;
  toPlanReadyPayload(plan: PlanRecord): PlanReadyPayload;
  /** Changes a plan and where the conversation stands with it. */
  commit(plan: PlanRecord, change: Partial<PlanRecord>, phase: WorkflowPhase): void;
  notify(
    plan: Pick<PlanRecord, 'planId' | 'revision'>,
    status: PlanStatusPayload['status'],
    details: Pick<PlanStatusPayload, 'planText' | 'errorMessage' | 'failure' | 'retryable' | 'block'>,
  ): void;
  /** Keeps the policy's answer; gives the block that is in force afterwards. */
  applyPolicyGate(answer: PolicyGateDecision, checkpoint: Checkpoint): PolicyBlock | undefined;
}

export function createPlanBook({ live, workflowScopeId, onPlanStatusChanged }: PlanBookOptions): PlanBook {
  const { record, workflow } = live;
  return {
    pending: () => findPendingPlan(workflow, workflowScopeId),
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
        Object.assign(plan, change, { updatedAt: new Date().toISOString() });
        enterPhase(workflow, phase, plan.planId);
      });
    },
    notify({ planId, revision }, status, details) {
      onPlanStatusChanged?.({ conversationId: record.id, planId, revision, status, ...details });
    },
    applyPolicyGate(answer, checkpoint) {
      let block: PolicyBlock | undefined;
      live.commitWorkflow(() => {
        block = applyPolicyGate(workflow, answer, checkpoint, new Date().toISOString());
      });
      return block;
    },
  };
}
