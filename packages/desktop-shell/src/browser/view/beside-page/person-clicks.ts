import type { BrowserEvent } from '../../devtools-pipe';
import type { PageTarget } from '../../page-target';

/** Tells whether a view's page does something because the user has clicked in it. */
export interface PersonClicks {
  /** Watches the clicks in all pages that the view's process shows from now on. */
  follow(page: PageTarget): void;
  onEvent(event: BrowserEvent): void;
  /** Whether the last click can be the cause of what happens now. Clicks before `since` do not count. */
  isCause(since?: number): boolean;
  /** Whether the user has clicked in the page or pressed a key there since then. */
  isUsed(since: number): boolean;
}

/** How long a click counts as a cause: the page may first ask its server before it navigates. */
const CLICK_EFFECT_MS = 5_000;
const CLICK_WORLD = 'shell-clicks';
const CLICK_BINDING = 'tellClick';

export function createPersonClicks(): PersonClicks {
  let clickedAt = Number.NEGATIVE_INFINITY;
  let usedAt = Number.NEGATIVE_INFINITY;
  return {
    follow(page) {
      page.tell('Runtime.addBinding', { name: CLICK_BINDING, executionContextName: CLICK_WORLD });
      page.tell('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${reportClicks})(${CLICK_BINDING})`,
        worldName: CLICK_WORLD,
      });
    },
    onEvent({ method, params }) {
      if (method !== 'Runtime.bindingCalled' || params.name !== CLICK_BINDING) return;
      usedAt = performance.now();
      if (params.payload !== 'keydown') clickedAt = usedAt;
    },
    isCause: (since = 0) => clickedAt > Math.max(since, performance.now() - CLICK_EFFECT_MS),
    isUsed: (since) => usedAt > since,
  };
}

/**
 * Reports clicks and keys of the user, but not those that scripts simulate. Includes `pointerdown`, since a game can
 * prevent touches from becoming clicks. Runs in the page, which receives only the source code of this function.
 */
function reportClicks(tell: (text: string) => void): void {
  for (const type of ['pointerdown', 'click', 'keydown']) {
    window.addEventListener(type, ({ isTrusted }) => isTrusted && tell(type), true);
  }
}

// The parts of the DOM that the function uses: this module is compiled for the main process, without DOM types.
declare const window: {
  addEventListener(type: string, listener: (event: { isTrusted: boolean }) => void, isFirst: true): void;
};
