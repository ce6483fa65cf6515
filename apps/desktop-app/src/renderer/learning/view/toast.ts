import { createPart } from '../../widgets/dom';

/** A line for what has no place of its own. */
export interface Toast {
  showToast(text: string): void;
  /** For those who listen; nothing shows. */
  announce(text: string): void;
  /** Says what the student waits for, once that takes longer than a moment and until it is over. */
  explainWait<T>(text: string, answer: Promise<T>): Promise<T>;
  /** Whoever comes next neither sees nor hears what it said. */
  clearToast(): void;
}

const TOAST_MS = 4_000;
const PATIENCE_MS = 4_000;

/**
 * `putIn` gives the line a place in the part of the window that shows, among its other parts: whatever it lay above
 * could be the way back, or what comes next. The listener's text stays where it is.
 */
export function createToast(listener: HTMLElement, putIn: (line: HTMLElement) => void): Toast {
  const line = createPart('p', 'chat-toast');
  line.ariaHidden = 'true';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let patience: ReturnType<typeof setTimeout> | undefined;
  /** Ends when the student is known to sit at the window, or when there is something else to say. */
  let unseen = new AbortController();

  const hide = () => line.remove();

  function show(text: string): void {
    clearTimeout(timer);
    unseen.abort();
    unseen = new AbortController();
    listener.textContent = text;
    line.textContent = text;
    putIn(line);
  }

  // It goes along when the student does.
  new ResizeObserver(() => {
    if (line.isConnected && !line.checkVisibility()) putIn(line);
  }).observe(line);

  return {
    showToast(text) {
      show(text);
      // After a long wait, the student may have looked away.
      const onSign = () => {
        unseen.abort();
        timer = setTimeout(hide, TOAST_MS);
      };
      for (const sign of ['pointermove', 'pointerdown', 'keydown']) {
        addEventListener(sign, onSign, { capture: true, signal: unseen.signal });
      }
    },
    announce(text) {
      listener.textContent = text;
    },
    async explainWait(text, answer) {
      const ownPatience = setTimeout(show, PATIENCE_MS, text);
      patience = ownPatience;
      try {
        return await answer;
      } finally {
        clearTimeout(ownPatience);
        if (line.textContent === text) hide();
        if (listener.textContent === text) listener.textContent = ''; // a screen reader would still find it there
      }
    },
    clearToast() {
      clearTimeout(patience);
      hide();
      listener.textContent = '';
    },
  };
}
