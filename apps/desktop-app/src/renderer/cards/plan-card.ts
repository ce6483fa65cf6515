/*
 * Builds the review card of a plan, in which an editor and a Markdown preview take turns showing
 * the same text. The editor's value is the single source of that text, and the preview is rendered
 * from it whenever editing ends. The owner drives the card through the returned methods and learns
 * of typing and decisions through the callbacks. A new card has no plan text, status or toggle
 * label until `showRevision` and `showStatus` fill them in.
 */
import { PLAN_FOLLOW_UP_MAX_CHARS, PLAN_TEXT_MAX_CHARS } from '@zolt/agent-protocol/request-guards';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { PlanReadyPayload, PlanStatusPayload } from '@zolt/agent-runtime/protocol/cards';
import { markdown } from '../conversation/markdown/lazy-markdown';
import type { Translate } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { ignoreStrayClicks } from '../widgets/stray-clicks';

export type PlanStatus = PlanReadyPayload['status'] | PlanStatusPayload['status'];
export type PlanAction = 'cancel' | 'revise' | 'execute';

/** The card of a plan, with the text that the student can edit and their note to the agent. */
export interface PlanCard {
  readonly element: HTMLElement;
  readonly text: string;
  readonly note: string;
  /** Replaces the text, including the student's changes. */
  setText(text: string): void;
  /** Shows a revision of the plan, with the student's note on it. */
  showRevision(plan: PlanReadyPayload, note?: string): void;
  /** Shows the status, with `message` instead of the usual text if given. If `isOver`, the card becomes read-only. */
  showStatus(status: PlanStatus, message: string | undefined, isOver: boolean): void;
  /** Shows that the student's changes could not be saved. The next `showStatus` removes the message. */
  showSaveFailure(message: string): void;
  setEnabled(on: boolean): void;
}

export interface PlanCardOptions {
  t: Translate;
  /**
   * Runs when the student types, not when code sets the text, because assigning a value fires no
   * input event. The new text is read from the card's `text`.
   */
  onInput(): void;
  onNote(text: string): void;
  onDecide(action: PlanAction): void;
}

/**
 * Must have an entry for every status from both payload types, so a new status fails type checking
 * until it has a text.
 */
const STATUS_TEXTS: Readonly<Record<PlanStatus, CatalogueKey>> = {
  open: 'plan.statusOpen',
  needs_input: 'plan.statusNeedsInput',
  revising: 'plan.statusRevising',
  accepted: 'plan.statusAccepted',
  cancelled: 'plan.statusCancelled',
  error: 'plan.statusError',
};

export function createPlanCard({ t, onInput, onNote, onDecide }: PlanCardOptions): PlanCard {
  const revision = createPart('span', 'plan-revision');
  const badge = createPart('span', 'plan-status');
  const head = createPart('div', 'plan-head');
  head.role = 'status';
  head.append(createPart('h3', 'card-title', t('plan.reviewTitle')), revision, badge);

  const block = createPart('p', 'plan-block');
  const preview = createPart('div', 'plan-preview assistant scrolls');
  preview.tabIndex = 0; // makes the preview scrollable with the keyboard
  const editor = createPart('textarea', 'card-field plan-editor');
  editor.maxLength = PLAN_TEXT_MAX_CHARS;
  editor.ariaLabel = t('plan.editorLabel');
  editor.addEventListener('input', () => {
    onInput();
    updateApprove();
  });

  // The mode is read from the editor's visibility, so there is no separate flag that could
  // disagree with it.
  const toggle = createButton('text-button', '', () => setEditing(editor.hidden === true));
  const note = createPart('textarea', 'card-field plan-note');
  note.rows = 2;
  note.maxLength = PLAN_FOLLOW_UP_MAX_CHARS;
  note.placeholder = t('plan.feedbackPlaceholder');
  note.ariaLabel = t('plan.feedbackPlaceholder');
  note.addEventListener('input', () => onNote(note.value));

  const approve = createButton('button primary', t('plan.execute'), () => onDecide('execute'));
  const actions = createPart('div', 'card-actions');
  actions.append(
    createButton('button', t('plan.cancel'), () => onDecide('cancel')),
    createButton('button', t('plan.revise'), () => onDecide('revise')),
    approve,
  );
  // Disabling this fieldset disables the editor, toggle, note and buttons together. The preview is
  // outside it, so the plan stays readable while the controls are disabled or hidden.
  const controls = createPart('fieldset', 'plan-controls');
  controls.append(editor, toggle, note, actions);
  const element = createPart('section', 'card plan-card');
  // Remembers the last status for `updateApprove`, so typing can't re-enable approval while the
  // plan still needs input.
  let isBlocked = false;
  element.append(head, block, preview, controls);

  function updateApprove(): void {
    approve.disabled = isBlocked || editor.value.trim() === '';
  }

  function setEditing(on: boolean): void {
    editor.hidden = !on;
    preview.hidden = on;
    toggle.textContent = t(on ? 'plan.preview' : 'plan.edit');
    // The editor was made visible above, as a hidden element can't take the focus. The cursor goes
    // to the end of the text.
    if (on) {
      editor.focus();
      editor.setSelectionRange(editor.value.length, editor.value.length);
    } else {
      markdown.renderMarkdownInto(preview, editor.value, t);
    }
  }

  function setText(text: string): void {
    if (text === editor.value) return;
    editor.value = text;
    // Renders the preview again if it is showing. During editing it can wait, since leaving the
    // editor renders it anyway.
    if (editor.hidden) setEditing(false);
  }

  function showBadge(status: PlanStatus, text: string): void {
    badge.dataset.status = status;
    badge.textContent = text;
  }

  return {
    element,
    get text() {
      return editor.value;
    },
    get note() {
      return note.value;
    },
    setText,
    // Drops the student's unsaved text and replaces the note, which becomes empty if none is
    // given. The fields are set before `setEditing(false)`, because that call renders the preview
    // from the editor.
    showRevision(plan, written = '') {
      revision.textContent = `v${plan.revision}`;
      editor.value = plan.planText;
      note.value = written;
      setEditing(false);
      ignoreStrayClicks(actions);
    },
    showStatus(status, message, isOver) {
      isBlocked = status === 'needs_input';
      // While input is needed, the message goes to the separate block and the badge keeps its
      // usual text. The message "Pick a date" therefore appears in the block for `needs_input`,
      // but in the badge for `revising`, where the block is hidden.
      showBadge(status, (!isBlocked && message) || t(STATUS_TEXTS[status]));
      block.hidden = !isBlocked;
      block.textContent = isBlocked ? (message ?? t(STATUS_TEXTS[status])) : '';
      updateApprove();
      controls.hidden = isOver;
      // The editor is inside the hidden controls, and editing hides the preview, so without this
      // step a finished plan would show no text at all.
      if (isOver && !editor.hidden) setEditing(false);
    },
    // Changes only the badge. The controls and the approve button stay as they were, so the
    // student can go on editing.
    showSaveFailure: (message) => showBadge('error', message),
    setEnabled(on) {
      controls.disabled = !on;
    },
  };
}
