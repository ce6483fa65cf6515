import type { ShellLook } from '../../look';
import type { MessageBox, MessageBoxAnswer, ShellDialogs } from '../../shell';
import { folderPickerProgram, messageBoxProgram, runDialog } from '../../system/system-dialogs';
import { browseFolders } from './folder-browser';
import { messageBoxHtml, panelCss } from './panel-html';
import type { AskPerson, PanelQueue } from './panel-queue';

export interface DialogOptions {
  panels: PanelQueue;
  look: ShellLook;
  hasWindow(): boolean;
  /** Whether the user can see windows of other programs on this computer's screen. */
  hasScreen: boolean;
}

/**
 * Shows message boxes inside the window, so that they cannot end up behind it. Folders are picked in the system's own
 * dialog, if there is one.
 */
export function createDialogs({ panels, look, hasWindow, hasScreen }: DialogOptions): ShellDialogs {
  const css = () => panelCss(look);

  function askMessage(ask: AskPerson, box: MessageBox): Promise<MessageBoxAnswer> {
    const { isAwaited = false } = box;
    return ask({ html: messageBoxHtml(box), css: css(), isAwaited }).then(({ button, fields }) => ({
      button: button === '' ? (box.cancelButton ?? null) : Number(button),
      isChecked: 'checkbox' in fields,
    }));
  }

  async function showWithoutWindow(box: MessageBox, signal?: AbortSignal): Promise<MessageBoxAnswer> {
    const program = hasScreen && messageBoxProgram(box);
    const label = program ? await runDialog(program, signal).catch(() => null) : null;
    const button = label === null ? (box.cancelButton ?? null) : box.buttons.indexOf(label);
    return { button, isChecked: false };
  }

  /** Opens the system's folder picker, and a box over the page. Cancelling the box closes the picker. */
  async function pickInSystemDialog(ask: AskPerson, title: string): Promise<string | null> {
    const program = folderPickerProgram({ title });
    if (!program) throw new Error('The system has no folder picker.');
    const cancellation = new AbortController();
    const cancelBox = {
      kind: 'question',
      message: title,
      detail: look.textOf('folder.elsewhere'),
      buttons: [look.textOf('cancel')],
      defaultButton: 0,
      cancelButton: 0,
    } as const;
    void askMessage(ask, cancelBox).then(() => cancellation.abort());
    return runDialog(program, cancellation.signal);
  }

  return {
    showMessage: (box, signal) =>
      hasWindow() ? panels.settle((ask) => askMessage(ask, box), signal) : showWithoutWindow(box, signal),
    pickFolder: (picker) =>
      panels.settle(async (ask) => {
        const browse = () => browseFolders(ask, picker, look);
        return hasScreen ? pickInSystemDialog(ask, picker.title).catch(browse) : browse();
      }),
  };
}
