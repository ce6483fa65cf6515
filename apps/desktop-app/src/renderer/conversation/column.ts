import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type FailureReport, failureOf } from '@zolt/agent-protocol/failures';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import { wordsOf } from '../announcer';
import { failureText } from '../failure-text';
import type { Needs, PageBase, PageModule, Translate } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { type BubbleAttachment, createUserMessage } from './user-message';

/** The column with the open conversation or the empty state. It scrolls along with new content. */
export interface Column {
  /** Undefined while the conversation is empty. */
  readonly element: HTMLElement | undefined;
  /** Adds the element at the end, but above a queued message. */
  placeInColumn(element: HTMLElement): void;
  /** Adds the elements at the top, without moving what is on screen. */
  placeAbove(elements: readonly HTMLElement[]): void;
  appendUserMessage(text: string, attachments?: readonly BubbleAttachment[]): HTMLElement;
  appendErrorMessage(text: string): void;
  /** Shows an error or a `FailureReport` in one line. With a `turnId`, only the first failure of that turn is shown. */
  appendFailure(failure: unknown, turnId?: string): void;
  /** Shows the result of something that the student asked for, or a hint. */
  appendInfoMessage(text: string, ...details: HTMLElement[]): void;
  appendTruncationNotice(stopReason: string): void;
  /** Scrolls to the end unless the student has scrolled up to read. */
  scrollToBottom(): void;
  /** Scrolls to the first card that waits for approval, or else to the end. */
  scrollToNextStep(): void;
  clearConversationColumn(): void;
  showEmptyState(): void;
  attachEmptyStateIfBlank(): void;
  updateFirstScreen(): void;
}

/** Up to this distance from the end, the column keeps scrolling to new content. */
const FOLLOW_DISTANCE_PX = 140;

/**
 * Estimated height of a message that the browser hasn't laid out yet. The scroll bar corrects itself during scrolling.
 */
const TYPICAL_MESSAGE_PX = 150;
const HIDDEN_SIZE = '0 × 0';

const TRUNCATION_TEXTS: ReadonlyMap<string, CatalogueKey> = new Map([
  ['max_tokens', 'turn.truncatedMaxTokens'],
  ['repair_cap', 'turn.truncatedCap'],
]);

