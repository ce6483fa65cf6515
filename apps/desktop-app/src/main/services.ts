import { listBackgroundShells, onBackgroundShellsChanged } from '@zolt/agent-runtime/tools/background-shells';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { createSession } from './accounts/session';
import { createSessionState } from './accounts/session-state';
import { createCardBrokers } from './cards/card-brokers';
import type { AppConfig } from './config';
import { createHostAssembly } from './hosts/host-assembly';
import { createHostManager } from './hosts/host-manager';
import { appMessages, appRequests } from './ipc-app';
import { chatRequests } from './ipc-chat';
import { registerIpcHandlers } from './ipc-handlers';
import type { MainWindow } from './system/main-window';
import { readProjectFile } from './system/project-file';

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
    readProjectFile: (path) => readProjectFile(hosts.currentWorkspaceRoot, path),
  });
  const hosts = createHostManager(brokers);
  const services = { state, hosts, config, brokers, sendToRenderer, userDataDir: shell.app.userDataDir };
  const assembly = createHostAssembly({ ...services, appVersion: shell.app.version });
  const session = createSession({ ...services, assembly });
  registerIpcHandlers(
    shell,
    { ...chatRequests({ ...services, session }), ...appRequests(shell, hosts) },
    appMessages(shell),
  );
  onBackgroundShellsChanged(() => sendToRenderer('BACKGROUND_SHELLS_CHANGED', listBackgroundShells()));
  // Otherwise the agent would go on by itself when its command ends with the app.
  shell.app.on('before-quit', () => void hosts.front?.host.cancelTurnAndWait());

  const signedIn = session.initAuth();
  window.showPage(); // it waits to hear who is signed in
  await signedIn;
}
