import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { stopDevPreview } from '@zolt/agent-runtime/dev-preview';
import { setMainLocale } from '@zolt/agent-runtime/i18n';
import { LOCAL_SERVER_PORT } from '@zolt/agent-runtime/local-server';
import { createMcpServers } from '@zolt/agent-runtime/mcp/start';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import { resolveSkillsDir, setBundledSkillsDir } from '@zolt/agent-runtime/skills/active-skills';
import { stopStaticPreview } from '@zolt/agent-runtime/static-preview';
import { createSyncHost } from '@zolt/agent-runtime/sync-host';
import {
  endAllCommands,
  listBackgroundShells,
  onBackgroundShellsChanged,
} from '@zolt/agent-runtime/tools/background-shells';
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
import { officeHandlers } from './ipc-office';
import { previewHandlers } from './ipc-preview';
import { projectHandlers } from './ipc-project';
import { confirmPairing } from './office/confirm-pairing';
import { rememberWorkspace } from './office/daemon-handoff';
import { takeOverFromDaemon } from './office/daemon-takeover';
import { handOffOffice } from './office/hand-off';
import { createOffice } from './office/office';
import { createPreviewView } from './preview/preview-view';
import { createWorkspaceWatcher } from './projects/workspace-watcher';
import { createProjectSkills } from './skills/project-skills';
import { installAppMenu } from './system/app-menu';
import type { MainWindow } from './system/main-window';
import { createOpenAtLogin } from './system/open-at-login';
import { readProjectFile } from './system/project-file';
import type { QuitOrder } from './system/quit';
import { resolveConflict } from './system/resolve-conflict';
import { setupAutoUpdater } from './system/updater';
import { openWebAddress } from './system/web-address';

export interface ServicesOptions {
  shell: DesktopShell;
  window: MainWindow;
  config: AppConfig;
  quit: QuitOrder;
  /** Serves paired web pages only, until the app itself wants to. */
  isDaemon?: boolean;
}

/** Brings up everything that the page relies on, shows the page, and signs in. */
export async function startServices(options: ServicesOptions): Promise<void> {
  const { shell, window, config, quit, isDaemon = false } = options;
  setMainLocale(shell.app.locale.toLowerCase().startsWith('ko') ? 'ko' : 'en');
  const { tellPage } = window;
  const sendToRenderer: SendToRenderer = (key, ...payload) => {
    window.sendToRenderer(key, ...payload);
    office.mirror(key, ...payload);
  };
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
    onActiveProjectChanged(project) {
      const { folderPath = null, projectId = null } = project ?? {};
      if (!isDaemon) rememberWorkspace(userDataDir, folderPath);
      return replacement.swapAgentWorkspace(folderPath, { projectId });
    },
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
  const tokens = createTokenStore(shell);
  const session = createSession({
    ...shared,
    assembly,
    tokens,
    forgetPairings: () => office.forgetPairings(),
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
  const skills = createProjectSkills({ ...shared, shell, replacement });
  const openAtLogin = createOpenAtLogin(shell, platform);
  const office = createOffice({
    ...shared,
    navigation,
    skills: skills.officeSkills,
    tokens,
    appVersion,
    confirmPairing: (request) => confirmPairing(shell, openAtLogin, request),
    ...(isDaemon && { daemon: { onStepAside: shell.app.quit } }),
  });
  const updater = setupAutoUpdater(shell, tellPage, platform);
  const installMenu = () => installAppMenu({ shell, config, platform, tellPage });
  installMenu();

  serveChannels(shell.ipc, chatHandlers({ ...shared, session, navigation }));
  serveChannels(shell.ipc, appHandlers({ ...shared, shell, mcp, updater, installMenu }));
  serveChannels(shell.ipc, projectHandlers({ ...shared, shell, replacement }));
  serveChannels(shell.ipc, previewHandlers(hosts, preview));
  serveChannels(shell.ipc, sync.ipcHandlers);
  serveChannels(shell.ipc, skills.handlers);
  serveChannels(shell.ipc, officeHandlers(office, openAtLogin));
  onBackgroundShellsChanged(() => sendToRenderer('BACKGROUND_SHELLS_CHANGED', listBackgroundShells()));

  quit.beforeExit(endAllCommands);
  // Otherwise the agents would go on by themselves when their commands end with the app.
  quit.beforeExit(() =>
    hosts.stopEveryAgentHost({ denial: 'The app was closed.', cardReason: 'turn_cancelled' }),
  );
  quit.beforeExit(sync.stopBackgroundJobs);
  quit.beforeExit(stopDevPreview);
  quit.beforeExit(stopStaticPreview);
  if (isDaemon) {
    quit.finallyDo(office.close); // the app waits for it before it opens what is stored
  } else {
    quit.beforeExit(office.close);
    quit.finallyDo(handOff);
  }

  async function handOff(): Promise<void> {
    const result = handOffOffice(shell, {
      workspaceRoot: sync.getActiveProject()?.folderPath ?? null,
      token: state.currentAccount?.token ?? null,
      officeToken: await office.officeToken(),
      keepRunning: openAtLogin.isOpenAtLogin(),
    });
    console.log(
      result.started
        ? '[ZOLT] 창을 닫아도 웹 사무실은 계속 쓸 수 있게 데몬에 넘겼습니다.'
        : `[ZOLT] 데몬에 넘기지 않았습니다 (${result.reason}).`,
    );
  }

  shell.windows.current()?.on('loaded', () => void startToolServers(mcp, { ...shared, replacement }));

  openAtLogin.repairLaunchAgentIfStale();
  if (!isDaemon) await takeOverFromDaemon(config.officePort ?? LOCAL_SERVER_PORT);
  const signedIn = session.initAuth();
  window.showPage(); // it waits to hear who is signed in
  await signedIn;
  await office.startOfficeServer();
}
