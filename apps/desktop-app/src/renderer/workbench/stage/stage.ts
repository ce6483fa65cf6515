import type { PreviewNavState, StaticPreviewReply } from '@zolt/agent-runtime/protocol/preview';
import { failureText } from '../../failure-text';
import type { Needs, PageModule } from '../../page';
import { getLocale } from '../../page-i18n';
import { isStageTab } from '../pane-stage';
import { isLocalhostUrl, normalizePreviewUrl, previewHostLabel } from './preview-address';
import type { DevServer, StageFacts } from './stage-notice';

/** What the stage shows: the student's work, or a lesson. */
export interface Stage {
  currentStageUrl(): string | undefined;
  readonly hasLesson: boolean;
  /** Whether the student has opened the page themselves. */
  readonly isChosen: boolean;
  /** The current URL of the page on the stage, and whether the student can go back or forward. */
  readonly navState: PreviewNavState | undefined;
  /** The state that decides what the stage shows. */
  readonly facts: StageFacts;
  requestHome(): void;
  /** Returns whether the URL must be loaded from scratch, and resets the request. */
  takeHomeRequest(): boolean;
  openInPreview(url: string): void;
  /** Opens an HTML file of the project by its path. */
  openHtmlInPreview(path: string): Promise<void>;
  showLessonPage(path: string, userInitiated?: boolean): Promise<void>;
  showWorkStage(userInitiated: boolean): void;
  /** Shows the student's work and focuses it, because games need the keyboard. */
  enterWork(): void;
  /** Asks the main process for the preview of the folder's files. Without `force`, asks only once per folder. */
  ensureStaticPreviewIfStatic(force?: boolean): Promise<void>;
  /** Asks whether the project's own server would run in the sandbox. Asks only once per folder. */
  askForSandbox(): Promise<void>;
  refresh(): void;
  readonly canStopServer: boolean;
  /** Stops the server of the page, whether the student or the agent has started it. */
  stopServer(): void;
  /** Reloads the page after a turn or a restore has changed files, unless the page is up to date already. */
  refreshPreviewAfterTurn(): void;
  /** Called when the agent has changed a file, so that the page reloads even if only data has changed. */
  followNextChange(): void;
  /** Called before the app itself writes a file, which must not reload the student's page. */
  ignoreNextChange(): void;
  /** Forgets everything about the previous folder, because another one is open. */
  resetForFolder(): void;
}

const REFRESH_DELAY_MS = 300;
/** Pause before a failed page is loaded again: its server may need some seconds to restart. */
const RETRY_MS = 2_000;
const MAX_RETRIES = 5;
const IGNORED_CHANGE_MS = 1_500;
/** Time for the student to notice that the page has stopped and opens no more dialogs. */
const PANE_BAR_PAUSE_MS = 2_000;

/** A page that the student or the agent has opened. The stage shows it instead of the project's own page. */
interface OpenedPage {
  url: string;
  isByAgent: boolean;
  /** Set if the agent has opened a page on a server of the project. The page disappears together with that server. */
  serverUrl: string | undefined;
}

/** Creates the state of one folder. A late answer about the previous folder changes only the old state. */
const createFolderState = () => ({
  /** The last answer of the main process about the folder's pages. */
  staticPreview: undefined as StaticPreviewReply | undefined,
  staticRequest: undefined as Promise<void> | undefined,
  devServer: {} as DevServer,
  isSandboxAsked: false,
  isDevConfined: undefined as boolean | undefined,
  opened: undefined as OpenedPage | undefined,
  /** URL of an opened page whose file was deleted. The page shows again if the file returns. */
  goneUrl: undefined as string | undefined,
  lessonUrl: undefined as string | undefined,
  navState: undefined as PreviewNavState | undefined,
  isHomePending: false,
  isRevealDone: false,
  isAutoFolded: false,
  /** Whether the main process reports changed files in this folder. Set by the first report. */
  isWatched: false,
});

