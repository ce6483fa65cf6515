/**
 * Redraws a list of conversations in which the student may have a button in focus. The button that takes its place
 * gets the focus, also when its row is gone.
 */
export function keepFocus(list: HTMLElement, redraw: () => void): void {
  const rows = () => [...list.querySelectorAll<HTMLElement>('[data-conversation-id]')];
  const focused = document.activeElement;
  const before = rows();
  const index = before.findIndex((row) => row.contains(focused));
  const id = before[index]?.dataset.conversationId;
  const place = [...(before[index]?.children ?? [])].indexOf(focused as Element);
  redraw();
  if (id === undefined) return;

  const after = rows();
  const row = after.find(({ dataset }) => dataset.conversationId === id) ?? after[index] ?? after.at(-1);
  const buttons = row?.querySelectorAll('button') ?? [];
  const button = buttons[place]?.disabled ? buttons[0] : buttons[place];
  button?.focus({ preventScroll: true });
}

/** For buttons that take their row away: in the place of the pressed one stands the next row's, and it would take the keys. */
export function leaveFocusToOthers(button: HTMLElement): void {
  button.addEventListener('mousedown', (event) => event.preventDefault());
}
