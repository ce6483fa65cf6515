import type { BrowserEvent } from '../../devtools-pipe';
import type { PageTarget } from '../../page-target';

/** Knows whether a view's page does something because the person has clicked in it. */
export interface PersonClicks {
  /** Follows the clicks in whatever the view's process shows from now on. */
  follow(page: PageTarget): void;
  onEvent(event: BrowserEvent): void;
  /** Whether the last click can be the cause of what happens now; one before the given time can't. */
  isCause(since?: number): boolean;
}

/** Time for a page to ask its server before it leads on. */
const REACH_MS = 5_000;
const CLICK_WORLD = 'shell-clicks';
const TELLER = 'tellClick';

export function createPersonClicks(): PersonClicks {
  let clickedAt = Number.NEGATIVE_INFINITY;
  return {
    follow(page) {
      page.tell('Runtime.addBinding', { name: TELLER, executionContextName: CLICK_WORLD });
      page.tell('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${tellClicks})(${TELLER})`,
        worldName: CLICK_WORLD,
      });
    },
    onEvent({ method, params }) {
      if (method === 'Runtime.bindingCalled' && params.name === TELLER) clickedAt = performance.now();
    },
    isCause: (since = 0) => clickedAt > Math.max(since, performance.now() - REACH_MS),
  };
}

/**
 * Clicks that a script makes, the page's own or the app's, do not count. A game can keep the browser from making clicks
 * of touches. Its text travels to the page.
 */
function tellClicks(tell: (text: string) => void): void {
  for (const type of ['pointerdown', 'click']) {
    window.addEventListener(type, ({ isTrusted }) => isTrusted && tell(''), true);
  }
}

// What it uses of the page; this module is compiled for the main process, which knows no pages.
declare const window: {
  addEventListener(type: string, listener: (event: { isTrusted: boolean }) => void, isFirst: true): void;
};
