import type { BrowserEvent } from '../../devtools-pipe';
import type { PageTarget } from '../../page-target';

const PRINT_WORLD = 'shell-prints';
const PRINT_BINDING = 'tellPrint';

/** Makes all pages of the view's process report their print dialogs, for which the browser sends no events. */
export function followPrinting(page: PageTarget): void {
  page.tell('Runtime.addBinding', { name: PRINT_BINDING, executionContextName: PRINT_WORLD });
  page.tell('Page.addScriptToEvaluateOnNewDocument', {
    source: `(${reportPrinting})(${PRINT_BINDING})`,
    worldName: PRINT_WORLD,
  });
}

export function readPrinting({ method, params }: BrowserEvent): 'beforeprint' | 'afterprint' | undefined {
  return method === 'Runtime.bindingCalled' && params.name === PRINT_BINDING ? params.payload : undefined;
}

/** Runs in the page, which receives only the source code of this function. */
function reportPrinting(tell: (text: string) => void): void {
  for (const type of ['beforeprint', 'afterprint']) {
    window.addEventListener(type, () => tell(type), true);
  }
}

// The parts of the DOM that the function uses: this module is compiled for the main process, without DOM types.
declare const window: {
  addEventListener(type: string, listener: () => void, isFirst: true): void;
};
