import type { WorkflowRequirement, WorkflowState } from '@zolt/agent-protocol/workflow-types';
import {
  createInitialWorkflowState,
  type PolicyGateDecision,
} from '@zolt/runner-core/workflow/workflow-state';
import { beforeEach, expect, it } from 'vitest';
import { applyPolicyGate } from './workflow-policy-gate';

const policy = { policyId: 'school', policyVersion: '1' };
const requirement = (
  requirementId: string,
  status: WorkflowRequirement['status'],
  decisionIds: string[] = [],
): WorkflowRequirement => ({ requirementId, status, checkpoints: ['execution'], decisionIds });

let workflow: WorkflowState;
const decide = (decision: PolicyGateDecision) => applyPolicyGate(workflow, decision, 'execution', 'now');

beforeEach(() => {
  workflow = createInitialWorkflowState();
  const options = [{ label: 'Yes' }];
  const question = { id: 'q', question: 'Sure?', header: '', options, multiSelect: false, allowOther: false };
  decide({
    allow: false,
    reason: ' ',
    policy,
    requirements: [requirement('asked', 'satisfied', ['a', 'b']), requirement('open', 'pending')],
    questions: [{ ...question, requirementId: 'new' }],
  });
});

it('lists the open requirements of a block', () => {
  expect(workflow.policy?.currentBlock).toMatchObject({
    checkpoint: 'execution',
    reason: 'More user input is required before this workflow can continue.',
    requirementIds: ['open', 'new'],
  });
});

it.each<[string, PolicyGateDecision, boolean]>([
  ['the same policy ends the block', { allow: true, policy }, false],
  ['another policy drops the old block', { allow: true, policy: { ...policy, policyVersion: '2' } }, false],
  ['an unnamed policy does not end the block', { allow: true }, true],
])('an approval by %s', (_, decision, isStillBlocked) => {
  expect(decide(decision) !== undefined).toBe(isStillBlocked);
});

it('adds new decisions to a known requirement', () => {
  decide({ allow: true, requirements: [requirement('asked', 'waived', ['b', 'c'])] });
  expect(workflow.policy?.requirements[0]).toEqual(requirement('asked', 'waived', ['a', 'b', 'c']));
});
