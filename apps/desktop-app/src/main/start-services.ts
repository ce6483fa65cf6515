import { stopDevPreview } from '@zolt/agent-runtime/preview/dev-preview';
import { stopStaticPreview } from '@zolt/agent-runtime/preview/static-preview';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import { resolveSkillsDir, setBundledSkillsDir } from '@zolt/agent-runtime/skills/active-skills';
import {
  endAllCommands,
  listBackgroundShells,
  onBackgroundShellsChanged,
} from '@zolt/agent-runtime/tools/shell/background-shells';
import { startToolServers } from './hosts/tool-servers';
import { appHandlers } from './ipc-app';
import { chatHandlers } from './ipc-chat';
import { serveChannels } from './ipc-handlers';
import { learningHandlers } from './ipc-learning';
import { officeHandlers } from './ipc-office';
import { previewHandlers } from './ipc-preview';
import { projectHandlers } from './ipc-project';
import { followCurriculumFeed } from './learning/curriculum-feed';
import { handOffOffice } from './office/hand-off';
import { createServices, type Services, type ServicesOptions } from './services';
import { installAppMenu } from './system/app-menu';
import type { QuitOrder } from './system/quit';
import { setupAutoUpdater } from './system/updater';

const TIDY_DELAY_MS = 60_000;

export interface StartOptions extends ServicesOptions {
  quit: QuitOrder;
  /** Folder of the app's own skills; undefined to look for it in the usual places. */
  skillsDir?: string;
}

/** Starts everything that the page needs, shows the page and signs in. */
export async function startServices({ quit, ...options }: StartOptions): Promise<void> {
  const { shell, window, isDaemon = false } = options;
  setBundledSkillsDir(options.skillsDir ?? resolveSkillsDir(shell.app.resourcesDir, shell.app.appDir));
  if (!isDaemon) followCurriculumFeed(shell.app, options.config.cloudUrl);
  const services = createServices(options);
  const { state, session, office, openAtLogin } = services;
  registerHandlers(services, window);
  registerQuitSteps(services, quit, isDaemon);
  void services.pageLoaded.then(() => startToolServers(services.mcp, services));

  openAtLogin.repairLaunchAgentIfStale();
  // Before the sign-in: app and daemon share the stored conversations, and only the process with the port may use them.
  const officeStarted = state.enqueueSessionTransition(office.startOfficeServer);
  if (isDaemon) {
    await officeStarted;
    if (office.getOfficeStatus().state !== 'open') return shell.app.exit(0);
  }
  if (!isDaemon) setTimeout(() => tidyUp(services), TIDY_DELAY_MS).unref();
  const signedIn = session.initAuth();
  window.showPage(); // the page itself waits for the sign-in state
  await signedIn;
}

function tidyUp({ stores }: Services): void {
  try {
    stores.conversations.removeStrayPictures();
  } catch (error) {
    console.warn('[ZOLT] pictures of deleted conversations are still there:', error);
  }
}

/** Registers the handlers for the page's requests, and installs the menu. */
function registerHandlers(services: Services, { tellPage }: ServicesOptions['window']): void {
  const { shell, config, sendToRenderer } = services;
  const { platform } = process;
  const updater = setupAutoUpdater(shell, tellPage, platform);
  // On macOS, Quit is in the app menu, which only a menu bar shows. The Linux menus have Quit in the File menu.
  const menuPlatform = shell.menu.hasMenuBar ? platform : 'linux';
  const installMenu = () => installAppMenu({ shell, config, platform: menuPlatform, tellPage });
  installMenu();

  const handlers: ChannelHandlers = {
    ...chatHandlers(services),
    ...appHandlers({ ...services, updater, installMenu }),
    ...projectHandlers(services),
    ...previewHandlers(services),
    ...services.sync.ipcHandlers,
    ...services.skills.handlers,
    ...learningHandlers(services),
    ...officeHandlers(services.office, services.openAtLogin),
  };
  serveChannels(shell.ipc, handlers);
  onBackgroundShellsChanged(() => sendToRenderer('BACKGROUND_SHELLS_CHANGED', listBackgroundShells()));
}

/**
 * On quit, stops everything that the app has started. If the student wants that, the daemon keeps the web office open.
 */
function registerQuitSteps(services: Services, quit: QuitOrder, isDaemon: boolean): void {
  const { shell, state, stores, hosts, sync, office, openAtLogin } = services;
  quit.beforeExit(endAllCommands);
  // Otherwise the agents would continue by themselves when their commands end.
  quit.beforeExit(() =>
    hosts.stopEveryAgentHost({ denial: 'The app was closed.', cardReason: 'turn_cancelled' }),
  );
  quit.beforeExit(sync.sendLastEdits);
  quit.beforeExit(sync.stopBackgroundJobs);
  quit.beforeExit(stopDevPreview);
  quit.beforeExit(stopStaticPreview);
  if (!isDaemon) quit.beforeExit(office.close);
  quit.finallyDo(() => {
    stores.conversations.saveUnsaved();
    return isDaemon ? office.close() : handOff(); // last, because the next process opens the saved data
  });

  async function handOff(): Promise<void> {
    const keepRunning = openAtLogin.isOpenAtLogin();
    const result = handOffOffice(shell, {
      workspaceRoot: sync.getActiveProject()?.folderPath ?? null,
      token: state.currentAccount?.token ?? null,
      ...(keepRunning && { officeToken: await office.officeToken() }), // may wait for a locked key store
      keepRunning,
    });
    console.log(
      result.started
        ? '[ZOLT] 창을 닫아도 웹 사무실은 계속 쓸 수 있게 데몬에 넘겼습니다.'
        : `[ZOLT] 데몬에 넘기지 않았습니다 (${result.reason}).`,
    );
  }
}
