import type { BrowserEvent } from '../../devtools-pipe';
import type { PageTarget } from '../../page-target';

const PRINT_WORLD = 'shell-prints';
const TELLER = 'tellPrint';

/** Has whatever the view's process shows tell of its print dialog, of which the browser says nothing. */
export function followPrinting(page: PageTarget): void {
  page.tell('Runtime.addBinding', { name: TELLER, executionContextName: PRINT_WORLD });
  page.tell('Page.addScriptToEvaluateOnNewDocument', {
    source: `(${tellPrinting})(${TELLER})`,
    worldName: PRINT_WORLD,
  });
}

export function readPrinting({ method, params }: BrowserEvent): 'beforeprint' | 'afterprint' | undefined {
  return method === 'Runtime.bindingCalled' && params.name === TELLER ? params.payload : undefined;
}

/** Its text travels to the page. */
function tellPrinting(tell: (text: string) => void): void {
  for (const type of ['beforeprint', 'afterprint']) {
    window.addEventListener(type, () => tell(type), true);
  }
}

// What it uses of the page; this module is compiled for the main process, which knows no pages.
declare const window: {
  addEventListener(type: string, listener: () => void, isFirst: true): void;
};
