import { createPart } from '../dom';
import type { Page } from './page';

/** The one column that holds a conversation, and its habit of following what is new. */
export interface ConversationColumn {
  readonly element: HTMLElement | undefined;
  ensure(): HTMLElement;
  place(column: HTMLElement, element: HTMLElement): void;
  /** Scrolls to the end unless the student has scrolled up to read. */
  scrollToBottom(): void;
  /** Scrolls to the end and goes on following it. */
  followBottom(): void;
  remove(): void;
  start(): void;
}

/** Closer to the end than this, the student counts as reading along. */
const FOLLOW_DISTANCE_PX = 140;

export function createConversationColumn(page: Page): ConversationColumn {
  const { messages, emptyState, jumpLatest } = page.el;
  let element: HTMLElement | undefined;
  let stickToBottom = true;

  function scrollToBottom() {
    if (stickToBottom) messages.scrollTop = messages.scrollHeight;
  }

  function followBottom() {
    stickToBottom = true;
    jumpLatest.hidden = true;
    scrollToBottom();
  }

  return {
    get element() {
      return element;
    },
    ensure() {
      if (element) return element;
      emptyState.remove();
      element = createPart('div', 'conversation');
      messages.append(element);
      page.history.updateFirstScreen();
      return element;
    },
    place(column, added) {
      const waiting = page.composer.queuedBubble;
      const isBelow = waiting !== undefined && waiting !== added && waiting.parentElement === column;
      column.insertBefore(added, isBelow ? waiting : null);
    },
    scrollToBottom,
    followBottom,
    remove() {
      element?.remove();
      element = undefined;
      stickToBottom = true;
      jumpLatest.hidden = true;
    },
    start() {
      messages.addEventListener('scroll', () => {
        const distance = messages.scrollHeight - messages.scrollTop - messages.clientHeight;
        stickToBottom = distance < FOLLOW_DISTANCE_PX;
        jumpLatest.hidden = stickToBottom;
      });
      jumpLatest.addEventListener('click', followBottom);
      // The composer and the activity line below take their room from the conversation.
      new ResizeObserver(scrollToBottom).observe(messages);
    },
  };
}
