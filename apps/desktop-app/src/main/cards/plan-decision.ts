import type { PlanDecisionRequest } from '@zolt/agent-protocol/request-guards';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { PlanDecisionAnswer } from '@zolt/agent-runtime/protocol/cards';

/** Passes the student's decision on a plan to the agent. If that starts a turn, waits until the turn has ended. */
export async function decidePlan(host: AgentHost, request: PlanDecisionRequest): Promise<PlanDecisionAnswer> {
  const conversationId = host.getConversationId();
  const { result, ...decision } = await host.decidePlan(request);
  if (!result) return decision;
  const { turnId, stopReason, errorMessage, failure } = result;
  const turn = {
    conversationId,
    turnId,
    stopReason,
    ...(errorMessage !== undefined && { errorMessage, failure }),
  };
  return { ...decision, turn };
}
