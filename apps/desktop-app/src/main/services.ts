import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createMcpServers } from '@zolt/agent-runtime/mcp/start';
import { setProjectPorts } from '@zolt/agent-runtime/preview/project-ports';
import { isServedByProject } from '@zolt/agent-runtime/preview/project-server';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import { createSyncHost } from '@zolt/agent-runtime/sync/sync-host';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { freeRootPath } from './accounts/project-folders';
import { createSession } from './accounts/session';
import { createSessionState } from './accounts/session-state';
import { performSignInFlow } from './accounts/sign-in';
import { openStores } from './accounts/stores';
import { createTokenStore } from './accounts/token-store';
import { createCardBrokers } from './cards/card-brokers';
import type { AppConfig } from './config';
import { createCloudList } from './conversations/cloud-list';
import { confirmDelete } from './conversations/confirm-delete';
import { createConversationNavigation } from './conversations/conversation-navigation';
import { createConversationNews } from './conversations/conversation-news';
import { createHostAssembly } from './hosts/host-assembly';
import { createHostManager } from './hosts/host-manager';
import { createHostReplacement } from './hosts/host-replacement';
import { createHostToolsFactory } from './hosts/host-tools';
import { createHostTransitions } from './hosts/host-transitions';
import { createLearning } from './learning/learning';
import { confirmPairing } from './office/confirm-pairing';
import { rememberWorkspace } from './office/daemon-handoff';
import { createOffice } from './office/office';
import { isLoopbackUrl } from './preview/loopback-url';
import { createPreviewView } from './preview/preview-view';
import { createWorkspaceWatcher } from './projects/workspace-watcher';
import { createProjectSkills } from './skills/project-skills';
import type { MainWindow } from './system/main-window';
import { createOpenAtLogin } from './system/open-at-login';
import { resolveConflict, resolveUnasked } from './system/resolve-conflict';
import { openWebAddress } from './system/web-address';

export interface ServicesOptions {
  shell: DesktopShell;
  window: MainWindow;
  config: AppConfig;
  /** Whether this process is the daemon, which only serves paired web pages until the app starts. */
  isDaemon?: boolean;
}

export type Services = ReturnType<typeof createServices>;

/** Creates and connects all services of the main process. */
export function createServices({ shell, window, config, isDaemon = false }: ServicesOptions) {
  const { tellPage } = window;
  const audience = [window.sendToRenderer];
  /** Sends an event to the window's page and to the web office, which passes some events on to paired web pages. */
  const sendToRenderer: SendToRenderer = (key, ...payload) => {
    for (const tell of audience) tell(key, ...payload);
  };
  const { userDataDir, version: appVersion } = shell.app;
  const stores = openStores(userDataDir);
  setProjectPorts(stores.ports);
  const state = createSessionState();
  const transitions = createHostTransitions(state);
  const brokers = createCardBrokers(sendToRenderer);
  const hosts = createHostManager(brokers, stores.conversations);
  const files = createWorkspaceWatcher((what) => sendToRenderer('WORKSPACE_FILES_CHANGED', what));
  hosts.onFolderMoved(({ entered }) => void files.watchWorkspace(entered));
  const sync = createSyncHost({
    baseUrl: config.webUrl,
    appsHostDomain: config.appsHostDomain,
    initialToken: null,
    userDataDir,
    isSessionReady: () => state.getAuthState().signedIn,
    resolveConflict: isDaemon ? resolveUnasked : (pair, signal) => resolveConflict(shell, pair, signal),
    sendToRenderer,
    findSentPictures: () => stores.conversations.sentPictures(state.currentAccount?.accountKey ?? ''),
    ...(config.syncQuietMs !== undefined && { quietMs: config.syncQuietMs }),
    isAtWork(folderPath) {
      const { front, isInUse } = hosts;
      if (front?.workspaceRoot === folderPath) return front.host.isBusy();
      const home = config.workspaceRoot ?? freeRootPath(front?.account.projectsBase);
      return isInUse || (front !== undefined && front.workspaceRoot !== home); // an imported folder is open
    },
  });
  const learning = createLearning({ state, hosts, stores });
  const cloudList = createCloudList(config, stores);
  const news = createConversationNews({ cloudList, hosts, stores });
  const mcp = createMcpServers(userDataDir);
  const preview = createPreviewView({
    getWindow: shell.windows.current,
    sinceFilesChanged: files.sinceChange,
    isOfProject: (url) => isServedByProject(url, hosts.currentWorkspaceRoot),
    readBridgeScript: () => readFileSync(join(shell.app.appDir, 'preview-bridge.js'), 'utf8'),
    tellPage,
    sendToRenderer,
    openOutside: (url) => void openWebAddress(shell, url),
  });
  hosts.onFolderMoved(preview.leaveFolder);
  const shared = {
    stores,
    state,
    transitions,
    brokers,
    hosts,
    learning,
    cloudList,
    news,
    sync,
    config,
    sendToRenderer,
    userDataDir,
  };
  const pageLoaded = new Promise<void>((resolve) => {
    const shown = shell.windows.current();
    if (shown) shown.on('loaded', resolve);
    else resolve();
  });
  const assembly = createHostAssembly({
    ...shared,
    pageLoaded,
    createHostTools: createHostToolsFactory({
      ...shared,
      tiers: config.tiers,
      mcp,
      preview,
      hasWindow: !isDaemon,
    }),
    appVersion,
  });
  const replacement = createHostReplacement({ ...shared, assembly });
  sync.onActiveProjectChanged(async (project) => {
    const { folderPath = null, projectId = null } = project ?? {};
    rememberWorkspace(userDataDir, folderPath);
    const account = state.currentAccount;
    if (folderPath && account) await news.fetchForFolder(account, folderPath);
    if (account?.signal.aborted) return; // the next account must not open this project
    return replacement.swapAgentWorkspace(folderPath, { projectId });
  });
  const navigation = createConversationNavigation({
    ...shared,
    assembly,
    confirmDelete: () => confirmDelete(shell),
  });
  const skills = createProjectSkills({ ...shared, shell, replacement });
  const openAtLogin = createOpenAtLogin(shell, process.platform);
  const tokens = createTokenStore(shell);
  const office = createOffice({
    ...shared,
    navigation,
    skills: skills.officeSkills,
    tokens,
    appVersion,
    confirmPairing: (request) => confirmPairing(shell, openAtLogin, request),
    ...(isDaemon && { daemon: { onStepAside: shell.app.quit } }),
  });
  audience.push(office.mirror);
  const session = createSession({
    ...shared,
    assembly,
    tokens,
    forgetPairings: office.forgetPairings,
    // Project pages keep their stored data: each project has its own ports, so no other student's page can read it.
    setPerson: (person) =>
      shell.windows.setPerson(
        person,
        (origin) => isLoopbackUrl(origin) && stores.ports.isOfProject(Number(new URL(origin).port)),
      ),
    signInWithBrowser: () =>
      performSignInFlow({
        signInUrl: config.signInUrl,
        openUrl: shell.outside.openUrl,
        showUrl: (address) => window.sendToRenderer('SIGN_IN_ADDRESS', address),
      }),
    focusWindow: window.focus,
  });
  return {
    ...shared,
    shell,
    pageLoaded,
    mcp,
    preview,
    replacement,
    session,
    navigation,
    skills,
    openAtLogin,
    office,
  };
}
