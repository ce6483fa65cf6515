import { failureError } from '@zolt/agent-protocol/failures';
import type { HydratedHistoryPayload, HydratedMessage } from '@zolt/agent-runtime/protocol/chat';
import { attempt } from '../attempt';
import type { Needs, PageModule } from '../page';
import { createPart } from '../widgets/dom';
import { createAnswer } from './answer';
import { markdown } from './markdown/lazy-markdown';
import { createUserMessage } from './user-message';
import { createStoredWork } from './work/stored-work';

export interface History {
  /** Renders the whole column again. Without a payload, it shows the empty state. */
  renderHistoryPayload(payload: HydratedHistoryPayload | undefined): void;
}

/** Number of messages that are rendered at once. They fill more than a screen. */
const NEWEST_MESSAGES = 30;
/** Time limit for each batch of older messages, so that the page can render frames in between. */
const BATCH_MS = 8;

export function createHistory(
  page: Needs<
    'activity' | 'approvals' | 'column' | 'conversation' | 'plans' | 'questions' | 'queue' | 'tools'
  >,
): PageModule<History> {
  const { t } = page;
  let scheduledBatch: number | undefined;

  function renderHistoryPayload(payload: HydratedHistoryPayload | undefined): void {
    page.column.clearConversationColumn();
    if (payload) {
      page.conversation.setActiveConversation(payload.conversationId);
      page.conversation.followStream(payload.streamId);
      renderMessages(payload);
      renderCards(payload);
      renderTurnEnd(payload);
      if (payload.waitingMessage) page.queue.restoreWaitingMessage(payload.waitingMessage);
      if (payload.unsentMessage) page.queue.takeBackUnsent(payload.unsentMessage);
      page.conversation.setInflight(payload.turnInFlight === true);
      if (payload.pendingApprovals?.length) page.activity.setTurnStatusLabel(t('tool.awaitingApproval'));
      if (payload.workflow?.pendingQuestion || payload.pendingFillBlanks) {
        page.activity.setTurnStatusLabel(t('tool.awaitingAnswer'));
      }
    }
    page.column.attachEmptyStateIfBlank();
    page.column.scrollToNextStep();
  }

  function renderMessages({ messages: stored, turnInFlight }: HydratedHistoryPayload): void {
    const messages = stored.map(withFinishedCalls);
    const turnStart = turnInFlight ? messages.findLastIndex(({ role }) => role === 'user') : messages.length;
    const older = messages.slice(0, turnStart);
    const newest = older.splice(-NEWEST_MESSAGES);
    for (const message of newest) for (const part of drawMessage(message)) page.column.placeInColumn(part);
    for (const message of messages.slice(turnStart)) {
      for (const part of createBubble(message)) page.column.placeInColumn(part);
      attempt(() => page.tools.restoreToolCalls(message.toolCalls));
    }
    scheduleOlderMessages(older);
  }

  function scheduleOlderMessages(older: HydratedMessage[]): void {
    if (older.length === 0) return;
    scheduledBatch = requestIdleCallback(() => {
      const startedAt = performance.now();
      const parts: HTMLElement[] = [];
      while (older.length > 0 && performance.now() - startedAt < BATCH_MS) {
        const message = older.pop();
        if (message) parts.unshift(...drawMessage(message));
      }
      page.column.placeAbove(parts);
      scheduleOlderMessages(older);
    });
  }

  function drawMessage(message: HydratedMessage): HTMLElement[] {
    const parts = createBubble(message);
    attempt(() => {
      const work = createStoredWork(t, message.toolCalls);
      if (work) parts.push(work);
    });
    return parts;
  }

  /** Returns the message's bubble or notice. Empty if the message has nothing to show. */
  function createBubble({ role, text, attachments, stopReason }: HydratedMessage): HTMLElement[] {
    if (role === 'user') {
      return text || attachments?.length ? [createUserMessage(t, text, attachments)] : [];
    }
    if (stopReason) return [createPart('div', 'turn-notice', t('turn.truncatedCap'))];
    if (!text) return [];
    const { bubble, body } = createAnswer(t);
    markdown.renderMarkdownInto(body, text, t);
    return [bubble];
  }

  /** Renders the cards that wait for the student, and the student's earlier decisions. */
  function renderCards({ pendingApprovals, pendingFillBlanks, workflow }: HydratedHistoryPayload): void {
    const { phase, pendingPlan, block, pendingQuestion } = workflow ?? {};
    page.plans.setWorkflowPlanMode(phase === 'discovery' || phase === 'plan_review');
    drawEach(pendingApprovals, page.approvals.renderApprovalCard);
    drawEach(workflow?.planHistory, page.plans.renderHydratedPlanArtifact);
    drawEach(workflow?.decisionHistory, page.questions.renderDecisionSummary);
    if (pendingPlan) drawEach([pendingPlan], page.plans.renderPlanCard);
    else if (block) page.column.appendErrorMessage(block.reason);
    drawEach(pendingQuestion && [pendingQuestion], page.questions.renderChoiceCard);
    drawEach(pendingFillBlanks && [pendingFillBlanks], page.questions.renderFillBlanksCard);
  }

  /** Shows how the last turn ended, unless its messages already do. */
  function renderTurnEnd({ terminalEvent, turnInFlight, messages }: HydratedHistoryPayload): void {
    if (terminalEvent?.type === 'turn_failed') {
      page.column.appendFailure(terminalEvent, terminalEvent.turnId);
    }
    const last = messages.at(-1);
    if (terminalEvent?.type === 'turn_completed' && !last?.stopReason) {
      page.column.appendTruncationNotice(terminalEvent.stopReason);
    }
    // A finished turn ends with an answer. Without one, the turn has failed, or the student stopped it or left.
    const isCutShort = last && (last.role === 'user' || last.toolCalls.length > 0);
    if (isCutShort && !turnInFlight && !terminalEvent) {
      page.column.appendFailure(failureError('The turn ended with its host.', 'stopped'));
    }
  }

  return {
    verbs: { renderHistoryPayload },
    columnCleared() {
      if (scheduledBatch !== undefined) cancelIdleCallback(scheduledBatch);
    },
  };
}

/** The cloud doesn't store tool results. If the agent has continued after the calls, they must have finished. */
function withFinishedCalls(message: HydratedMessage, index: number, all: HydratedMessage[]): HydratedMessage {
  if (all[index + 1]?.role !== 'assistant') return message;
  return { ...message, toolCalls: message.toolCalls.map((call) => ({ ...call, status: 'ok' })) };
}

function drawEach<Card>(cards: readonly Card[] = [], draw: (card: Card) => void): void {
  for (const card of cards) attempt(() => draw(card));
}
