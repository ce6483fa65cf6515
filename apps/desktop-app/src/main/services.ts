import { listBackgroundShells, onBackgroundShellsChanged } from '@zolt/agent-runtime/tools/background-shells';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { createCardBrokers } from './card-brokers';
import type { AppConfig } from './config';
import { createHostAssembly } from './host-assembly';
import { appMessages, appRequests } from './ipc-app';
import { chatRequests } from './ipc-chat';
import { registerIpcHandlers } from './ipc-handlers';
import type { MainWindow } from './main-window';
import { readProjectFile } from './project-file';
import { createSession } from './session';
import { createSessionState } from './session-state';

/** Brings up everything that the page relies on, shows the page, and signs in. */
export async function startServices(
  shell: DesktopShell,
  window: MainWindow,
  config: AppConfig,
): Promise<void> {
  const { sendToRenderer } = window;
  const state = createSessionState();
  const brokers = createCardBrokers({
    sendToRenderer,
    readProjectFile: (path) => readProjectFile(state.currentWorkspaceRoot, path),
  });
  const services = { state, config, brokers, sendToRenderer, userDataDir: shell.app.userDataDir };
  const hosts = createHostAssembly({ ...services, appVersion: shell.app.version });
  const session = createSession({ ...services, hosts });
  registerIpcHandlers(
    shell,
    { ...chatRequests({ ...services, session }), ...appRequests(shell, state) },
    appMessages(shell),
  );
  onBackgroundShellsChanged(() => sendToRenderer('BACKGROUND_SHELLS_CHANGED', listBackgroundShells()));
  // Otherwise the agent would go on by itself when its command ends with the app.
  shell.app.on('before-quit', () => void state.agentHost?.cancelTurnAndWait());

  const signedIn = session.initAuth();
  window.showPage(); // it waits to hear who is signed in
  await signedIn;
}
