const EDGE_PX = 12;

/** Keeps what opens upwards from an element inside the window; the rest of it scrolls. */
export function fitAbove(opening: HTMLElement, element: HTMLElement): void {
  opening.style.maxHeight = `${element.getBoundingClientRect().top - EDGE_PX}px`;
}
