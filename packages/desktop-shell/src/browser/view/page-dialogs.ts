import type { Unsubscribe } from '../../shell';
import type { BrowserEvent } from '../devtools-pipe';
import type { PageTarget } from '../page-target';
import { followPrinting, readPrinting } from './beside-page/print-dialog';
import type { FloodGate } from './flood-gate';

/** The dialogs that a view's page opens by `alert`, `confirm`, `prompt` or `print`. While one is open, the page is blocked. */
export interface PageDialogs {
  /** Makes all pages of this process report their print dialogs: the browser does not. */
  follow(page: PageTarget): void;
  onEvent(event: BrowserEvent): void;
  isOpen(): boolean;
  /** See `ShellView`. */
  answerQuestions(listener: (question: string) => void): Unsubscribe;
  /** The page's process has ended, and its dialog with it. */
  forget(): void;
}

interface DialogsHost {
  /** Closes the open dialog as if the person had said no. */
  dismiss(): void;
  /** A function, since the view replaces its gate. */
  floodGate(): FloodGate;
  /** Ends a page that opens dialogs without end. */
  stop(reason: string): void;
}

interface Dialog {
  /** None for a print dialog. */
  message?: string;
  /** The text that `prompt` puts into its field. */
  defaultPrompt?: string;
}

export function createPageDialogs({ dismiss, floodGate, stop }: DialogsHost): PageDialogs {
  let dialog: Dialog | undefined;
  /** Set while the app answers in place of the person. */
  let answerer: ((question: string) => void) | undefined;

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
    if (!isTyped) floodGate().questionClosed(); // whoever types an answer wants the next question
  }

  return {
    follow: followPrinting,
    onEvent(event) {
      const { method, params } = event;
      const printing = readPrinting(event);
      if (printing === 'beforeprint') onOpened({}, 'It printed without end.');
      if (printing === 'afterprint') onClosed();
      if (method === 'Page.javascriptDialogClosed') onClosed(params.userInput);
      // The view itself answers whether its page may be left.
      if (method === 'Page.javascriptDialogOpening' && params.type !== 'beforeunload') {
        onOpened(params, 'It asked questions without end.');
      }
    },
    isOpen: () => dialog !== undefined,
    answerQuestions(listener) {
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
