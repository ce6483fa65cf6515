const EDGE_PX = 12;

/** Keeps what opens upwards from an element inside the chat's column; the rest of it scrolls. */
export function fitAbove(opening: HTMLElement, element: HTMLElement): void {
  const top = element.closest('.chat-column')?.getBoundingClientRect().top ?? 0;
  opening.style.maxHeight = `${element.getBoundingClientRect().top - top - EDGE_PX}px`;
}
