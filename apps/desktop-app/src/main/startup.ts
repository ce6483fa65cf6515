import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { followSystemLocale } from '@zolt/agent-runtime/i18n/main-texts';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type { AppConfig } from './config';
import { isHandoffLaunch } from './office/daemon-handoff';
import { buildId } from './system/build-id';
import { createMainWindow } from './system/main-window';
import { quitInOrder } from './system/quit';

/** Opens the window and starts the services behind it. */
export async function startApp(shell: DesktopShell, config: AppConfig): Promise<void> {
  const { app } = shell;
  followSystemLocale(app.locale);
  if (isHandoffLaunch(process.argv)) {
    const { runHandoffLaunch } = await import('./office/hand-off');
    return runHandoffLaunch(shell, config);
  }
  const mayEndOther = async (signal: AbortSignal) =>
    (await import('./system/ask-to-end-other')).askToEndOther(shell, signal);
  if (!(await app.requestSingleInstanceLock(mayEndOther))) {
    console.log('Zolt is already running. To use newer sources, close its window and start again.');
    return app.exit(0);
  }
  console.log(`[ZOLT] desktop-app starting (build ${buildId})`);
  const quit = quitInOrder(shell);

  const window = createMainWindow({
    shell,
    bridgeScript: readFileSync(join(app.appDir, 'window-bridge.js'), 'utf8'),
    platform: process.platform,
  });
  window.createWindow();
  app.on('second-instance', window.focus);
  app.on('activate', () => {
    if (!shell.windows.current()) window.createWindow();
  });

  // Imported only now, so that the services load while the browser starts.
  const { startServices } = await import('./start-services');
  await startServices({ shell, window, config, quit });
}
