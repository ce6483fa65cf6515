import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type FailureReport, failureOf } from '@zolt/agent-protocol/failures';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import { wordsOf } from '../announcer';
import { failureText } from '../failure-text';
import type { Needs, PageBase, PageModule, Translate } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { type BubbleAttachment, createUserMessage } from './user-message';

/** The one column that holds the open conversation, the empty state in its place, and its habit of following what is new. */
export interface Column {
  /** There is none until something is drawn. */
  readonly element: HTMLElement | undefined;
  /** Adds at the end, but above the message that waits for its turn. */
  placeInColumn(element: HTMLElement): void;
  /** Adds above everything else; whoever reads along or further down sees nothing move. */
  placeAbove(elements: readonly HTMLElement[]): void;
  appendUserMessage(text: string, attachments?: readonly BubbleAttachment[]): HTMLElement;
  appendErrorMessage(text: string): void;
  /** One line for an error or a record that tells of one; a turn that is named gets only its first. */
  appendFailure(told: unknown, turnId?: string): void;
  /** What the app has done at the student's wish, or what they should know. */
  appendInfoMessage(text: string, ...details: HTMLElement[]): void;
  appendTruncationNotice(stopReason: string): void;
  /** Scrolls to the end unless the student has scrolled up to read. */
  scrollToBottom(): void;
  clearConversationColumn(): void;
  showEmptyState(): void;
  attachEmptyStateIfBlank(): void;
  updateFirstScreen(): void;
}

/** Closer to the end than this, the student counts as reading along. */
const FOLLOW_DISTANCE_PX = 140;

/** A guess for what the browser has not laid out yet; the scroll bar corrects itself on the way. */
const TYPICAL_MESSAGE_PX = 150;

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
  let knownSize = '';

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

  function followBottom(): void {
    stickToBottom = true;
    jumpLatest.hidden = true;
    messages.scrollIntoView({ block: 'nearest' }); // at a large zoom the column around it scrolls, too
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
        page.pane.uncoverChat(); // behind their work, the student would not learn why nothing has come of their wish
        placeLine(createErrorLine(page, text));
      },
      appendFailure(told, turnId) {
        if (turnId) {
          // A turn's end is told twice, by its last event and by the answer to the message that started it.
          if (turnsWithErrorLine.has(turnId)) return;
          turnsWithErrorLine.add(turnId);
        }
        // Whoever has pressed Stop knows why the turn ended.
        const text = failureText(t, told);
        if (failureOf(told)?.code === 'stopped') return placeNote(createPart('div', 'turn-notice', text));
        const line = createErrorLine(page, text);
        line.append(createErrorDetail(t, told));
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
        if (sizeOf(messages) !== knownSize) return; // it was not the student who moved
        const distance = messages.scrollHeight - messages.scrollTop - messages.clientHeight;
        stickToBottom = distance < FOLLOW_DISTANCE_PX;
        jumpLatest.hidden = stickToBottom;
      });
      messages.addEventListener('load', scrollToBottom, { capture: true }); // a picture takes its room late
      jumpLatest.addEventListener('click', followBottom);
      // The composer and the activity line below take their room from the conversation.
      new ResizeObserver(() => {
        knownSize = sizeOf(messages);
        scrollToBottom();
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
  const wayOut = createWayOut(page, text);
  if (wayOut) line.append(' ', wayOut);
  line.role = 'alert';
  return line;
}

/** What the student can do about it at once; the text may also stand in a line that says what has failed. */
function createWayOut({ t, zolt, el }: PageBase, text: string): HTMLElement | undefined {
  if (text.includes(t('error.signInAgain'))) {
    return createButton('button primary', t('signIn.again'), () => void zolt.startSignIn());
  }
  if (text.includes(t('error.chatTooLong'))) {
    return createButton('button primary', t('header.newChat'), () => el.newConversationBtn.click());
  }
  return undefined;
}

/** For whoever helps the student. */
function createErrorDetail(t: Translate, told: unknown): HTMLElement {
  const text = (told as Partial<FailureReport>).errorMessage ?? errorMessageOf(told);
  const detail = createPart('details', 'error-detail');
  detail.append(createPart('summary', '', t('stream.details')), createPart('div', 'scrolls', text));
  return detail;
}

const sizeOf = ({ clientWidth, clientHeight }: HTMLElement) => `${clientWidth} × ${clientHeight}`;
