import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setMainLocale } from '@zolt/agent-runtime/i18n';
import { createMcpServers } from '@zolt/agent-runtime/mcp/start';
import { resolveSkillsDir, setBundledSkillsDir } from '@zolt/agent-runtime/skills/active-skills';
import { createSyncHost } from '@zolt/agent-runtime/sync-host';
import { listBackgroundShells, onBackgroundShellsChanged } from '@zolt/agent-runtime/tools/background-shells';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { createSession } from './accounts/session';
import { createSessionState } from './accounts/session-state';
import { performSignInFlow } from './accounts/sign-in';
import { createTokenStore } from './accounts/token-store';
import { createCardBrokers } from './cards/card-brokers';
import type { AppConfig } from './config';
import { confirmDelete } from './conversations/confirm-delete';
import { createConversationNavigation } from './conversations/conversation-navigation';
import { createHostAssembly } from './hosts/host-assembly';
import { createHostManager } from './hosts/host-manager';
import { createHostReplacement } from './hosts/host-replacement';
import { createHostToolsFactory } from './hosts/host-tools';
import { createHostTransitions } from './hosts/host-transitions';
import { startToolServers } from './hosts/tool-servers';
import { appHandlers } from './ipc-app';
import { chatHandlers } from './ipc-chat';
import { serveChannels } from './ipc-handlers';
import { previewHandlers } from './ipc-preview';
import { projectHandlers } from './ipc-project';
import { createPreviewView } from './preview/preview-view';
import { createWorkspaceWatcher } from './projects/workspace-watcher';
import { createProjectSkills } from './skills/project-skills';
import { installAppMenu } from './system/app-menu';
import type { MainWindow } from './system/main-window';
import { readProjectFile } from './system/project-file';
import { resolveConflict } from './system/resolve-conflict';
import { setupAutoUpdater } from './system/updater';
import { openWebAddress } from './system/web-address';

/** Brings up everything that the page relies on, shows the page, and signs in. */
export async function startServices(
  shell: DesktopShell,
  window: MainWindow,
  config: AppConfig,
): Promise<void> {
  setMainLocale(shell.app.locale.toLowerCase().startsWith('ko') ? 'ko' : 'en');
  const { sendToRenderer, tellPage } = window;
  const { userDataDir, version: appVersion } = shell.app;
  setBundledSkillsDir(resolveSkillsDir(shell.app.resourcesDir, shell.app.appDir));
  const state = createSessionState();
  const transitions = createHostTransitions(state);
  const brokers = createCardBrokers({
    sendToRenderer,
    readProjectFile: (path) => readProjectFile(hosts.currentWorkspaceRoot, path),
  });
  const { watchWorkspace } = createWorkspaceWatcher(() => sendToRenderer('WORKSPACE_FILES_CHANGED'));
  const hosts = createHostManager(brokers, watchWorkspace);
  const sync = createSyncHost({
    baseUrl: config.webUrl,
    appsHostDomain: config.appsHostDomain,
    initialToken: null,
    userDataDir,
    isSessionReady: () => state.getAuthState().signedIn,
    resolveConflict: (conflict) => resolveConflict(shell, conflict),
    sendToRenderer,
    ...(config.syncQuietMs !== undefined && { quietMs: config.syncQuietMs }),
    onActiveProjectChanged: (project) =>
      replacement.swapAgentWorkspace(project?.folderPath ?? null, { projectId: project?.projectId ?? null }),
  });
  const mcp = createMcpServers(userDataDir);
  const preview = createPreviewView({
    getWindow: shell.windows.current,
    readBridgeScript: () => readFileSync(join(shell.app.appDir, 'preview-bridge.js'), 'utf8'),
    tellPage,
    openOutside: (url) => void openWebAddress(shell, url),
  });
  const shared = { state, transitions, brokers, hosts, sync, config, sendToRenderer, userDataDir };
  const pageLoaded = new Promise<void>((resolve) => {
    shell.windows.current()?.on('loaded', resolve);
  });
  const assembly = createHostAssembly({
    ...shared,
    pageLoaded,
    createHostTools: createHostToolsFactory({ ...shared, tiers: config.tiers, mcp, preview }),
    appVersion,
  });
  const replacement = createHostReplacement({ ...shared, assembly });
  const session = createSession({
    ...shared,
    assembly,
    tokens: createTokenStore(shell),
    signInWithBrowser: () =>
      performSignInFlow({ signInUrl: config.signInUrl, openUrl: shell.outside.openUrl }),
    focusWindow: window.focus,
  });
  const navigation = createConversationNavigation({
    ...shared,
    assembly,
    confirmDelete: () => confirmDelete(shell),
  });

  const { platform } = process;
  const updater = setupAutoUpdater(shell, tellPage, platform);
  const installMenu = () => installAppMenu({ shell, config, platform, tellPage });
  installMenu();

  serveChannels(shell.ipc, chatHandlers({ ...shared, session, navigation }));
  serveChannels(shell.ipc, appHandlers({ ...shared, shell, mcp, updater, installMenu }));
  serveChannels(shell.ipc, projectHandlers({ ...shared, shell, replacement }));
  serveChannels(shell.ipc, previewHandlers(hosts, preview));
  serveChannels(shell.ipc, sync.ipcHandlers);
  serveChannels(shell.ipc, createProjectSkills({ ...shared, shell, replacement }).handlers);
  onBackgroundShellsChanged(() => sendToRenderer('BACKGROUND_SHELLS_CHANGED', listBackgroundShells()));
  // Otherwise the agents would go on by themselves when their commands end with the app.
  shell.app.on('before-quit', () => {
    sync.stopBackgroundJobs();
    void hosts.stopEveryAgentHost({ denial: 'The app was closed.', cardReason: 'turn_cancelled' });
  });

  shell.windows.current()?.on('loaded', () => void startToolServers(mcp, { ...shared, replacement }));

  const signedIn = session.initAuth();
  window.showPage(); // it waits to hear who is signed in
  await signedIn;
}
