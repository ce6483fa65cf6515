/**
 * Redraws a list of conversations without losing the focus. If the focused button's row is gone, the same button in the
 * row that took its place gets the focus.
 */
export function keepFocus(list: HTMLElement, redraw: () => void): void {
  const rows = () => [...list.querySelectorAll<HTMLElement>('[data-conversation-id]')];
  const focused = document.activeElement;
  const before = rows();
  const index = before.findIndex((row) => row.contains(focused));
  const id = before[index]?.dataset.conversationId;
  const buttonIndex = [...(before[index]?.children ?? [])].indexOf(focused as Element);
  redraw();
  if (id === undefined) return;

  const after = rows();
  const row = after.find(({ dataset }) => dataset.conversationId === id) ?? after[index] ?? after.at(-1);
  const buttons = row?.querySelectorAll('button') ?? [];
  const button = buttons[buttonIndex]?.disabled ? buttons[0] : buttons[buttonIndex];
  button?.focus({ preventScroll: true });
}

/**
 * For buttons that remove their own row. If a click focused such a button, the next row's button would get the focus.
 */
export function preventFocusOnClick(button: HTMLElement): void {
  button.addEventListener('mousedown', (event) => event.preventDefault());
}
