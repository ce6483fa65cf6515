/** As long as the slower desktops wait for the second half of a double click. */
export const DOUBLE_CLICK_MS = 600;

let lastPressAt = Number.NEGATIVE_INFINITY;
document.addEventListener(
  'pointerdown',
  () => {
    lastPressAt = performance.now();
  },
  { capture: true },
);

// What lies beneath a dialog must not get the second half of the double click that closes it. A busy page hears of
// "close" only after that.
document.addEventListener(
  'beforetoggle',
  ({ newState }) => {
    if (newState === 'closed') ignoreSecondClick();
  },
  { capture: true },
);

/**
 * Whoever presses the button of one card twice must not answer the next, which may stand in its place by then.
 * So the controls of a card that appears right after a press wait until it cannot be half of a double click.
 */
export function ignoreStrayClicks(controls: HTMLElement): void {
  const waitMs = lastPressAt + DOUBLE_CLICK_MS - performance.now();
  if (waitMs <= 0) return;
  controls.inert = true;
  setTimeout(() => {
    controls.inert = false;
  }, waitMs);
}

/**
 * The same after a press that changes what lies under the pointer. The focus may move on at once, so only the clicks
 * that follow it in a row are dropped.
 */
export function ignoreSecondClick(): void {
  const drop = (event: MouseEvent) => {
    if (event.detail <= 1) {
      removeEventListener('click', drop, { capture: true });
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener('click', drop, { capture: true }); // ahead of all that listen at the document
}

/** For a button that opens and closes something: the second half of a double click must not take back the first. */
export function wireToggle(button: HTMLElement, toggle: () => void): void {
  button.addEventListener('click', () => {
    toggle();
    ignoreSecondClick();
  });
}
