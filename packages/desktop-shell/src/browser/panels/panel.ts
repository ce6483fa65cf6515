/** A dialog or menu that the shell shows over the window's page. */
export interface Panel {
  /** Content of a form. The answer contains the value of the button that was pressed. */
  html: string;
  css: string;
  /** Position of a menu, which closes on a click outside. Without it, the panel opens in the centre. */
  at?: { x: number; y: number };
  /** See `MessageBox`. */
  isAwaited?: boolean;
}

export interface PanelAnswer {
  /** Value of the button that was pressed. Empty if the panel was dismissed. */
  button: string;
  /** Values of the form's fields by name. Unchecked checkboxes are left out. */
  fields: Record<string, string>;
}

// These functions run in the page, which receives only their source code.

/**
 * Shows a panel in place of the previous one, and waits for the answer. The panel stays open until `removePanel`. The
 * focus alone does not show whether the user is clicking in a view, hence `isClickingInView`: a view's page can keep
 * clicks from moving the focus.
 */
export function showPanel(
  { html, css, at, isAwaited }: Panel,
  isClickingInView: boolean,
): Promise<PanelAnswer> {
  const PANEL_ID = 'desktop-shell-panel';
  const PAUSE_MS = 700;
  const GAME_CLICKS_LIMIT_MS = 2_000;

  function addDialog(): PageElement {
    const host = document.createElement('div');
    host.id = PANEL_ID;
    document.documentElement.append(host);
    const root = host.attachShadow({ mode: 'open' });
    root.innerHTML = '<dialog><form method="dialog"></form></dialog>';
    return host;
  }

  /** Ignores the rest of a double click, which would hit the next panel or the page beneath. */
  function ignoreDoubleClick(): void {
    const drop = (event: PageEvent) => {
      if (event.detail <= 1) return;
      event.preventDefault();
      event.stopPropagation();
    };
    window.addEventListener('click', drop, true);
    setTimeout(() => window.removeEventListener('click', drop, true), PAUSE_MS); // later clicks are deliberate
  }

  /**
   * If the user was typing or playing when the panel opened, ignores input until the first pause, or until the panel has
   * been open for `limitMs`: such input is still meant for the page. Returns whether the event was ignored.
   */
  function ignoreStrayInput(event: PageEvent, limitMs = Number.POSITIVE_INFINITY): boolean {
    const isStray = event.timeStamp < Math.min(lastStrayAt + PAUSE_MS, shownAt + limitMs);
    lastStrayAt = isStray ? event.timeStamp : Number.NEGATIVE_INFINITY;
    if (isStray) event.preventDefault();
    return isStray;
  }

  const focused = document.activeElement;
  const isInView = isClickingInView || focused?.tagName === 'IFRAME';
  // The user expects menus and `isAwaited` boxes, so these accept input at once.
  const isBusy = !at && !isAwaited && (isInView || Boolean(focused?.value));
  const shownAt = performance.now();
  let lastStrayAt = isBusy ? shownAt : Number.NEGATIVE_INFINITY;
  // In a game, clicks that are meant for the page can go on for longer.
  const strayClicksLimitMs = isClickingInView ? GAME_CLICKS_LIMIT_MS : PAUSE_MS;
  const host = document.getElementById(PANEL_ID) ?? addDialog();
  const root = host.shadowRoot;
  root.querySelector('dialog').dispatchEvent(new Event('cancel', { cancelable: true })); // dismisses the previous panel
  const styles = new CSSStyleSheet();
  styles.replaceSync(css);
  root.adoptedStyleSheets = [styles];
  const dialog = root.querySelector('dialog');
  const form = root.querySelector('form');
  form.innerHTML = html;
  dialog.ariaLabel = form.querySelector('h1')?.textContent ?? null;
  if (!dialog.open) dialog.showModal();
  dialog.tabIndex = -1;
  // A busy user may go on typing without looking. With the focus on the dialog itself, no key presses a button.
  if (isBusy) dialog.focus();
  else (form.querySelector('[autofocus]') ?? form.querySelector('button'))?.focus();
  if (at) {
    const x = Math.max(0, Math.min(at.x, window.innerWidth - dialog.offsetWidth));
    const y = Math.max(0, Math.min(at.y, window.innerHeight - dialog.offsetHeight));
    Object.assign(dialog.style, { margin: '0', left: `${x}px`, top: `${y}px` });
  }

  return new Promise((resolve) => {
    const answer = (button: string) => {
      ignoreDoubleClick();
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
      if (!ignoreStrayInput(event, strayClicksLimitMs) && at && event.target === dialog) answer('');
    };
    dialog.onkeydown = (event) => {
      if (ignoreStrayInput(event)) return;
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

/** Closes the panel, and returns the focus to where it was before. */
export function removePanel(): void {
  const host = document.getElementById('desktop-shell-panel');
  if (!host) return;
  const dialog = host.shadowRoot.querySelector('dialog');
  dialog.dispatchEvent(new Event('cancel', { cancelable: true }));
  dialog.close();
  host.remove();
  const focused = document.activeElement;
  if (!focused || !('selectionStart' in focused)) return;
  focused.blur(); // otherwise, after a click in the panel, a text field has the focus but ignores typing
  focused.focus();
}

// The parts of the DOM that these functions use: this module is compiled for the main process, without DOM types.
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
  /** Number of clicks in quick succession, such as 2 for a double click. */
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
