import type { PageBase, PageModule } from './page';
import { createPart } from './widgets/dom';

/** Announces changes on the page to screen readers. */
export interface Announcer {
  say(text: string): void;
}

/**
 * Time for a screen reader to read out a line. After that, the line would only be in the way of a student who reads the
 * page.
 */
const LINE_MS = 5_000;

export function createAnnouncer({ el }: PageBase): PageModule<Announcer> {
  // Many announced texts are on the page, too. In the shadow root, code that searches the page does not find the copy.
  const lines = el.announcer.attachShadow({ mode: 'closed' });

  return {
    verbs: {
      say(text) {
        const line = createPart('p', '', text);
        lines.append(line);
        setTimeout(() => line.remove(), LINE_MS);
      },
    },
  };
}

/** Returns the element's text, with spaces between its child nodes. */
export function wordsOf(element: HTMLElement): string {
  const parts = [...element.childNodes].map(({ textContent }) => textContent);
  return parts.join(' ').replace(/\s+/g, ' ').trim();
}
