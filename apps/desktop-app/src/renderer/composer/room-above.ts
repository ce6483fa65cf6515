const EDGE_PX = 12;

/** Limits the height of a menu that opens above `element`, so that it stays inside the chat column. */
export function fitAbove(menu: HTMLElement, element: HTMLElement): void {
  const top = element.closest('.chat-column')?.getBoundingClientRect().top ?? 0;
  menu.style.maxHeight = `${element.getBoundingClientRect().top - top - EDGE_PX}px`;
}
