import { createPart } from '../../widgets/dom';

/** Shows short messages to the student, both on screen and through screen readers. */
export interface Toast {
  showToast(text: string): void;
  /** Announces the text to screen readers without showing it. */
  announce(text: string): void;
  /** Returns the answer. If that takes longer than `EXPLAIN_AFTER_MS`, shows the text until the answer is there. */
  explainWait<T>(text: string, answer: Promise<T>): Promise<T>;
  /** Removes all messages on sign-out, so that the next student does not see them. */
  clearToast(): void;
}

const TOAST_MS = 4_000;
const EXPLAIN_AFTER_MS = 4_000;

/**
 * `attach` inserts the visible line into the current screen's layout, because a floating line could cover buttons.
 * Screen readers read `liveRegion` instead, which never moves.
 */
export function createToast(liveRegion: HTMLElement, attach: (line: HTMLElement) => void): Toast {
  const line = createPart('p', 'chat-toast');
  line.ariaHidden = 'true';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waitTimer: ReturnType<typeof setTimeout> | undefined;
  /** Aborting this removes the listeners that wait for the student's next input. */
  let inputWait = new AbortController();

  const hide = () => line.remove();

  function show(text: string): void {
    clearTimeout(timer);
    inputWait.abort();
    inputWait = new AbortController();
    liveRegion.textContent = text;
    line.textContent = text;
    attach(line);
  }

  // When the student switches to another screen, the message moves there too.
  new ResizeObserver(() => {
    if (line.isConnected && !line.checkVisibility()) attach(line);
  }).observe(line);

  return {
    showToast(text) {
      show(text);
      // Hide the message only after the student's next input: before that, they may not have seen it.
      const onInput = () => {
        inputWait.abort();
        timer = setTimeout(hide, TOAST_MS);
      };
      for (const type of ['pointermove', 'pointerdown', 'keydown']) {
        addEventListener(type, onInput, { capture: true, signal: inputWait.signal });
      }
    },
    announce(text) {
      liveRegion.textContent = text;
    },
    async explainWait(text, answer) {
      const ownTimer = setTimeout(show, EXPLAIN_AFTER_MS, text);
      waitTimer = ownTimer;
      try {
        return await answer;
      } finally {
        clearTimeout(ownTimer);
        if (line.textContent === text) hide();
        if (liveRegion.textContent === text) liveRegion.textContent = ''; // or screen readers would still read it
      }
    },
    clearToast() {
      clearTimeout(waitTimer);
      hide();
      liveRegion.textContent = '';
    },
  };
}
