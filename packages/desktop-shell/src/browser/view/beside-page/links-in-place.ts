/**
 * Opens links and forms with the target `_top` or `_parent` in the view, as if the view were the whole window. Runs in
 * the page, which receives only the source code of this function.
 */
export function keepLinksInPlace(): void {
  if (window.parent !== window.top) return; // a frame inside the page may navigate the page

  function redirect(element: PageElement | null | undefined, attribute: string): void {
    const base = document.querySelector('base[target]')?.getAttribute('target');
    const target = element?.getAttribute(attribute) ?? base ?? '';
    if (/^_(top|parent)$/i.test(target)) element?.setAttribute(attribute, '_self');
  }

  window.addEventListener(
    'click',
    (event) => {
      const link = event.composedPath().find(({ localName }) => localName === 'a' || localName === 'area');
      redirect(link, 'target');
    },
    true,
  );
  window.addEventListener(
    'submit',
    ({ target, submitter }) => {
      redirect(target, 'target');
      if (submitter?.getAttribute('formtarget')) redirect(submitter, 'formtarget');
    },
    true,
  );
}

// The parts of the DOM that the function uses: this module is compiled for the main process, without DOM types.
interface PageElement {
  localName?: string;
  getAttribute(name: string): string | null;
  setAttribute(name: string, value: string): void;
}

interface PageEvent {
  target: PageElement | null;
  submitter?: PageElement | null;
  composedPath(): PageElement[];
}

declare const window: {
  parent: unknown;
  top: unknown;
  addEventListener(type: 'click' | 'submit', listener: (event: PageEvent) => void, isFirst: true): void;
};
declare const document: { querySelector(selector: string): PageElement | null };
