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
const GAP_PX = 6;

/** `findColumn` says which part of the window it stands above, where it hides nothing that comes next. */
export function createToast(element: HTMLElement, findColumn: () => HTMLElement): Toast {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let patience: ReturnType<typeof setTimeout> | undefined;

  const hide = () => element.classList.remove('is-shown');

  function show(text: string): void {
    const { left, width, top } = findColumn().getBoundingClientRect();
    element.textContent = text;
    element.style.left = `${left + width / 2}px`;
    element.style.top = `${Math.max(top - element.offsetHeight - GAP_PX, GAP_PX)}px`;
    element.classList.add('is-shown');
    clearTimeout(timer);
  }

  return {
    showToast(text) {
      show(text);
      timer = setTimeout(hide, TOAST_MS);
    },
    announce(text) {
      element.textContent = text;
    },
    async explainWait(text, answer) {
      const ownPatience = setTimeout(show, PATIENCE_MS, text);
      patience = ownPatience;
      try {
        return await answer;
      } finally {
        clearTimeout(ownPatience);
        if (element.textContent === text) hide();
      }
    },
    clearToast() {
      clearTimeout(patience);
      hide();
      element.textContent = '';
    },
  };
}
