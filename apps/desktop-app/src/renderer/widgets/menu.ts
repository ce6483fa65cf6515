import { closeOnOutsideClick } from './popover';

/** A button with its menu, worked with the mouse or with the keys that a menu has. */
export interface Menu {
  readonly isOpen: boolean;
  /**
   * Opening gives the focus to the item that is chosen now, or to the first. Closing gives it back to the button
   * when it was in the menu.
   */
  setOpen(open: boolean, focus?: 'current' | 'first'): void;
}

export interface MenuOptions {
  /** Around the button and its menu: a click anywhere else closes the menu. */
  container: HTMLElement;
  button: HTMLElement;
  menu: HTMLElement;
  /** Brings the menu up to date before it shows. */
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

  /** The Tab key leaves the menu, so only one of its items can be reached with it. */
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
    if (event.key === 'Tab') return; // it goes on from the button
    event.preventDefault();
    event.stopPropagation();
  }

  button.addEventListener('click', () => setOpen(!isOpen()));
  menu.addEventListener('keydown', onKeyDown);
  document.addEventListener('keydown', (event) => {
    if (isOpen() && event.target === document.body) onKeyDown(event); // the item with the focus has gone
  });
  closeOnOutsideClick(container, () => setOpen(false));
  return {
    get isOpen() {
      return isOpen();
    },
    setOpen,
  };
}
