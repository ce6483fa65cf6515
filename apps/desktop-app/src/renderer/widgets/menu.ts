import { closeOnOutsideClick } from './popover';

/** A button with a menu, for mouse and keyboard. */
export interface Menu {
  readonly isOpen: boolean;
  /** Opening focuses the selected or the first item. Closing returns the focus to the button if it was in the menu. */
  setOpen(open: boolean, focus?: 'current' | 'first'): void;
}

export interface MenuOptions {
  /** Contains the button and the menu. A click anywhere else closes the menu. */
  container: HTMLElement;
  button: HTMLElement;
  menu: HTMLElement;
  /** Called before the menu opens, to update its items. */
  onOpen?: () => void;
}

const ITEMS = '[role^="menuitem"]:not([hidden], :disabled)';

export function createMenu({ container, button, menu, onOpen }: MenuOptions): Menu {
  const isOpen = () => !menu.hidden;
  const items = () => [...menu.querySelectorAll<HTMLElement>(ITEMS)].filter((item) => item.checkVisibility());

  function setOpen(open: boolean, focus = 'current'): void {
    if (open === isOpen()) return;
    if (open) onOpen?.();
    else if (menu.contains(document.activeElement)) button.focus();
    menu.hidden = !open;
    button.ariaExpanded = String(open);
    if (!open) return;
    const current = focus === 'current' && items().find((item) => item.ariaChecked === 'true');
    focusItem(current || items()[0]);
  }

  /** Makes the focused item the only tab stop, because the Tab key leaves the menu. */
  function focusItem(target: HTMLElement | undefined): void {
    for (const item of items()) item.tabIndex = item === target ? 0 : -1;
    target?.focus();
  }

  function onKeyDown(event: KeyboardEvent): void {
    const all = items();
    const index = all.indexOf(document.activeElement as HTMLElement);
    const targets: Readonly<Record<string, HTMLElement | undefined>> = {
      ArrowDown: all[(index + 1) % all.length],
      ArrowUp: all.at(index < 0 ? 0 : index - 1),
      Home: all[0],
      End: all.at(-1),
    };
    if (event.key === 'Escape' || event.key === 'Tab') {
      setOpen(false);
      button.focus();
    } else if (event.key in targets) focusItem(targets[event.key]);
    else return;
    if (event.key === 'Tab') return; // the browser moves the focus on from the button
    event.preventDefault();
    event.stopPropagation();
  }

  button.addEventListener('click', () => setOpen(!isOpen()));
  menu.addEventListener('keydown', onKeyDown);
  document.addEventListener('keydown', (event) => {
    if (isOpen() && event.target === document.body) onKeyDown(event); // the focused item is gone
  });
  closeOnOutsideClick(container, () => setOpen(false));
  return {
    get isOpen() {
      return isOpen();
    },
    setOpen,
  };
}
