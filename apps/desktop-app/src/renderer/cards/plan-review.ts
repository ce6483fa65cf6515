import { PLAN_TEXT_MAX_CHARS } from '@zolt/agent-protocol/request-guards';
import type { PlanReadyPayload, PlanStatusPayload } from '@zolt/agent-runtime/protocol/cards';
import { failureText } from '../failure-text';
import type { Needs } from '../page';
import type { StoredDrafts } from '../page-storage';
import { interactionKey } from './interaction';
import { createPlanCard, type PlanAction, type PlanStatus } from './plan-card';

/** A plan under review. The student's changes are saved while they type, until they decide on the plan. */
export interface PlanReview {
  readonly element: HTMLElement;
  readonly revision: number;
  /** Shows the plan for review. If the card already shows this revision, the student's text stays. */
  update(plan: PlanReadyPayload): void;
  setStatus(change: Omit<PlanStatusPayload, 'conversationId' | 'planId' | 'revision'>): void;
  /**
   * Saves the student's changes and disables the card. Resolves to false if that fails. A refused save counts as a
   * failure only while the plan's status is `open`.
   */
  flushAndLock(): Promise<boolean>;
  unlock(): void;
  /** Call this when the card is removed. The last changes are still saved. */
  dispose(): void;
}

const SAVE_DELAY_MS = 350;

/** `notes` stores the student's note until it is sent with the decision. */
export function createPlanReview(
  page: Needs<'column' | 'composer' | 'composerState' | 'conversation' | 'plans'>,
  first: PlanReadyPayload,
  notes: StoredDrafts<string>,
): PlanReview {
  const { zolt, t } = page;
  const card = createPlanCard({
    t,
    onInput: scheduleSave,
    onNote: (text) => notes.set(noteKey(), text),
    onDecide: (action) => void decide(action),
  });
  let plan = first;
  let savedText = normalizeLineEnds(first.planText);
  let status: PlanStatus = 'open';
  let message: string | undefined;
  let isRetryable = true;
  let isDeciding = false;
  let isLocked = false;
  let isDisposed = false;
  let saveTimer: ReturnType<typeof setTimeout> | undefined;

  card.showRevision(first, notes.get(noteKey()));
  show(first.block ? 'needs_input' : 'open', first.block?.reason);

  function noteKey(): string {
    return interactionKey(plan.conversationId, `${plan.planId}:${plan.revision}`);
  }

  function show(next: PlanStatus, nextMessage?: string): void {
    status = next;
    message = nextMessage;
    showStatus();
    updateControls();
  }

  function showStatus(): void {
    const isDecided = status === 'accepted' || status === 'cancelled';
    const isOver = isDecided || (status === 'error' && !isRetryable);
    if (isOver && status !== 'accepted') notes.delete(noteKey()); // an accepted plan may come back after a failure
    card.showStatus(status, message, isOver);
  }

  function updateControls(): void {
    card.setEnabled(isUndecided() && !isDeciding && !isLocked);
  }

  function isUndecided(): boolean {
    return status === 'open' || status === 'needs_input' || (status === 'error' && isRetryable);
  }

  function update(next: PlanReadyPayload): void {
    if (next.revision !== plan.revision) {
      notes.delete(noteKey());
      card.showRevision(next);
    }
    plan = next;
    savedText = normalizeLineEnds(next.planText);
    isRetryable = true;
    show(next.block ? 'needs_input' : 'open', next.block?.reason);
  }

  function scheduleSave(): void {
    showStatus(); // replaces an earlier message about a failed save
    clearTimeout(saveTimer);
    saveTimer = setTimeout(() => void persistDraft(), SAVE_DELAY_MS);
  }

  async function persistDraft(): Promise<boolean> {
    clearTimeout(saveTimer);
    const planText = card.text;
    if (!isUndecided() || isDeciding || planText === savedText) return true;
    const { conversationId, planId, revision } = plan;
    const isUnderReview = status === 'open';
    if (isTooLong()) {
      card.showSaveFailure(tooLongText());
      return false;
    }
    try {
      const draft = { conversationId, planId, revision, planText };
      const { updated, currentPlan } = await zolt.updatePlanDraft(draft);
      if (updated) savedText = planText;
      else if (currentPlan && !isDisposed) page.plans.renderPlanCard(currentPlan);
      return updated || !isUnderReview;
    } catch (error) {
      card.showSaveFailure(failureText(t, error));
      return false;
    }
  }

  /**
   * The agent's own plan may exceed the limit for messages. It needn't be sent, because the main process already has
   * it.
   */
  const isTooLong = () => card.text.length > PLAN_TEXT_MAX_CHARS;
  const tooLongText = () => t('plan.tooLong', { max: PLAN_TEXT_MAX_CHARS.toLocaleString('en') });

  /** Sends the decision. Events from the main process then update the card, so only a refusal is shown here. */
  async function decide(action: PlanAction): Promise<void> {
    clearTimeout(saveTimer); // the decision includes the current text
    if (action !== 'cancel' && isTooLong() && card.text !== savedText) {
      card.showSaveFailure(tooLongText());
      return;
    }
    const { conversationId, planId, revision } = plan;
    const followUp = card.note.trim();
    isDeciding = true;
    show('open');
    page.composer.focus(); // disabling the focused button would lose the focus
    if (action !== 'cancel') page.conversation.setInflight(true);
    try {
      const { outcome, currentPlan, turn } = await zolt.sendPlanDecision({
        conversationId,
        planId,
        revision,
        action,
        ...(!isTooLong() && { editedPlanText: card.text }),
        ...(followUp && { followUp }),
        reasoningEffort: page.composerState.currentEffort,
      });
      isDeciding = false;
      if (outcome === 'executed') notes.delete(noteKey());
      if (isDisposed) return;
      // The plan is back for review. Its card moves below the messages of the failed execution.
      if (outcome === 'execution_failed' && currentPlan) page.column.placeInColumn(card.element);
      if (currentPlan) page.plans.renderPlanCard(currentPlan);
      if (outcome === 'busy') show('error', t('plan.busy'));
      if (outcome === 'stale') showRefusal(t('plan.stale'));
      if (turn?.errorMessage) page.column.appendFailure(turn, turn.turnId);
    } catch (error) {
      isDeciding = false;
      if (!isDisposed) showRefusal(failureText(t, error));
    }
    updateControls();
  }

  function showRefusal(reason: string): void {
    show('error', reason);
    page.conversation.setInflight(false);
  }

  return {
    element: card.element,
    get revision() {
      return plan.revision;
    },
    update,
    setStatus(change) {
      const { status: next, planText, errorMessage, block, retryable = true } = change;
      isRetryable = retryable;
      if (planText !== undefined) {
        savedText = normalizeLineEnds(planText);
        card.setText(planText);
      }
      show(next, block?.reason ?? (errorMessage && failureText(t, change)));
    },
    flushAndLock() {
      isLocked = true;
      updateControls();
      return persistDraft();
    },
    unlock() {
      isLocked = false;
      updateControls();
    },
    dispose() {
      isDisposed = true;
      void persistDraft();
    },
  };
}

/** Textareas turn every line end into `\n`. Without the same here, an untouched plan would look edited. */
function normalizeLineEnds(text: string): string {
  return text.replace(/\r\n?/g, '\n');
}
