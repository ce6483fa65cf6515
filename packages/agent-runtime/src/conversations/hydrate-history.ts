import type { ContentBlock, Conversation, ToolResultMessage } from '@zolt/agent-protocol/conversation';
import type { DecisionRecord, PlanRecord, WorkflowState } from '@zolt/agent-protocol/workflow-types';
import type { LifecycleEvent } from '@zolt/runner-core/engine-types';
import { allMessagesOf } from '@zolt/runner-core/messages/earlier-messages';
import { isRepairStop } from '@zolt/runner-core/repair-policy';
import { COMPATIBILITY_POLICY_ID } from '@zolt/runner-core/workflow/workflow-state';
import { copyJson } from '../copy-json';
import { findPendingPlan } from '../host/workflow/plan-ledger';
import { toWorkflowBlockPayload } from '../host/workflow/workflow-policy-gate';
import type { ApprovalRequestPayload, FillBlanksRequest, WorkflowBlockPayload } from '../protocol/cards';
import type {
  DecisionHistoryEntry,
  HydratedAttachment,
  HydratedHistoryPayload,
  HydratedMessage,
  HydratedToolCall,
  HydratedWorkflowView,
  PlanHistoryEntry,
} from '../protocol/chat';
import { isStopMessage } from '../tools/results';

/** Cards that wait for the student, from all conversations. */
export interface LivePendingCards {
  approvals?: readonly ApprovalRequestPayload[];
  fillBlanks?: readonly FillBlanksRequest[];
}

/** Returns what the page shows of a conversation, as a deep copy. */
export function buildHydratedHistoryPayload(
  conversation: Conversation,
  turnInFlight = false,
  streamSequence?: number,
  streamId?: string,
  terminalEvent?: LifecycleEvent,
  { approvals = [], fillBlanks = [] }: LivePendingCards = {},
): HydratedHistoryPayload {
  const { id, title, workflow } = conversation;
  const isOurs = (card: { conversationId: string }) => card.conversationId === id;
  const pendingApprovals = approvals.filter(isOurs);
  const pendingFillBlanks = fillBlanks.find(isOurs);
  return copyJson({
    conversationId: id,
    title: title ?? 'Conversation',
    messages: visibleMessages(conversation),
    ...(streamId !== undefined && { streamId }),
    ...(streamSequence !== undefined && { streamSequence }),
    ...(terminalEvent && { terminalEvent }),
    ...(turnInFlight && { turnInFlight }),
    ...(pendingApprovals.length > 0 && { pendingApprovals }),
    ...(pendingFillBlanks && { pendingFillBlanks }),
    ...(workflow && { workflow: workflowView(id, workflow) }),
  });
}

function visibleMessages(conversation: Conversation): HydratedMessage[] {
  const messages = allMessagesOf(conversation);
  const results = new Map(
    messages.flatMap((message) => (message.role === 'tool_result' ? [[message.toolUseId, message]] : [])),
  );
  return messages.flatMap((message) => {
    // A stored conversation may hold roles that this app does not know.
    if (message.role !== 'user' && message.role !== 'assistant') return [];
    if ('isMeta' in message && message.isMeta) return [];
    const { role, content } = message;
    const text = content.reduce(appendText, '');
    const toolCalls = content.flatMap((block) => {
      if (block.type !== 'tool_use') return [];
      const { name, toolUseId } = block;
      return [{ name, toolUseId, ...outcomeOf(results.get(toolUseId)) }];
    });
    const attachments = content.flatMap(hydratedAttachmentOf);
    if (!text && toolCalls.length === 0 && attachments.length === 0) return [];
    return [
      {
        role,
        text,
        toolCalls,
        ...(attachments.length > 0 && { attachments }),
        ...(role === 'assistant' && isRepairStop(text) && { stopReason: 'repair_cap' }),
      },
    ];
  });
}

function outcomeOf(result: ToolResultMessage | undefined): Pick<HydratedToolCall, 'status' | 'failure'> {
  // A meta result is a placeholder, also for finished calls whose results the cloud did not keep. The next message
  // tells the page whether the call has ended.
  if (!result || result.isMeta) return { status: 'running' };
  const error = result.content.find(({ type }) => type === 'error');
  if (error?.type !== 'error') return { status: 'ok' };
  return { status: 'ok', failure: isStopMessage(error.message) ? '' : error.message };
}

function appendText(text: string, block: ContentBlock): string {
  if (block.type !== 'text') return text;
  return text ? `${text}\n${block.text}` : block.text;
}

/** Returns the attachment that the page shows for an image or file block. Empty for any other block. */
export function hydratedAttachmentOf(block: ContentBlock): HydratedAttachment[] {
  if (block.type === 'image' && block.data) {
    const { mediaType, data } = block;
    return [{ kind: 'image', previewUrl: `data:${mediaType};base64,${data}`, mediaType }];
  }
  if (block.type === 'attachment' && block.ref.kind === 'file') {
    const { path } = block.ref;
    return [{ kind: 'file', fileName: path.split('/').findLast(Boolean) ?? path, relativePath: path }];
  }
  return [];
}

function workflowView(conversationId: string, workflow: WorkflowState): HydratedWorkflowView {
  const { phase, plans, pendingQuestion, decisions } = workflow;
  const plan = findPendingPlan(workflow);
  const block = blockOf(workflow);
  const planHistory = plans.flatMap((past) => planHistoryEntry(conversationId, past));
  return {
    phase,
    ...(plan && {
      pendingPlan: {
        conversationId,
        planId: plan.planId,
        revision: plan.revision,
        planText: plan.text,
        status: 'open',
        ...(block && { block }),
      },
    }),
    ...(block && { block }),
    ...(pendingQuestion && {
      pendingQuestion: {
        conversationId,
        requestId: pendingQuestion.requestId,
        questions: pendingQuestion.questions,
      },
    }),
    ...(planHistory.length > 0 && { planHistory }),
    ...(decisions.length > 0 && { decisionHistory: decisions.map(decisionHistoryEntry) }),
  };
}

function blockOf({ policy }: WorkflowState): WorkflowBlockPayload | undefined {
  if (!policy?.currentBlock) return undefined;
  const block = toWorkflowBlockPayload(policy.currentBlock);
  return policy.policyId === COMPATIBILITY_POLICY_ID ? { ...block, checkpoint: 'compatibility' } : block;
}

function planHistoryEntry(conversationId: string, plan: PlanRecord): PlanHistoryEntry[] {
  const { planId, revision, text, status } = plan;
  if (status !== 'approved' && status !== 'cancelled') return [];
  const outcome = status === 'approved' ? 'accepted' : 'cancelled';
  return [{ conversationId, planId, revision, planText: text, status: outcome }];
}

function decisionHistoryEntry(decision: DecisionRecord): DecisionHistoryEntry {
  const { decisionId, requestId, requirementId, kind, selected, question, header, response } = decision;
  return {
    decisionId,
    requestId,
    ...(requirementId && { requirementId }),
    kind,
    selected,
    ...(question && { question }),
    ...(header && { header }),
    ...(response && { response }),
  };
}
