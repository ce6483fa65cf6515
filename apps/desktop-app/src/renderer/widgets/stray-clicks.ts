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

let lastClickAt = Number.NEGATIVE_INFINITY;

// Many students press everything twice. The second click would take back what the first has done, do it once more, or
// press what has come to stand there. Who goes on pressing means it, and the first click may only have woken the window.
addEventListener(
  'click',
  (event) => {
    if (event.detail > 1 && event.timeStamp - lastClickAt < DOUBLE_CLICK_MS) {
      event.preventDefault();
      event.stopPropagation();
    } else lastClickAt = event.timeStamp;
  },
  { capture: true }, // ahead of all that listen at the document
);

let pressed: Element | null = null;

// The second press may meet what has come in the button's place, and would select its text.
document.addEventListener('mousedown', (event) => {
  const target = event.target as Element;
  if (event.detail === 1) pressed = target.closest('button');
  else if (pressed && !pressed.contains(target)) event.preventDefault();
});

/**
 * Whoever presses the button of one card twice must not answer the next, which may stand in its place by then.
 * So the controls of a card that appears right after a press wait until it cannot be half of a double click.
 */
export function ignoreStrayClicks(controls: HTMLElement): void {
  // In a narrow window the card takes the place of the student's page, whose presses are not told here.
  if (document.querySelector('#chat-column[hidden]')) lastPressAt = performance.now();
  waitForPause(controls);
}

function waitForPause(controls: HTMLElement): void {
  const waitMs = lastPressAt + DOUBLE_CLICK_MS - performance.now();
  controls.inert = waitMs > 0;
  if (waitMs > 0) setTimeout(waitForPause, waitMs, controls);
}
