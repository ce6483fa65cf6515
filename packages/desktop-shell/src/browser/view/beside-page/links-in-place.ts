/**
 * Has links and forms that ask for the whole window open in the view's own page, which is all that it has of one. Its
 * text travels to the page.
 */
export function keepLinksInPlace(): void {
  if (window.parent !== window.top) return; // a frame of the page, which may lead the page itself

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

// What it uses of the page; this module is compiled for the main process, which knows no pages.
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
