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
  /** The student has opened the address themselves. */
  readonly isChosen: boolean;
  /** Where the student has gone inside the page on the stage. */
  readonly navState: PreviewNavState | undefined;
  /** What is known while there is nothing to show, or no more. */
  readonly facts: StageFacts;
  requestHome(): void;
  /** Whether the address has to be loaded afresh; asked once. */
  takeHomeRequest(): boolean;
  openInPreview(url: string): void;
  /** Shows a page of the project by its path in it. */
  openHtmlInPreview(path: string): Promise<void>;
  showLessonPage(path: string, userInitiated?: boolean): Promise<void>;
  showWorkStage(userInitiated: boolean): void;
  /** The student goes to their work, which gets the keys: a game needs them. */
  enterWork(): void;
  /** Asks for the preview of a folder with plain pages; once, unless it is forced. */
  ensureStaticPreviewIfStatic(force?: boolean): Promise<void>;
  /** Finds out whether the project's own server would run in the sandbox; once for each folder. */
  askForSandbox(): Promise<void>;
  refresh(): void;
  readonly canStopServer: boolean;
  /** Stops the server of the page, whoever has started it. */
  stopServer(): void;
  /** Reloads the page after an answer or a restore that has changed files, unless it is up to date already. */
  refreshPreviewAfterTurn(): void;
  /** The agent has changed a file: its page is loaded anew, even if only data has changed. */
  followNextChange(): void;
  /** A file that the app itself is about to write must not disturb the student's page. */
  ignoreNextChange(): void;
  /** Another folder is open: nothing of the last one's may show any more. */
  resetForFolder(): void;
}

const REFRESH_DELAY_MS = 300;
/** A server that starts anew may need some seconds. */
const RETRY_MS = 2_000;
const MAX_RETRIES = 5;
const IGNORED_CHANGE_MS = 1_500;
/** By then, who has answered one question of the page after another has seen that there are no more. */
const LAST_ANSWERS_MS = 2_000;

/** A page that the student or the agent has opened. The stage shows it instead of the project's own page. */
interface OpenedPage {
  url: string;
  isByAgent: boolean;
  /** Set if the agent has opened a page of the project's own server: the page disappears together with that server. */
  serverUrl: string | undefined;
}

/** Each folder gets a new one, so that a late answer about the last folder changes only the old one. */
const createFolderState = () => ({
  /** The last answer of the main process about the folder's pages; none before the first. */
  staticPreview: undefined as StaticPreviewReply | undefined,
  staticRequest: undefined as Promise<void> | undefined,
  devServer: {} as DevServer,
  isSandboxAsked: false,
  isDevConfined: undefined as boolean | undefined,
  opened: undefined as OpenedPage | undefined,
  /** An opened page that was deleted; it shows again when it comes back. */
  goneUrl: undefined as string | undefined,
  lessonUrl: undefined as string | undefined,
  navState: undefined as PreviewNavState | undefined,
  isHomePending: false,
  isRevealDone: false,
  isAutoFolded: false,
  /** The main process has reported a changed file once, so it will report the next ones, too. */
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
  let isRefreshBooked = false;
  /** Files have changed since the page was loaded. */
  let isReloadOwed = false;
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

  /** A new try: whatever failed or was looked at before no longer counts. */
  function forgetPage(): void {
    failedUrl = undefined;
    folder.navState = undefined;
  }

  /** What the agent opens is loaded already; for the student, the view may have gone on from that address. */
  function openInPreview(url: string, isByAgent = false): void {
    // What the agent opens on the project's own server goes with that. What the student opens is theirs.
    const ownUrl = serverUrl();
    const isOnServer = isByAgent && previewHostLabel(url) === previewHostLabel(ownUrl ?? '');
    folder.opened = { url, isByAgent, serverUrl: isOnServer ? ownUrl : undefined };
    folder.isHomePending = !isByAgent;
    if (isByAgent && isInLesson()) return; // it is there when they go back to their work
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

  /** What the student types into a box that is gone is lost. */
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
    folder.lessonUrl = `${url}?lang=${getLocale()}`; // the system's language may be another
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

  /** None when the folder has changed meanwhile: the path belonged to the old one. */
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
    if (asked === folder) makeRoom();
  }

  /** The pane opens for the first page of a folder, and folds while a folder has nothing to show; each once. */
  function makeRoom(): void {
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

  /** What lies beneath the page's questions, or had the keys before them, would begin the page anew. */
  function ignoreLastAnswers(): void {
    el.paneBar.inert = true;
    setTimeout(() => {
      el.paneBar.inert = false;
    }, LAST_ANSWERS_MS);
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
  /** The page comes from the folder's files, and no server gives it data. */
  const isPlainPage = () => isPageOf(staticUrl()) && !isServerRunning();

  function refreshPreviewAfterChange(what?: 'data'): void {
    // A server writes down what its page tells it, such as a score. Whoever plays or types there goes on.
    const isOfServer = what === 'data' && !isPlainPage();
    if (!isOfServer && performance.now() >= changesIgnoredUntil) isReloadOwed = true;
    if (isRefreshBooked) return;
    isRefreshBooked = true;
    setTimeout(() => {
      isRefreshBooked = false;
      followChange();
      isReloadOwed = false;
      isAgentsChange = false;
    }, REFRESH_DELAY_MS);
  }

  /** Also while the stage is hidden or shows a lesson: what comes back must not be as it was before the change. */
  function followChange(): void {
    // Some servers tell their page of changes, and some write a file whenever they are asked for it.
    const isAsked =
      isAgentsChange && !folder.staticPreview?.isServerLive && currentPreviewUrl() !== undefined;
    const isFollowing = isAsked || hasIndex() || isPageOf(staticUrl()) || hasStopped;
    if (isReloadOwed && isFollowing) {
      retries = 0; // what kept the server from starting may be mended
      zolt.previewViewReload('work');
    }
    void ensureStaticPreviewIfStatic(true); // the page to start with may have come or gone
  }

  /** The page may have asked just when its server was starting anew. */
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
        failedUrl = undefined; // another server may answer there next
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
        // A plain page is up to date already, and the student may be playing. A server may have restarted only now.
        if (folder.isWatched && isPlainPage()) return;
        isAgentsChange = true;
        refreshPreviewAfterChange();
      },
      followNextChange() {
        isReloadOwed = true;
        isAgentsChange = true;
      },
      ignoreNextChange() {
        changesIgnoredUntil = performance.now() + IGNORED_CHANGE_MS;
      },
      resetForFolder() {
        folder = createFolderState();
        page.pane.renderPane();
        // An open pane has just asked.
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
        if (hasStopped) ignoreLastAnswers();
        if (status === 'loaded') retries = 0;
        if (status === 'failed') retryPage();
        // A picture that was moved or deleted makes room for the student's work.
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
      });
      zolt.onBackgroundShellsChanged(() => {
        if (folder.devServer.url) void ensureStaticPreviewIfStatic(true); // it may have ended for the agent's server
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
    // The agent names files of the project; the browser takes them for files of this page.
    if (link.origin === location.origin) void openStaticPage(link.pathname.slice(1));
    else openInPreview(link.href);
  }
}

const encodePath = (path: string) => path.split('/').map(encodeURIComponent).join('/');
