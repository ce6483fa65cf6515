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
