import { join } from 'node:path';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { windowBackgroundColor } from './main-window';

/** Asks in a small window whether to end a running instance of the app that does not respond. */
export async function askToEndOther(shell: DesktopShell, signal: AbortSignal): Promise<boolean> {
  const window = shell.windows.create({
    width: 480,
    height: 320,
    minWidth: 360,
    minHeight: 240,
    title: 'Zolt',
    backgroundColor: windowBackgroundColor(shell, process.platform),
    bridgeScript: '',
  });
  const closed = new Promise<void>((resolve) => window.on('closed', resolve));
  try {
    await window.loadPage(join(shell.app.appDir, 'page', 'question.html'));
    const { button } = await shell.dialogs.showMessage(
      {
        kind: 'warning',
        message: mt('dialog.endOther.message'),
        detail: mt('dialog.endOther.detail'),
        buttons: [mt('dialog.endOther.confirm'), mt('shell.close')],
        defaultButton: 1,
        cancelButton: 1,
      },
      signal,
    );
    return button === 0;
  } catch (error) {
    console.error('[ZOLT] nobody could be asked about the app that does not answer:', error);
    return false;
  } finally {
    window.close();
    await closed;
  }
}
