/** A line for what has no place of its own. */
export interface Toast {
  showToast(text: string): void;
  /** For those who listen; nothing shows. */
  announce(text: string): void;
  /** Whoever comes next neither sees nor hears what it said. */
  clearToast(): void;
}

const TOAST_MS = 4_000;

/** `findColumn` says which part of the window it stands over, in the line of the header. */
export function createToast(element: HTMLElement, findColumn: () => HTMLElement): Toast {
  let timer: ReturnType<typeof setTimeout> | undefined;

  return {
    showToast(text) {
      const { left, width, top } = findColumn().getBoundingClientRect();
      element.style.left = `${left + width / 2}px`;
      element.style.top = `${top}px`;
      element.textContent = text;
      element.classList.add('is-shown');
      clearTimeout(timer);
      timer = setTimeout(() => element.classList.remove('is-shown'), TOAST_MS);
    },
    announce(text) {
      element.textContent = text;
    },
    clearToast() {
      element.classList.remove('is-shown');
      element.textContent = '';
    },
  };
}
