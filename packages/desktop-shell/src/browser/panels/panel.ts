/** Something that the shell draws over the window's page, and the person answers. */
export interface Panel {
  /** The content of a form; its buttons answer with their value. */
  html: string;
  css: string;
  /** Where the panel opens; in the middle without it. A click beside such a panel closes it. */
  at?: { x: number; y: number };
  /** See `MessageBox`. */
  isAwaited?: boolean;
}

export interface PanelAnswer {
  /** The value of the button; empty when the panel was dismissed. */
  button: string;
  /** What was entered into the named fields. A checkbox that is not ticked is left out. */
  fields: Record<string, string>;
}

// The texts of these functions travel to the page.

/**
 * Shows a panel, in place of the one before, and waits for the answer. The panel stays until it is removed. Clicks in a
 * view have to be told: its page can keep the focus from following them.
 */
export function showPanel(
  { html, css, at, isAwaited }: Panel,
  isClickingInView: boolean,
): Promise<PanelAnswer> {
  const PANEL_ID = 'desktop-shell-panel';
  const PAUSE_MS = 700;
  const LONGEST_WAIT_MS = 2_000;

  function addDialog(): PageElement {
    const host = document.createElement('div');
    host.id = PANEL_ID;
    document.documentElement.append(host);
    const root = host.attachShadow({ mode: 'open' });
    root.innerHTML = '<dialog><form method="dialog"></form></dialog>';
    return host;
  }

  /** The rest of a double click would press what comes in place of the panel, or lies beneath it. */
  function ignoreRestOfClick(): void {
    const drop = (event: PageEvent) => {
      if (event.detail <= 1) return;
      event.preventDefault();
      event.stopPropagation();
    };
    window.addEventListener('click', drop, true);
    setTimeout(() => window.removeEventListener('click', drop, true), PAUSE_MS); // who goes on pressing means it
  }

  /** The rest of what the person was writing or playing when the panel came is no answer: it ends with a pause. */
  function ignoreRest(event: PageEvent, longestMs = Number.POSITIVE_INFINITY): boolean {
    const isRest = event.timeStamp < Math.min(lastRestAt + PAUSE_MS, shownAt + longestMs);
    lastRestAt = isRest ? event.timeStamp : Number.NEGATIVE_INFINITY;
    if (isRest) event.preventDefault();
    return isRest;
  }

  const holder = document.activeElement;
  const isInView = isClickingInView || holder?.tagName === 'IFRAME';
  const isBusy = !at && !isAwaited && (isInView || Boolean(holder?.value)); // whoever opens a menu is waiting for it
  const shownAt = performance.now();
  let lastRestAt = isBusy ? shownAt : Number.NEGATIVE_INFINITY;
  const longestClicksMs = isClickingInView ? LONGEST_WAIT_MS : PAUSE_MS; // only a game is clicked on and on
  const host = document.getElementById(PANEL_ID) ?? addDialog();
  const root = host.shadowRoot;
  root.querySelector('dialog').dispatchEvent(new Event('cancel', { cancelable: true })); // nobody answers the former one
  const styles = new CSSStyleSheet();
  styles.replaceSync(css);
  root.adoptedStyleSheets = [styles];
  const dialog = root.querySelector('dialog');
  const form = root.querySelector('form');
  form.innerHTML = html;
  dialog.ariaLabel = form.querySelector('h1')?.textContent ?? null;
  if (!dialog.open) dialog.showModal();
  dialog.tabIndex = -1;
  // Whoever was busy may go on without a look: no key may press a button before they have gone there.
  if (isBusy) dialog.focus();
  else (form.querySelector('[autofocus]') ?? form.querySelector('button'))?.focus();
  if (at) {
    const x = Math.max(0, Math.min(at.x, window.innerWidth - dialog.offsetWidth));
    const y = Math.max(0, Math.min(at.y, window.innerHeight - dialog.offsetHeight));
    Object.assign(dialog.style, { margin: '0', left: `${x}px`, top: `${y}px` });
  }

  return new Promise((resolve) => {
    const answer = (button: string) => {
      ignoreRestOfClick();
      resolve({ button, fields: Object.fromEntries(new FormData(form)) });
    };
    form.onsubmit = (event) => {
      event.preventDefault();
      answer(event.submitter?.value ?? '');
    };
    dialog.oncancel = (event) => {
      event.preventDefault();
      answer('');
    };
    dialog.onclick = (event) => {
      if (!ignoreRest(event, longestClicksMs) && at && event.target === dialog) answer('');
    };
    dialog.onkeydown = (event) => {
      if (ignoreRest(event)) return;
      const isLetter = event.key.length === 1 && event.key !== ' ';
      if (isLetter && event.target.tagName === 'BUTTON') dialog.focus();
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      const items = [...form.querySelectorAll('.item')];
      if (!step || items.length === 0) return;
      event.preventDefault();
      const next = items.indexOf(root.activeElement) + step;
      items[(next + items.length) % items.length]?.focus();
    };
  });
}

/** Gives the focus back to where it was before the panel. */
export function removePanel(): void {
  const host = document.getElementById('desktop-shell-panel');
  if (!host) return;
  const dialog = host.shadowRoot.querySelector('dialog');
  dialog.dispatchEvent(new Event('cancel', { cancelable: true }));
  dialog.close();
  host.remove();
  const holder = document.activeElement;
  if (!holder || !('selectionStart' in holder)) return;
  holder.blur(); // after a press in the panel, a field has its focus back without its caret, and takes no text
  holder.focus();
}

// What these functions use of the page; this module is compiled for the main process, which knows no pages.
interface PageElement {
  id: string;
  innerHTML: string;
  textContent: string;
  ariaLabel: string | null;
  style: object;
  offsetWidth: number;
  offsetHeight: number;
  shadowRoot: PageRoot;
  append(element: PageElement): void;
  attachShadow(options: { mode: 'open' }): PageRoot;
  tabIndex: number;
  tagName: string;
  focus(): void;
  remove(): void;
}

interface PageRoot {
  innerHTML: string;
  adoptedStyleSheets: unknown[];
  activeElement: PageElement;
  querySelector(tag: 'dialog'): PageDialog;
  querySelector(tag: 'form'): PageForm;
}

interface PageDialog extends PageElement {
  open: boolean;
  showModal(): void;
  close(): void;
  dispatchEvent(event: Event): void;
  oncancel: (event: PageEvent) => void;
  onclick: (event: PageEvent) => void;
  onkeydown: (event: PageEvent) => void;
}

interface PageForm extends PageElement {
  onsubmit: (event: PageEvent) => void;
  querySelector(selector: string): PageElement | null;
  querySelectorAll(selector: string): Iterable<PageElement>;
}

interface PageEvent {
  key: string;
  timeStamp: number;
  /** The how manieth click in a row it is. */
  detail: number;
  target: PageElement;
  submitter: { value: string } | null;
  preventDefault(): void;
  stopPropagation(): void;
}

declare const window: {
  innerWidth: number;
  innerHeight: number;
} & Record<
  'addEventListener' | 'removeEventListener',
  (type: 'click', listener: (event: PageEvent) => void, isFirst: true) => void
>;
declare const document: {
  activeElement: { tagName: string; value?: unknown; blur(): void; focus(): void } | null;
  documentElement: PageElement;
  createElement(tag: string): PageElement;
  getElementById(id: string): PageElement | null;
};
declare const CSSStyleSheet: new () => { replaceSync(css: string): void };
declare const FormData: new (form: PageForm) => Iterable<[string, string]>;
