import { PLAN_TEXT_MAX_CHARS } from '@zolt/agent-protocol/request-guards';
import type { PlanReadyPayload, PlanStatusPayload } from '@zolt/agent-runtime/protocol/cards';
import { failureText } from '../failure-text';
import type { Needs } from '../page';
import type { StoredDrafts } from '../page-storage';
import { interactionKey } from './interaction';
import { createPlanCard, type PlanAction, type PlanStatus } from './plan-card';

/** One plan under review: it is saved while the student changes it, until they decide. */
export interface PlanReview {
  readonly element: HTMLElement;
  readonly revision: number;
  /** Shows the plan for review; of a revision that is on the card already, what has been typed stays. */
  update(plan: PlanReadyPayload): void;
  setStatus(change: Omit<PlanStatusPayload, 'conversationId' | 'planId' | 'revision'>): void;
  /** Saves what has been written and holds it; answers whether nothing would be lost. */
  flushAndLock(): Promise<boolean>;
  unlock(): void;
  /** The card is gone; what has just been written is still saved. */
  dispose(): void;
}

const SAVE_DELAY_MS = 350;

/** The student's note is sent with the decision; until then `notes` keeps it. */
export function createPlanReview(
  page: Needs<'column' | 'composer' | 'composerState' | 'conversation' | 'plans'>,
  first: PlanReadyPayload,
  notes: StoredDrafts<string>,
): PlanReview {
  const { zolt, t } = page;
  const card = createPlanCard({
    t,
    onInput: bookSave,
    onNote: (text) => notes.set(noteKey(), text),
    onDecide: (action) => void decide(action),
  });
  let plan = first;
  let savedText = asInBox(first.planText);
  let status: PlanStatus = 'open';
  let message: string | undefined;
  let isRetryable = true;
  let isDeciding = false;
  let isLocked = false;
  let isGone = false;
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
    if (isOver && status !== 'accepted') notes.delete(noteKey()); // until it is carried out, it may come back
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
    savedText = asInBox(next.planText);
    isRetryable = true;
    show(next.block ? 'needs_input' : 'open', next.block?.reason);
  }

  function bookSave(): void {
    showStatus(); // in place of the failure to save what was there before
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
      else if (currentPlan && !isGone) page.plans.renderPlanCard(currentPlan);
      return updated || !isUnderReview;
    } catch (error) {
      card.showSaveFailure(failureText(t, error));
      return false;
    }
  }

  /** The agent may write a plan that no message can carry. The main process has that one already. */
  const isTooLong = () => card.text.length > PLAN_TEXT_MAX_CHARS;
  const tooLongText = () => t('plan.tooLong', { max: PLAN_TEXT_MAX_CHARS.toLocaleString('en') });

  /** What the main process tells meanwhile moves the card on; only a refusal is shown from here. */
  async function decide(action: PlanAction): Promise<void> {
    clearTimeout(saveTimer); // the decision takes the text along
    if (action !== 'cancel' && isTooLong() && card.text !== savedText) {
      card.showSaveFailure(tooLongText());
      return;
    }
    const { conversationId, planId, revision } = plan;
    const followUp = card.note.trim();
    isDeciding = true;
    show('open');
    page.composer.focus(); // a disabled button loses it to nowhere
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
      if (isGone) return;
      // It is back for review, below what its execution has come to.
      if (outcome === 'execution_failed' && currentPlan) page.column.placeInColumn(card.element);
      if (currentPlan) page.plans.renderPlanCard(currentPlan);
      if (outcome === 'busy') show('error', t('plan.busy'));
      if (outcome === 'stale') refuse(t('plan.stale'));
      if (turn?.errorMessage) page.column.appendFailure(turn, turn.turnId);
    } catch (error) {
      isDeciding = false;
      if (!isGone) refuse(failureText(t, error));
    }
    updateControls();
  }

  function refuse(reason: string): void {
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
        savedText = asInBox(planText);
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
      isGone = true;
      void persistDraft();
    },
  };
}

/** A text box knows one kind of line end; the text in it is no other for that. */
function asInBox(text: string): string {
  return text.replace(/\r\n?/g, '\n');
}