export function createColumn(page: Needs<'announcer' | 'learning' | 'pane' | 'queue'>): PageModule<Column> {
  const { t } = page;
  const { chatColumn, messages, emptyState, jumpLatest } = page.el;
  const turnsWithErrorLine = new Set<string>();
  let element: HTMLElement | undefined;
  let stickToBottom = true;
  let knownSize = HIDDEN_SIZE;

  function ensureConversationColumn(): HTMLElement {
    if (element) return element;
    emptyState.remove();
    element = createPart('div', 'conversation');
    messages.append(element);
    updateFirstScreen();
    return element;
  }

  function placeInColumn(added: HTMLElement): void {
    const column = ensureConversationColumn();
    const waiting = page.queue.queuedBubble;
    const isBelow = waiting !== undefined && waiting !== added && waiting.parentElement === column;
    column.insertBefore(added, isBelow ? waiting : null);
  }

  function placeLine(line: HTMLElement): void {
    placeInColumn(line);
    scrollToBottom();
  }

  function placeNote(note: HTMLElement): void {
    placeLine(note);
    page.announcer.say(wordsOf(note));
  }

  function scrollToBottom(): void {
    if (stickToBottom) messages.scrollTop = messages.scrollHeight;
  }

  function scrollToNextStep(): void {
    stickToBottom = true;
    scrollToBottom();
    // Earlier plans and answers may stand below the card.
    element?.querySelector('.approval-card')?.scrollIntoView({ block: 'nearest' });
    followIfNearBottom();
  }

  function followIfNearBottom(): void {
    const distance = messages.scrollHeight - messages.scrollTop - messages.clientHeight;
    stickToBottom = distance < FOLLOW_DISTANCE_PX;
    jumpLatest.hidden = stickToBottom;
  }

  function followBottom(): void {
    stickToBottom = true;
    jumpLatest.hidden = true;
    messages.scrollIntoView({ block: 'nearest' }); // at a large zoom, the column around the messages scrolls, too
    scrollToBottom();
  }

  function attachEmptyStateIfBlank(): void {
    if (element) return;
    if (!emptyState.isConnected) messages.append(emptyState);
    updateFirstScreen();
  }

  function updateFirstScreen(): void {
    const isBlank = !element && emptyState.isConnected;
    const isAlone = !page.learning.isMissionShown && !page.pane.isOpen;
    chatColumn.classList.toggle('is-first-screen', isBlank && isAlone);
  }

  const clearConversationColumn = () => page.tell('columnCleared');

  return {
    verbs: {
      get element() {
        return element;
      },
      placeInColumn,
      placeAbove(elements) {
        const column = ensureConversationColumn();
        const distance = messages.scrollHeight - messages.scrollTop;
        const part = createPart('div', 'conversation-part');
        part.style.containIntrinsicBlockSize = `auto ${elements.length * TYPICAL_MESSAGE_PX}px`;
        part.append(...elements);
        column.prepend(part);
        messages.scrollTop = messages.scrollHeight - distance;
      },
      appendUserMessage(text, attachments) {
        const bubble = createUserMessage(t, text, attachments);
        placeInColumn(bubble);
        followBottom();
        return bubble;
      },
      appendErrorMessage(text) {
        page.pane.uncoverChat(); // otherwise, the pane could hide the error
        placeLine(createErrorLine(page, text));
      },
      appendFailure(failure, turnId) {
        if (turnId) {
          // A failure arrives twice: with the turn's last event, and with the response to the message that started the
          // turn.
          if (turnsWithErrorLine.has(turnId)) return;
          turnsWithErrorLine.add(turnId);
        }
        // A stopped turn is no error, so a short notice is enough.
        const text = failureText(t, failure);
        if (failureOf(failure)?.code === 'stopped') return placeNote(createPart('div', 'turn-notice', text));
        const line = createErrorLine(page, text);
        line.append(createErrorDetail(t, failure));
        placeLine(line);
      },
      appendInfoMessage(text, ...details) {
        const message = createPart('div', 'info-message', text);
        message.append(...details);
        placeNote(message);
      },
      appendTruncationNotice(stopReason) {
        const key = TRUNCATION_TEXTS.get(stopReason);
        if (key) placeNote(createPart('div', 'turn-notice', t(key)));
      },
      scrollToBottom,
      scrollToNextStep,
      clearConversationColumn,
      showEmptyState() {
        clearConversationColumn();
        attachEmptyStateIfBlank();
      },
      attachEmptyStateIfBlank,
      updateFirstScreen,
    },
    start() {
      messages.addEventListener('scroll', () => {
        if (sizeOf(messages) !== knownSize) return; // caused by a new size, not by the student
        followIfNearBottom();
      });
      messages.addEventListener('load', scrollToBottom, { capture: true }); // images get their height late
      jumpLatest.addEventListener('click', followBottom);
      // When the composer or the activity line grows, the conversation gets smaller and has to scroll to its end again.
      new ResizeObserver(() => {
        const wasHidden = knownSize === HIDDEN_SIZE; // hidden messages cannot be scrolled
        knownSize = sizeOf(messages);
        if (wasHidden && stickToBottom) scrollToNextStep();
        else scrollToBottom();
      }).observe(messages);
    },
    missionShownChanged: updateFirstScreen,
    columnCleared() {
      element?.remove();
      element = undefined;
      stickToBottom = true;
      jumpLatest.hidden = true;
      turnsWithErrorLine.clear();
    },
  };
}

function createErrorLine(page: PageBase, text: string): HTMLElement {
  const line = createPart('div', 'error-line', text);
  const remedy = createRemedyButton(page, text);
  if (remedy) line.append(' ', remedy);
  line.role = 'alert';
  return line;
}

/**
 * Returns a button that helps with the error, if there is one. `text` may contain more than the known error message.
 */
function createRemedyButton({ t, zolt, el }: PageBase, text: string): HTMLElement | undefined {
  if (text.includes(t('error.signInAgain'))) {
    return createButton('button primary', t('signIn.again'), () => void zolt.startSignIn());
  }
  if (text.includes(t('error.chatTooLong'))) {
    return createButton('button primary', t('header.newChat'), () => el.newConversationBtn.click());
  }
  return undefined;
}

/** Shows the original error message, for people who help the student. */
function createErrorDetail(t: Translate, failure: unknown): HTMLElement {
  const text = (failure as Partial<FailureReport>).errorMessage ?? errorMessageOf(failure);
  const detail = createPart('details', 'error-detail');
  detail.append(createPart('summary', '', t('stream.details')), createPart('div', 'scrolls', text));
  return detail;
}

const sizeOf = ({ clientWidth, clientHeight }: HTMLElement) => `${clientWidth} × ${clientHeight}`;
