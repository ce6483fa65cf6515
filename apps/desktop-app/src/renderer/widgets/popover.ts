/** A button and what it opens. A click anywhere else closes it, and so do Escape and the Tab key on its way out. */
export interface Popover {
  readonly isOpen: boolean;
  /** Closing gives the focus back to the button when it was in the popover. */
  setOpen(open: boolean): void;
}

export interface PopoverOptions {
  /** Around the button and the popover. */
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
    const isHere = target === document.body || container.contains(target as Node); // a disabled button has no focus
    if (key !== 'Escape' || isComposing || !isOpen() || !isHere) return;
    event.preventDefault(); // it means nothing else any more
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
 * Calls `close` on a click outside the menu. It listens ahead of everyone else, because a button that keeps
 * its click to itself would otherwise leave two menus open.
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
