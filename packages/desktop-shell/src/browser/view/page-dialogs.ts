import type { Unsubscribe } from '../../shell';
import type { BrowserEvent } from '../devtools-pipe';
import type { PageTarget } from '../page-target';
import { followPrinting, readPrinting } from './beside-page/print-dialog';
import type { FloodGate } from './flood-gate';

/** Handles the dialogs that a view's page opens, such as those of `alert`, `prompt` or `print`. They block the page. */
export interface PageDialogs {
  /** Makes all pages of this process report their print dialogs, for which the browser sends no events. */
  follow(page: PageTarget): void;
  onEvent(event: BrowserEvent): void;
  isOpen(): boolean;
  /** Whether the user is being asked to confirm that unsaved changes may be lost. */
  isLeaving(): boolean;
  /** Dismisses the open dialog if the app answers in place of the user. */
  answer(): void;
  /** See `ShellView`. */
  dismissDialogs(listener: (question: string) => void): Unsubscribe;
  /** Call this when the page's process has ended, which also closes its dialog. */
  forget(): void;
}

interface DialogsHost {
  /** Closes the open dialog as if the user had cancelled it. */
  dismiss(): void;
  /** A function, because the view replaces its flood gate. */
  floodGate(): FloodGate;
  /** Ends a page that opens dialogs without end. */
  stop(reason: string): void;
}

interface Dialog {
  type?: string;
  /** Undefined for dialogs that only the user can answer. */
  message?: string;
  /** The text that `prompt` puts into its field. */
  defaultPrompt?: string;
}

/** Events of the browser, and whether the page is about to load another page from then on. */
const NAVIGATION_EVENTS: Record<string, boolean> = {
  'Page.frameRequestedNavigation': true,
  'Page.frameStartedLoading': true,
  'Page.frameClearedScheduledNavigation': false,
  'Page.javascriptDialogClosed': false,
  'Page.frameStoppedLoading': false,
};

export function createPageDialogs({ dismiss, floodGate, stop }: DialogsHost): PageDialogs {
  let dialog: Dialog | undefined;
  /** Called with the text of each dialog while the app answers in place of the user. */
  let answerer: ((question: string) => void) | undefined;
  let isNavigating = false;

  function onOpened(opened: Dialog, floodReason: string): void {
    dialog = opened;
    if (floodGate().questionOpened()) stop(floodReason);
    else answer();
  }

  function answer(): void {
    if (!answerer || dialog?.message === undefined) return;
    answerer(dialog.message);
    dismiss();
  }

  function onClosed(input = ''): void {
    const isTyped = input !== '' && input !== dialog?.defaultPrompt;
    dialog = undefined;
    if (!isTyped) floodGate().questionClosed(); // dialogs with a typed answer do not count as a flood
  }

  return {
    follow: followPrinting,
    onEvent(event) {
      const { method, params } = event;
      const printing = readPrinting(event);
      if (printing === 'beforeprint') onOpened({}, 'It printed without end.');
      if (printing === 'afterprint') onClosed();
      if (method === 'Page.javascriptDialogClosed') onClosed(params.userInput);
      isNavigating = NAVIGATION_EVENTS[method] ?? isNavigating;
      if (method !== 'Page.javascriptDialogOpening') return;
      if (params.type !== 'beforeunload') onOpened(params, 'It asked questions without end.');
      // The window decides who answers. If the page is not navigating, the window is about to close, and only the user can
      // confirm that.
      else dialog = { type: params.type, ...(isNavigating && { message: params.type }) };
    },
    isOpen: () => dialog !== undefined,
    isLeaving: () => dialog?.type === 'beforeunload',
    answer,
    dismissDialogs(listener) {
      answerer = listener;
      answer();
      return () => {
        answerer = undefined;
      };
    },
    forget() {
      dialog = undefined;
    },
  };
}
