/** As long as the slower desktops wait for the second half of a double click. */
export const DOUBLE_CLICK_MS = 600;
/** Whoever still clicks then has seen what took the place of their game. */
const LONGEST_WAIT_MS = 2_000;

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

// The second press would take the focus back to the button, or select the text of what has come in its place.
document.addEventListener('mousedown', (event) => {
  if (event.detail === 1) pressed = (event.target as Element).closest('button');
  else if (pressed) event.preventDefault();
});

// The first press may have switched the button off. The next one would then take the focus to nowhere, and the browser
// tells of it only so.
document.addEventListener('pointerdown', (event) => {
  if ((event.target as Element).closest('button:disabled')) event.preventDefault();
});

// After a press in a dialog, the browser gives a field its focus back without its caret, and the field takes no text.
document.addEventListener(
  'close',
  () => {
    const { activeElement: field } = document;
    if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return;
    field.blur();
    field.focus();
  },
  { capture: true }, // ahead of those who remove their dialog
);

/**
 * Whoever presses the button of one card twice must not answer the next, which may stand in its place by then.
 * So the controls of a card that appears right after a press wait until it cannot be half of a double click.
 */
export function ignoreStrayClicks(controls: HTMLElement): void {
  // In a narrow window the card takes the place of the student's page, whose presses are not told here.
  const isInPlaceOfGame = document.querySelector('#chat-column[hidden]') !== null;
  if (isInPlaceOfGame) lastPressAt = performance.now();
  waitForPause(controls, lastPressAt + (isInPlaceOfGame ? LONGEST_WAIT_MS : DOUBLE_CLICK_MS));
}

function waitForPause(controls: HTMLElement, latest: number): void {
  const waitMs = Math.min(lastPressAt + DOUBLE_CLICK_MS, latest) - performance.now();
  controls.inert = waitMs > 0;
  if (waitMs > 0) setTimeout(waitForPause, waitMs, controls, latest);
}
