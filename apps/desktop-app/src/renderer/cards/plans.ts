/*
 * Keeps a review card for each plan of the open conversation and passes it the events of the main
 * process. A ready plan opens or updates its card and turns plan mode on; a status change updates
 * the card, plan mode and the in-flight state of the conversation. Before the page is left,
 * `saveDrafts` locks and saves every card, and `stayed` unlocks them again. Clearing the column
 * disposes of them all.
 */
import { failureError } from '@zolt/agent-protocol/failures';
import type { PlanReadyPayload, PlanStatusPayload } from '@zolt/agent-runtime/protocol/cards';
import type { PlanHistoryEntry } from '@zolt/agent-runtime/protocol/chat';
import type { Needs, PageModule } from '../page';
import { openStoredDrafts } from '../page-storage';
import { interactionKey, isOtherConversation, presentCard } from './interaction';
import { createPlanReview, type PlanReview } from './plan-review';

/** The agent's plans, which the student can edit, return for revision, approve or cancel. */
export interface Plans {
  /** Whether the agent is planning in the open conversation, or waits for the student's decision on its plan. */
  readonly workflowPlanMode: boolean;
  setWorkflowPlanMode(on: boolean): void;
  renderPlanCard(plan: PlanReadyPayload): void;
  /** Shows a past plan from the conversation's history. */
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
  /** All revisions of a plan share one card. */
  const reviewsByKey = new Map<string, PlanReview>();
  const notes = openStoredDrafts('zolt-plan-notes', (value) => typeof value === 'string');
  let workflowPlanMode = false;

  function setWorkflowPlanMode(on: boolean): void {
    if (on === workflowPlanMode) return;
    // Set before the others are told, so that they read the new value.
    workflowPlanMode = on;
    page.tell('planModeChanged');
  }

  function renderPlanCard(plan: PlanReadyPayload): void {
    if (isOtherConversation(page, plan)) return;
    const review = reviewsByKey.get(keyOf(plan));
    // Compared before `update`, which changes the card's revision. Without a card the left side is
    // undefined, so a first plan counts as new too.
    const isNew = review?.revision !== plan.revision;
    if (review) review.update(plan);
    // The card moves below the answer that came with the new revision.
    if (isNew) presentCard(page, (review ?? openReview(plan)).element);
    setWorkflowPlanMode(true);
    page.column.scrollToBottom();
  }

  function openReview(plan: PlanReadyPayload): PlanReview {
    const review = createPlanReview(page, plan, notes);
    reviewsByKey.set(keyOf(plan), review);
    return review;
  }

  function renderHydratedPlanArtifact({ status, ...plan }: PlanHistoryEntry): void {
    // A card always starts under review; `setStatus` then gives it the past status. Plan mode
    // stays as it is.
    const review = openReview({ ...plan, status: 'open' });
    review.setStatus({ status });
    page.column.placeInColumn(review.element);
  }

  function updatePlanCardStatus(change: PlanStatusPayload): void {
    const review = reviewsByKey.get(keyOf(change));
    // Without a card the change still goes on, because plan mode and the in-flight state depend on
    // it too.
    if (isOtherConversation(page, change) || (review && review.revision !== change.revision)) return;
    review?.setStatus(change);
    const { status, retryable = true } = change;
    const isOver = status === 'accepted' || status === 'cancelled' || (status === 'error' && !retryable);
    setWorkflowPlanMode(!isOver);
    if (status === 'accepted' || status === 'revising') {
      page.turn.expectTurn(); // the turn comes from a new agent host if the agent's skills or tools have changed
      page.conversation.setInflight(true);
    }
    if (status === 'needs_input' || status === 'error') page.conversation.setInflight(false);
  }

  return {
    verbs: {
      // A getter, because a plain property would keep the initial `false`.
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
      // All cards are locked before the first save ends. A failed save resolves to false, so the
      // others still finish before the error is thrown.
      const saved = await Promise.all([...reviewsByKey.values()].map((review) => review.flushAndLock()));
      if (saved.includes(false)) throw failureError(t('plan.saveFailed'), 'planNotSaved');
    },
    stayed() {
      for (const review of reviewsByKey.values()) review.unlock();
    },
    columnCleared() {
      // `dispose` starts a last save that outlives the map entry.
      for (const review of reviewsByKey.values()) review.dispose();
      reviewsByKey.clear();
      setWorkflowPlanMode(false);
    },
  };
}

/**
 * Leaves out the revision, unlike the key of a note.
 */
const keyOf = ({ conversationId, planId }: { conversationId: string; planId: string }) =>
  interactionKey(conversationId, planId);