export function createStage(
  page: Needs<
    'announcer' | 'column' | 'learning' | 'pane' | 'paneMenu' | 'servers' | 'session' | 'stageView'
  >,
): PageModule<Stage> {
  const { zolt, t, el } = page;
  let folder = createFolderState();
  let failedUrl: string | undefined;
  let hasStopped = false;
  let retries = 0;
  let isRefreshScheduled = false;
  /** Whether the next refresh should reload the page. */
  let isReloadNeeded = false;
  let isAgentsChange = false;
  let changesIgnoredUntil = 0;

  const staticUrl = () => folder.staticPreview?.url ?? undefined;
  const hasIndex = () => folder.staticPreview?.hasIndex === true;
  const serverUrl = () => page.servers.pageUrl(folder.devServer.url);
  /** The opened page, unless it was deleted or its server has ended. */
  const openedPage = () => {
    const { opened, goneUrl } = folder;
    const isServerThere = opened?.serverUrl === undefined || opened.serverUrl === serverUrl();
    return isServerThere && opened?.url !== goneUrl ? opened : undefined;
  };
  const currentPreviewUrl = () => openedPage()?.url ?? serverUrl() ?? (hasIndex() ? staticUrl() : undefined);

  function currentStageUrl(): string | undefined {
    const url = page.pane.stageTab === 'lesson' ? folder.lessonUrl : currentPreviewUrl();
    return url && normalizePreviewUrl(url);
  }

  /** Forgets the last page's failure and navigation, because a new page is loaded. */
  function forgetPage(): void {
    failedUrl = undefined;
    folder.navState = undefined;
  }

  /**
   * Opens a page on the stage. A page that the agent opens is loaded already. One that the student opens is loaded
   * again, because the view may have navigated away from the URL.
   */
  function openInPreview(url: string, isByAgent = false): void {
    // A page that the agent opens on a server of the project disappears with that server. The student's pages stay.
    const ownUrl = serverUrl();
    const isOnServer = isByAgent && previewHostLabel(url) === previewHostLabel(ownUrl ?? '');
    folder.opened = { url, isByAgent, serverUrl: isOnServer ? ownUrl : undefined };
    folder.isHomePending = !isByAgent;
    if (isByAgent && isInLesson()) return; // the page shows when the student returns to their work
    forgetPage();
    const { isOpen, stageTab, activeTab } = page.pane;
    const isInFront = isOpen && stageTab === 'work' && isStageTab(activeTab);
    if (!isInFront && !(isByAgent && wouldCoverWriting())) {
      page.pane.setPaneTab('work', true);
      page.pane.setPreviewPaneOpen(true);
    }
    page.pane.renderPane();
  }

  function isInLesson(): boolean {
    const { isOpen, stageTab, stageLayoutNow } = page.pane;
    return isOpen && stageTab === 'lesson' && stageLayoutNow().stageVisible;
  }

  /** Whether the page would hide a text box in which the student is writing. */
  function wouldCoverWriting(): boolean {
    const { activeElement: box } = document;
    if (box === el.notesTextarea) return true;
    const isWriting = box instanceof HTMLTextAreaElement && box.value !== '';
    return isWriting && page.pane.isSinglePaneWidth() && el.chatColumn.contains(box);
  }

  const openHtmlInPreview = (path: string) => openStaticPage(encodePath(path));

  async function openStaticPage(encodedPath: string): Promise<void> {
    const url = await staticUrlOf(encodedPath);
    if (url !== undefined) openInPreview(url);
  }

  async function showLessonPage(path: string, userInitiated = false): Promise<void> {
    const url = await staticUrlOf(encodePath(path));
    if (url === undefined) return;
    folder.lessonUrl = `${url}?lang=${getLocale()}`; // the app's language may differ from the system's
    forgetPage();
    if (userInitiated || !page.pane.isSinglePaneWidth()) page.pane.setPreviewPaneOpen(true);
    page.pane.setPaneTab('lesson', userInitiated);
    if (userInitiated) page.stageView.enter();
    else page.announcer.say(t('preview.lessonOpened'));
  }

  function showWorkStage(userInitiated: boolean): void {
    const { pane } = page;
    folder.opened = undefined;
    forgetPage();
    if (userInitiated) folder.isHomePending = true;
    const mayOpen = userInitiated || (!pane.isClosedByStudent && !pane.isSinglePaneWidth());
    if (!pane.isOpen && mayOpen) pane.setPreviewPaneOpen(true);
    pane.setPaneTab('work', userInitiated);
    refreshPreviewAfterChange();
  }

  /**
   * Returns the preview URL of a path. Undefined if another folder was opened meanwhile, because the path belongs to
   * the previous folder.
   */
  async function staticUrlOf(encodedPath: string): Promise<string | undefined> {
    const asked = folder;
    if (!asked.staticPreview?.url) await ensureStaticPreviewIfStatic(true);
    if (asked !== folder || !asked.staticPreview?.url) return undefined;
    return `${asked.staticPreview.url.replace(/\/+$/, '')}/${encodedPath}`;
  }

  function ensureStaticPreviewIfStatic(force = false): Promise<void> {
    const asked = folder;
    if (!page.session.signedIn || (asked.staticPreview && !force)) return Promise.resolve();
    asked.staticRequest ??= askForStaticPreview(asked).finally(() => {
      asked.staticRequest = undefined;
      if (asked === folder) page.pane.renderPane();
    });
    return asked.staticRequest;
  }

  async function askForStaticPreview(asked: typeof folder): Promise<void> {
    const openedUrl = asked.opened?.url;
    const answer = await zolt.ensureStaticPreview(openedUrl).catch(() => undefined);
    // Without an answer, the student can still try to start the project's own server.
    asked.staticPreview = answer ?? { url: null, hasIndex: false, hasServerScript: true };
    asked.goneUrl = answer?.isGone ? openedUrl : undefined;
    if (answer && !asked.devServer.isStarting) asked.devServer.url = answer.devUrl;
    if (asked === folder) openOrFoldPane();
  }

  /**
   * Opens the pane for the first page of a folder, and closes it while the folder has nothing to show. Each happens
   * only once per folder.
   */
  function openOrFoldPane(): void {
    const { pane } = page;
    if (!pane.isLeftToApp) return;
    if (hasIndex()) {
      if (folder.isRevealDone || pane.activeTab === 'lesson') return;
      folder.isRevealDone = true;
      pane.revealWork();
    } else if (currentStageUrl() === undefined && !folder.isAutoFolded && !page.learning.isMissionShown) {
      folder.isAutoFolded = true;
      pane.fold();
    }
  }

  async function askForSandbox(): Promise<void> {
    const asked = folder;
    if (asked.isSandboxAsked) return;
    asked.isSandboxAsked = true;
    asked.isDevConfined = await zolt.isDevPreviewConfined();
    if (asked === folder) page.pane.renderPane();
  }

  /**
   * Disables the pane's bar for a moment after the page has stopped. A student who is still closing the page's dialogs
   * would otherwise hit a button of the bar, by click or key, and load the page again.
   */
  function pausePaneBar(): void {
    el.paneBar.inert = true;
    setTimeout(() => {
      el.paneBar.inert = false;
    }, PANE_BAR_PAUSE_MS);
  }

  async function startDevPreview(): Promise<void> {
    const asked = folder;
    if (asked.devServer.isStarting) return;
    forgetPage();
    asked.devServer = { isStarting: true };
    page.pane.renderPane();
    try {
      const answer = await zolt.ensureDevPreview();
      if (answer.url !== null) asked.devServer = { url: answer.url };
      else asked.devServer = { error: answer.error ? failureText(t, answer) : t('preview.noDevScript') };
    } catch (error) {
      asked.devServer = { error: failureText(t, error) };
    }
    if (asked === folder) page.pane.renderPane();
  }

  const isPageOf = (server: string | undefined) =>
    server !== undefined && currentPreviewUrl()?.startsWith(server) === true;
  const isServerRunning = () =>
    folder.devServer.url !== undefined || page.servers.runningPreviews().length > 0;
  /** Whether the page comes from the folder's files and no server provides data for it. */
  const isPlainPage = () => isPageOf(staticUrl()) && !isServerRunning();

  function refreshPreviewAfterChange(what?: 'data'): void {
    // A server may save data while its page is in use, such as a score. Reloading then would interrupt the student.
    const isOfServer = what === 'data' && !isPlainPage();
    if (!isOfServer && performance.now() >= changesIgnoredUntil) isReloadNeeded = true;
    if (isRefreshScheduled) return;
    isRefreshScheduled = true;
    setTimeout(() => {
      isRefreshScheduled = false;
      followChange();
      isReloadNeeded = false;
      isAgentsChange = false;
    }, REFRESH_DELAY_MS);
  }

  /** Reloads the student's work, even while it is hidden. Otherwise the student would return to an outdated page. */
  function followChange(): void {
    // Changes by the agent reload any page, unless the project's server updates its page itself. Other changes may come
    // from a server: some write a file at every request.
    const mustShowAgentsChange =
      isAgentsChange && !folder.staticPreview?.isServerLive && currentPreviewUrl() !== undefined;
    const isFollowing = mustShowAgentsChange || hasIndex() || isPageOf(staticUrl()) || hasStopped;
    if (isReloadNeeded && isFollowing) {
      retries = 0; // the change may have fixed what kept the server from starting
      zolt.previewViewReload('work');
    }
    void ensureStaticPreviewIfStatic(true); // the start page may have been created or deleted
  }

  /** Loads a failed page again after a pause, because its server may have been restarting. */
  function retryPage(): void {
    const url = failedUrl;
    if (url === undefined || !isServerRunning() || retries === MAX_RETRIES) return;
    retries += 1;
    setTimeout(() => {
      if (failedUrl === url) zolt.previewViewReload('work');
    }, RETRY_MS);
  }

  return {
    verbs: {
      currentStageUrl,
      get hasLesson() {
        return folder.lessonUrl !== undefined;
      },
      get isChosen() {
        return page.pane.stageTab === 'work' && openedPage()?.isByAgent === false;
      },
      get navState() {
        return folder.navState;
      },
      get facts() {
        const url = currentStageUrl();
        return {
          url,
          hasFailed: url !== undefined && url === failedUrl,
          hasStopped,
          hasServer: page.servers.resolveActivePreview() !== undefined,
          devServer: folder.devServer,
          isDevConfined: folder.isDevConfined,
          isStaticAsked: folder.staticRequest !== undefined,
          hasServerScript: folder.staticPreview?.hasServerScript === true,
        };
      },
      requestHome() {
        folder.isHomePending = true;
        failedUrl = undefined; // another server may use this URL next
      },
      takeHomeRequest() {
        const isPending = folder.isHomePending;
        folder.isHomePending = false;
        return isPending;
      },
      openInPreview,
      openHtmlInPreview,
      showLessonPage,
      showWorkStage,
      enterWork() {
        showWorkStage(true);
        page.stageView.enter();
      },
      ensureStaticPreviewIfStatic,
      askForSandbox,
      refresh() {
        failedUrl = undefined;
        page.pane.renderPane();
        zolt.previewViewReload();
      },
      get canStopServer() {
        return isServerRunning();
      },
      stopServer() {
        const hasOthers = page.servers.runningPreviews().length > 0;
        if (hasOthers && !isPageOf(folder.devServer.url)) return page.servers.stopServer();
        folder.devServer.url = undefined;
        void zolt.stopDevPreview();
        page.pane.renderPane();
      },
      refreshPreviewAfterTurn() {
        // A plain page is up to date already, and another reload would interrupt a game.
        if (folder.isWatched && isPlainPage()) return;
        isAgentsChange = true; // also reloads a server's page: its server may have restarted only now
        refreshPreviewAfterChange();
      },
      followNextChange() {
        isReloadNeeded = true;
        isAgentsChange = true;
      },
      ignoreNextChange() {
        changesIgnoredUntil = performance.now() + IGNORED_CHANGE_MS;
      },
      resetForFolder() {
        folder = createFolderState();
        page.pane.renderPane();
        // Rendering an open pane has already asked for the preview.
        if (!page.pane.isOpen && !page.pane.isClosedByStudent) void ensureStaticPreviewIfStatic();
      },
    },
    start() {
      zolt.onPreviewOpen(({ url }) => openInPreview(url, true));
      zolt.onVideoNotSaved(({ path, hasFailed }) =>
        page.column.appendErrorMessage(
          t(hasFailed ? 'preview.videoFailed' : 'preview.videoNotSaved', { path }),
        ),
      );
      zolt.onPreviewViewStatus((status) => {
        failedUrl = status === 'loaded' ? undefined : currentStageUrl();
        hasStopped = status === 'stopped';
        if (hasStopped) pausePaneBar();
        if (status === 'loaded') retries = 0;
        if (status === 'failed') retryPage();
        // If an opened picture was moved or deleted, the student's work shows again.
        if (status === 'failed' && failedUrl?.startsWith('file:')) folder.opened = undefined;
        page.pane.renderPane();
      });
      zolt.onPreviewNavState((state) => {
        folder.navState = state;
        page.stageView.renderAddress();
        page.paneMenu.renderPaneMenu();
      });
      zolt.onWorkspaceFilesChanged((what) => {
        folder.isWatched = true;
        refreshPreviewAfterChange(what);
        changesIgnoredUntil = 0; // the change after the ignored one may be the agent's
      });
      zolt.onBackgroundShellsChanged(() => {
        // The dev server may have been stopped for the agent's server.
        if (folder.devServer.url) void ensureStaticPreviewIfStatic(true);
      });
      el.previewStart.addEventListener('click', () => void startDevPreview());
      document.addEventListener('click', openLocalLink, { capture: true });
    },
  };

  function openLocalLink(event: MouseEvent): void {
    const target = event.target instanceof Element ? event.target : null;
    const link = target?.closest<HTMLAnchorElement>('a[href]:not([href^="#"])');
    if (!link || !isLocalhostUrl(link.href)) return;
    event.preventDefault();
    // The agent links to project files with relative paths, which the browser resolves against this page.
    if (link.origin === location.origin) void openStaticPage(link.pathname.slice(1));
    else openInPreview(link.href);
  }
}

const encodePath = (path: string) => path.split('/').map(encodeURIComponent).join('/');
