/** A line for what has no place of its own. */
export interface Toast {
  showToast(text: string): void;
  /** For those who listen; nothing shows. */
  announce(text: string): void;
}

const TOAST_MS = 4_000;

/** `findRoom` says above the end of which part of the window it stands. */
export function createToast(element: HTMLElement, findRoom: () => HTMLElement): Toast {
  let timer: ReturnType<typeof setTimeout> | undefined;

  return {
    showToast(text) {
      const { left, width, bottom } = findRoom().getBoundingClientRect();
      element.style.left = `${left + width / 2}px`;
      element.style.top = `${bottom}px`;
      element.textContent = text;
      element.classList.add('is-shown');
      clearTimeout(timer);
      timer = setTimeout(() => element.classList.remove('is-shown'), TOAST_MS);
    },
    announce(text) {
      element.textContent = text;
    },
  };
}
