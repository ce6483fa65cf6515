import type { PageBase, PageModule } from './page';
import { createPart } from './widgets/dom';

/** Tells those who only listen what others see happen. */
export interface Announcer {
  say(text: string): void;
}

/** By then it was read out; the line would be in the way of whoever goes through the page. */
const LINE_MS = 5_000;

export function createAnnouncer({ el }: PageBase): PageModule<Announcer> {
  // Much of it stands on the page as well, where whoever looks for a text should find it once.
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

/** What stands in it, part by part. */
export function wordsOf(element: HTMLElement): string {
  const parts = [...element.childNodes].map(({ textContent }) => textContent);
  return parts.join(' ').replace(/\s+/g, ' ').trim();
}
