import { failureError } from '@zolt/agent-protocol/failures';
import type { PlanReadyPayload, PlanStatusPayload } from '@zolt/agent-runtime/protocol/cards';
import type { PlanHistoryEntry } from '@zolt/agent-runtime/protocol/chat';
import type { Needs, PageModule } from '../page';
import { openStoredDrafts } from '../page-storage';
import { askInConversation, interactionKey, isElsewhere } from './interaction';
import { createPlanReview, type PlanReview } from './plan-review';

/** The agent's plans, which the student changes, sends back, approves or drops. */
export interface Plans {
  /** Whether the open conversation plans before it acts, until the student has decided on its plan. */
  readonly workflowPlanMode: boolean;
  setWorkflowPlanMode(on: boolean): void;
  renderPlanCard(plan: PlanReadyPayload): void;
  /** Shows a plan that has been decided on before. */
  renderHydratedPlanArtifact(plan: PlanHistoryEntry): void;
}

export function createPlans(
  page: Needs<
    | 'announcer'
    | 'column'
    | 'composer'
    | 'composerState'
    | 'conversation'
    | 'pane'
    | 'plans'
    | 'turn'
    | 'view'
  >,
): PageModule<Plans> {
  const { zolt, t } = page;
  /** One card shows all revisions of a plan in turn. */
  const reviewsByKey = new Map<string, PlanReview>();
  const notes = openStoredDrafts('zolt-plan-notes', (value) => typeof value === 'string');
  let workflowPlanMode = false;

  function setWorkflowPlanMode(on: boolean): void {
    if (on === workflowPlanMode) return;
    workflowPlanMode = on;
    page.tell('planModeChanged');
  }

  function renderPlanCard(plan: PlanReadyPayload): void {
    if (isElsewhere(page, plan)) return;
    const review = reviewsByKey.get(keyOf(plan));
    const isNew = review?.revision !== plan.revision;
    if (review) review.update(plan);
    // A new revision stands below the answer that brought it.
    if (isNew) askInConversation(page, (review ?? openReview(plan)).element);
    setWorkflowPlanMode(true);
    page.column.scrollToBottom();
  }

  function openReview(plan: PlanReadyPayload): PlanReview {
    const review = createPlanReview(page, plan, notes);
    reviewsByKey.set(keyOf(plan), review);
    return review;
  }

  function renderHydratedPlanArtifact({ status, ...plan }: PlanHistoryEntry): void {
    const review = openReview({ ...plan, status: 'open' });
    review.setStatus({ status });
    page.column.placeInColumn(review.element);
  }

  function updatePlanCardStatus(change: PlanStatusPayload): void {
    const review = reviewsByKey.get(keyOf(change));
    if (isElsewhere(page, change) || (review && review.revision !== change.revision)) return;
    review?.setStatus(change);
    const { status, retryable = true } = change;
    const isOver = status === 'accepted' || status === 'cancelled' || (status === 'error' && !retryable);
    setWorkflowPlanMode(!isOver);
    if (status === 'accepted' || status === 'revising') {
      page.turn.expectTurn(); // of a new host, if the agent has got other skills or tools meanwhile
      page.conversation.setInflight(true);
    }
    if (status === 'needs_input' || status === 'error') page.conversation.setInflight(false);
  }

  return {
    verbs: {
      get workflowPlanMode() {
        return workflowPlanMode;
      },
      setWorkflowPlanMode,
      renderPlanCard,
      renderHydratedPlanArtifact,
    },
    start() {
      const { dispatchUiEvent } = page.view;
      zolt.onPlanReady((plan) => dispatchUiEvent(() => renderPlanCard(plan)));
      zolt.onPlanStatusChanged((change) => dispatchUiEvent(() => updatePlanCardStatus(change)));
    },
    async saveDrafts() {
      const saved = await Promise.all([...reviewsByKey.values()].map((review) => review.flushAndLock()));
      if (saved.includes(false)) throw failureError(t('plan.saveFailed'), 'planNotSaved');
    },
    stayed() {
      for (const review of reviewsByKey.values()) review.unlock();
    },
    columnCleared() {
      for (const review of reviewsByKey.values()) review.dispose();
      reviewsByKey.clear();
      setWorkflowPlanMode(false);
    },
  };
}

const keyOf = ({ conversationId, planId }: { conversationId: string; planId: string }) =>
  interactionKey(conversationId, planId);
