import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setMainLocale } from '@zolt/agent-runtime/i18n';
import { listBackgroundShells, onBackgroundShellsChanged } from '@zolt/agent-runtime/tools/background-shells';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { createCardBrokers } from './card-brokers';
import type { AppConfig } from './config';
import { createHostAssembly } from './host-assembly';
import { appMessages, appRequests } from './ipc-app';
import { chatRequests } from './ipc-chat';
import { registerIpcHandlers } from './ipc-handlers';
import { createMainWindow } from './main-window';
import { readProjectFile } from './project-file';
import { quitInOrder } from './quit';
import { createSession } from './session';
import { createSessionState } from './session-state';

/** Brings up everything that the page relies on, and then its window. */
export async function startApp(shell: DesktopShell, config: AppConfig): Promise<void> {
  const { app } = shell;
  if (!(await app.requestSingleInstanceLock())) return app.exit(0);
  quitInOrder(app);

  const state = createSessionState();
  const window = createMainWindow({
    shell,
    bridgeScript: readFileSync(join(app.appDir, 'window-bridge.js'), 'utf8'),
    platform: process.platform,
  });
  const { sendToRenderer } = window;
  app.on('second-instance', window.focus);
  setMainLocale(app.locale.toLowerCase().startsWith('ko') ? 'ko' : 'en');

  const brokers = createCardBrokers({
    sendToRenderer,
    readProjectFile: (path) => readProjectFile(state.currentWorkspaceRoot, path),
  });
  const services = { state, config, brokers, sendToRenderer, userDataDir: app.userDataDir };
  const hosts = createHostAssembly({ ...services, appVersion: app.version });
  const session = createSession({ ...services, hosts });
  registerIpcHandlers(
    shell,
    { ...chatRequests({ ...services, session }), ...appRequests(shell, state) },
    appMessages(shell, window),
  );
  onBackgroundShellsChanged(() => sendToRenderer('BACKGROUND_SHELLS_CHANGED', listBackgroundShells()));

  await session.initAuth();
  window.createWindow();
  app.on('activate', () => {
    if (!shell.windows.current()) window.createWindow();
  });
}
