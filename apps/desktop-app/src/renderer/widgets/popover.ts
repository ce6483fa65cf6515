/** A button with a popover. The popover closes on Escape, on a click outside, and when the focus leaves it. */
export interface Popover {
  readonly isOpen: boolean;
  /** Closing returns the focus to the button if it was in the popover. */
  setOpen(open: boolean): void;
}

export interface PopoverOptions {
  /** Contains the button and the popover. */
  container: HTMLElement;
  button: HTMLElement;
  popover: HTMLElement;
  onOpen?: () => void;
}

export function createPopover({ container, button, popover, onOpen }: PopoverOptions): Popover {
  const isOpen = () => !popover.hidden;

  function setOpen(open: boolean): void {
    if (open === isOpen()) return;
    if (!open && popover.contains(document.activeElement)) button.focus();
    popover.hidden = !open;
    button.ariaExpanded = String(open);
    if (open) onOpen?.();
  }

  button.addEventListener('click', () => setOpen(!isOpen()));
  document.addEventListener('keydown', (event) => {
    const { key, target, isComposing } = event;
    // If the focused button gets disabled, key events go to the body.
    const isHere = target === document.body || container.contains(target as Node);
    if (key !== 'Escape' || isComposing || !isOpen() || !isHere) return;
    event.preventDefault(); // keeps the page from handling Escape too
    setOpen(false);
    button.focus();
  });
  container.addEventListener('focusout', ({ relatedTarget: next }) => {
    if (next instanceof Node && !container.contains(next)) setOpen(false);
  });
  closeOnOutsideClick(container, () => setOpen(false));
  return {
    get isOpen() {
      return isOpen();
    },
    setOpen,
  };
}

/**
 * Calls `close` on a click outside the menu. It listens in the capture phase, because some buttons stop their click
 * events, which would leave two menus open.
 */
export function closeOnOutsideClick(menu: HTMLElement, close: () => void): void {
  document.addEventListener(
    'click',
    ({ target }) => {
      if (target instanceof Node && !menu.contains(target)) close();
    },
    { capture: true },
  );
}
