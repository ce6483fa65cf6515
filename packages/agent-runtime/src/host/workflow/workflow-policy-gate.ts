import { errorMessageOf, isAbortError } from '@zolt/agent-protocol/errors';
import type {
  PolicyBlock,
  PolicyQuestion,
  WorkflowPolicyState,
  WorkflowRequirement,
  WorkflowState,
} from '@zolt/agent-protocol/workflow-types';
import type {
  PolicyGateDecision,
  PolicyIdentity,
  TurnDirective,
} from '@zolt/runner-core/workflow/workflow-state';
import { copyJson } from '../../copy-json';
import type { WorkflowBlockPayload } from '../../protocol/cards';
import { raceAbort } from '../../race-abort';

export type Checkpoint = 'plan_review' | 'execution';

const ANONYMOUS_POLICY: PolicyIdentity = { policyId: 'injected-policy', policyVersion: 'unversioned' };
const DEFAULT_BLOCK_REASON = 'More user input is required before this workflow can continue.';

export function hasPolicyData(answer: { policy?: unknown; requirements?: readonly unknown[] }): boolean {
  return answer.policy !== undefined || (answer.requirements?.length ?? 0) > 0;
}

/** Saves the policy's identity and requirements from a turn directive. */
export function applyTurnDirective(workflow: WorkflowState, directive: TurnDirective): void {
  const policy = ensureWorkflowPolicyState(workflow, directive.policy);
  mergeWorkflowRequirements(policy.requirements, directive.requirements);
}

/** Saves a policy's answer at a checkpoint. Returns the block that applies afterwards, if any. */
export function applyPolicyGate(
  workflow: WorkflowState,
  decision: PolicyGateDecision,
  checkpoint: Checkpoint,
  now: string,
): PolicyBlock | undefined {
  const policy =
    hasPolicyData(decision) || !decision.allow
      ? ensureWorkflowPolicyState(workflow, decision.policy)
      : workflow.policy;
  if (!policy) return undefined;
  mergeWorkflowRequirements(policy.requirements, decision.requirements);
  if (!decision.allow) {
    policy.currentBlock = blockOf(decision, checkpoint, now);
  } else if (decision.policy && samePolicyIdentity(decision.policy, policy)) {
    // An approval that names no policy does not end the block.
    delete policy.currentBlock;
  }
  return copyJson(policy.currentBlock);
}

/** Returns the stored state of a policy. If another policy was stored, its requirements and block are dropped. */
export function ensureWorkflowPolicyState(
  workflow: WorkflowState,
  identity?: PolicyIdentity,
): WorkflowPolicyState {
  const { policyId, policyVersion } = identity ?? workflow.policy ?? ANONYMOUS_POLICY;
  if (!workflow.policy || !samePolicyIdentity(workflow.policy, { policyId, policyVersion })) {
    workflow.policy = { policyId, policyVersion, requirements: [] };
  }
  return workflow.policy;
}

export function mergeWorkflowRequirements(
  stored: WorkflowRequirement[],
  incoming: readonly WorkflowRequirement[] = [],
): void {
  for (const requirement of copyJson(incoming)) {
    const known = stored.find(({ requirementId }) => requirementId === requirement.requirementId);
    if (!known) {
      stored.push(requirement);
      continue;
    }
    const decisionIds = [...new Set([...known.decisionIds, ...requirement.decisionIds])];
    Object.assign(known, requirement, { decisionIds });
  }
}

/** Asks a policy for its answer at a checkpoint. Rejects as soon as the signal is aborted. */
export function askPolicyGate(
  ask: () => PolicyGateDecision | Promise<PolicyGateDecision>,
  signal: AbortSignal,
  fallbackReason: string,
): Promise<PolicyGateDecision> {
  return evaluatePolicyGate(
    () => raceAbort(Promise.resolve().then(ask), signal, 'cancelled'),
    fallbackReason,
  );
}

/** Asks a policy for its answer. An invalid answer or an error counts as a refusal. Only an abort is thrown. */
export async function evaluatePolicyGate(
  ask: () => PolicyGateDecision | Promise<PolicyGateDecision>,
  fallbackReason: string,
): Promise<PolicyGateDecision> {
  try {
    const decision: unknown = await ask();
    const valid = typeof (decision as PolicyGateDecision | null | undefined)?.allow === 'boolean';
    return valid ? (decision as PolicyGateDecision) : { allow: false, reason: fallbackReason };
  } catch (error) {
    if (isAbortError(error)) throw error;
    return { allow: false, reason: withCause(fallbackReason, error) };
  }
}

export function withCause(reason: string, error: unknown): string {
  const cause = errorMessageOf(error);
  return cause.trim() ? `${reason} ${cause}` : reason;
}

export function buildPolicyPromptAddendum(directive: TurnDirective): string {
  const sections = [directive.promptAddendum?.trim() ?? ''];
  if (directive.questions?.length) {
    sections.push(
      [
        'WORKFLOW POLICY QUESTIONS:',
        'Before finalizing a plan, ask_choice must collect the unresolved decisions below.',
        'Copy each requirementId exactly into the corresponding ask_choice question so the durable decision ledger can bind the answer.',
        ...directive.questions.map(renderPolicyQuestion),
      ].join('\n'),
    );
  }
  return sections.filter(Boolean).join('\n\n');
}

export function renderPolicyQuestion(question: PolicyQuestion): string {
  const options = question.options.map(({ label, description }) =>
    description ? `${label} — ${description}` : label,
  );
  return [
    `- requirementId=${question.requirementId}`,
    `header=${question.header}`,
    `question=${question.question}`,
    `options=${options.join(' | ')}`,
    `multiSelect=${question.multiSelect === true}`,
  ].join('; ');
}

export function samePolicyIdentity(a: PolicyIdentity, b: PolicyIdentity): boolean {
  return a.policyId === b.policyId && a.policyVersion === b.policyVersion;
}

export function toWorkflowBlockPayload(block: PolicyBlock): WorkflowBlockPayload {
  return {
    checkpoint: block.checkpoint === 'execution' ? 'execution' : 'plan_ready',
    reason: block.reason,
    requirementIds: [...block.requirementIds],
  };
}

function blockOf(decision: PolicyGateDecision, checkpoint: Checkpoint, now: string): PolicyBlock {
  const pending = (decision.requirements ?? []).filter(({ status }) => status === 'pending');
  const questions = copyJson(decision.questions ?? []);
  return {
    checkpoint,
    reason: decision.reason?.trim() || DEFAULT_BLOCK_REASON,
    requirementIds: [...new Set([...pending, ...questions].map(({ requirementId }) => requirementId))],
    questions,
    blockedAt: now,
  };
}
