/** The longest time between the two clicks of a double click, on the slower desktops. */
export const DOUBLE_CLICK_MS = 600;
/** Limit for a card that replaces the game, if the student never pauses. By then, they have seen the card. */
const MAX_INERT_MS = 2_000;

let lastPressAt = Number.NEGATIVE_INFINITY;
document.addEventListener(
  'pointerdown',
  () => {
    lastPressAt = performance.now();
  },
  { capture: true },
);

let lastClickAt = Number.NEGATIVE_INFINITY;

// Many students double-click everything. The second click would undo or repeat the first, or hit what has replaced the
// button. `detail` alone isn't enough. macOS keeps counting during fast clicks, so all but the first would be ignored.
// And if the first click has only activated the window, the page must handle the second.
addEventListener(
  'click',
  (event) => {
    if (event.detail > 1 && event.timeStamp - lastClickAt < DOUBLE_CLICK_MS) {
      event.preventDefault();
      event.stopPropagation();
    } else lastClickAt = event.timeStamp;
  },
  { capture: true }, // runs before all listeners of the document
);

let pressed: Element | null = null;

// The second press of a double click would move the focus back to the button, or select text that has replaced it.
document.addEventListener('mousedown', (event) => {
  if (event.detail === 1) pressed = (event.target as Element).closest('button');
  else if (pressed) event.preventDefault();
});

// The first press of a double click may have disabled the button. The second press would then clear the focus. For
// disabled buttons, the browser sends only pointer events.
document.addEventListener('pointerdown', (event) => {
  if ((event.target as Element).closest('button:disabled')) event.preventDefault();
});

// After a press in a dialog, the browser returns the focus to a text field without its caret, and the field takes no
// text. Focusing the field again fixes that.
document.addEventListener(
  'close',
  () => {
    const { activeElement: field } = document;
    if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return;
    field.blur();
    field.focus();
  },
  { capture: true }, // runs before listeners that remove their dialog
);

/**
 * A double click on one card must not answer the next card, which may have taken its place. So the controls of a card
 * that appears right after a press are inert until the double click must be over.
 */
export function ignoreStrayClicks(controls: HTMLElement): void {
  // In a narrow window, the card replaces the preview. This page doesn't see clicks in the preview, so the last one may
  // have been just now.
  const isChatHidden = document.querySelector('#chat-column[hidden]') !== null;
  if (isChatHidden) lastPressAt = performance.now();
  enableAfterPause(controls, lastPressAt + (isChatHidden ? MAX_INERT_MS : DOUBLE_CLICK_MS));
}

function enableAfterPause(controls: HTMLElement, latest: number): void {
  const waitMs = Math.min(lastPressAt + DOUBLE_CLICK_MS, latest) - performance.now();
  controls.inert = waitMs > 0;
  if (waitMs > 0) setTimeout(enableAfterPause, waitMs, controls, latest);
}
