import { setTimeout as wait } from 'node:timers/promises';
import { shortenText } from '@zolt/agent-protocol/whole-characters';
import {
  clearPreviewConsole,
  getPreviewConsole,
  type PreviewConsoleEntry,
  pushPreviewConsole,
} from '@zolt/agent-runtime/preview/preview-console';
import { IPC_CHANNELS, type SendToRenderer } from '@zolt/agent-runtime/protocol';
import type {
  PickedElement,
  PreviewBounds,
  PreviewViewShowRequest,
  PreviewViewStatus,
} from '@zolt/agent-runtime/protocol/preview';
import type {
  PreviewAction,
  PreviewActionOutcome,
  PreviewCapture,
  PreviewConsoleSnapshot,
  WebPageOpenResult,
} from '@zolt/agent-runtime/tools/preview-tools';
import { parseWebUrl } from '@zolt/agent-runtime/web-url';
import type { ShellWindow, ViewEvent } from '@zolt/desktop-shell/shell';
import { createDisplay, type Display, type DisplayOptions } from './display';
import { operateOnPage } from './element-script';
import { withNumber } from './load-errors';
import { isGameFrontPage, isLessonPage, isLoopbackUrl, isProjectViewUrl, isSamePage } from './loopback-url';
import { createBrowserLimit } from './outside-gate';

/**
 * The preview beside the chat. It shows the student's own work, a lesson, or a web page that the agent wants to read.
 * The window's page sets the URL and the bounds; the agent opens pages too. Lessons have a view of their own, so that a
 * lesson keeps its state until the next one begins.
 */
export interface PreviewView {
  /**
   * Sets the bounds and shows a URL. A repeated URL leaves the current page as it is, unless `home` is set. With
   * `isChosen`, the agent may use the page, whichever program serves it.
   */
  showPreviewView(
    url: string,
    bounds: PreviewBounds,
    options?: Omit<PreviewViewShowRequest, 'url' | 'bounds'>,
  ): void;
  /** Sets the bounds while the project has no page to show. */
  setPreviewViewBounds(bounds: PreviewBounds): void;
  /** Hides the preview. Its pages keep running. */
  hidePreviewView(): void;
  /** Closes all pages and deletes their history, because the student leaves the folder. */
  leaveFolder(): void;
  /**
   * Reloads the visible page. With "work", reloads the student's work, even behind a lesson, and marks the reload as
   * automatic for `ShellView`. The student's work replaces a web page that the agent has opened; with "work", only if a
   * file has changed since.
   */
  reloadPreviewView(what?: 'work'): void;
  /** Turns pick mode on or off. The next element that the student clicks is sent to the window's page. */
  setPreviewPickMode(on: boolean): void;
  previewGoBack(): void;
  previewGoForward(): void;

  // Methods for the agent, which never fail. Those with a signal first wait until the preview is ready. After an abort,
  // they leave the page alone.
  /** Shows a page or file of the student, even before the window's page has set the bounds. */
  openWork(url: string): void;
  showWebPage(url: string, signal: AbortSignal): Promise<WebPageOpenResult>;
  interactWithPreview(action: PreviewAction, signal: AbortSignal): Promise<PreviewActionOutcome>;
  capturePreview(signal: AbortSignal): Promise<PreviewCapture | null>;
  readPreviewConsole(signal: AbortSignal): Promise<PreviewConsoleSnapshot>;

  /** Captures the student's work as a PNG for the cover; null unless its start page is open. Never fails. */
  captureGameCover(maxWidth: number): Promise<Uint8Array | null>;
}

export interface PreviewViewOptions {
  getWindow(): ShellWindow | null;
  /** Milliseconds since a file of the project last changed. */
  sinceFilesChanged(): number;
  /** Whether the project's own server answers at a local URL. */
  isOfProject(url: string): Promise<boolean>;
  /** Returns the script that runs beside the student's pages. */
  readBridgeScript(): string;
  /** Sends a message to the window's page, but drops it while that page is loading. */
  tellPage: SendToRenderer;
  /** Sends a message to the window's page, once that page has loaded. */
  sendToRenderer: SendToRenderer;
  openOutside(url: string): void;
}

/** Time for a new page to be painted, or for a click to open the next page. */
const SETTLE_MS = 120;
/** Limit for waiting for the bounds. The window's page sets them at once, unless something covers the preview. */
const BOUNDS_LIMIT_MS = 1_000;
/** Some pages never finish loading, but can be used all the same. */
const LOAD_LIMIT_MS = 5_000;
/** Longest time until the system reports a changed file. */
const WATCHER_DELAY_MS = 100;
/** Longest time from a file change until the window's page has reloaded the student's page. */
const PAGE_RELOAD_MS = 1_000;
const MAX_MESSAGE_CHARS = 2_000;
const NO_PANE = '미리보기 패널이 아직 열려 있지 않습니다. 미리보기 탭을 먼저 여세요.';
const NO_WINDOW = '창이 없어 웹 페이지를 열 수 없습니다.';
const NO_PREVIEW = '미리보기가 열려 있지 않습니다.';
const WEB_PAGE_SHOWN =
  '지금 미리보기에는 외부 웹 페이지가 열려 있습니다. 이 도구는 학생 프로젝트 화면에서만 씁니다.';
const FOREIGN_PAGE =
  '지금 미리보기에는 다른 프로그램의 페이지가 열려 있습니다. 이 도구는 학생 프로젝트 화면에서만 씁니다.';
const OUTDATED =
  '페이지에 저장하지 않은 내용이 있어 새로 고치지 않았습니다. 지금 화면은 마지막 변경 전의 상태일 수 있습니다. 내용이 저장되거나 지워지면 다음에 볼 때 새로 고칩니다. 학생이 쓴 내용이면 건드리지 말고 학생에게 저장한 뒤 새로고침을 눌러 달라고 하세요.';
const ONLY_LOCAL = '프로젝트 미리보기는 내 컴퓨터 주소만 엽니다.';

export function createPreviewView(options: PreviewViewOptions): PreviewView {
  const { getWindow, sinceFilesChanged, isOfProject, readBridgeScript, openOutside } = options;
  const { tellPage, sendToRenderer } = options;
  const mayOpenBrowser = createBrowserLimit();
  const work = createDisplay({ ...createDisplayOptions(), onEvent: (event) => react(work, event) });
  const lesson = createDisplay({ ...createDisplayOptions(), onEvent: (event) => react(lesson, event) });
  let previewBounds: PreviewBounds | undefined;
  /** The URL that the window's page has requested last. */
  let requestedUrl: string | undefined;
  /** The ports of the servers whose pages the student has opened in this folder. */
  let chosenPorts = new Set<string>();
  /** Aborted when the student leaves the folder. */
  let visit = new AbortController();
  let pickMode = false;
  let webPageOpenedAt = 0;

  const inFront = () => (requestedUrl !== undefined && isLessonPage(requestedUrl) ? lesson : work);
  const tellStatus = (status: PreviewViewStatus) => tellPage('PREVIEW_VIEW_STATUS', status);
  const logToConsole = (text: string, level: PreviewConsoleEntry['level'] = 'error') =>
    pushPreviewConsole({ level, text });

  function mayNavigate(url: string, byPerson: boolean): boolean {
    if (isLoopbackUrl(url)) return true;
    const outcome = openInBrowser(url, byPerson)
      ? '외부 주소는 시스템 브라우저로 보냈습니다'
      : '이동을 막았습니다';
    logToConsole(`${ONLY_LOCAL} ${outcome}: ${url}`, 'warning');
    return false;
  }

  /**
   * Opens a URL in the student's browser. The student is signed in to sites there, so this needs a click, and works
   * only a few times in a row.
   */
  function openInBrowser(url: string, byPerson: boolean): boolean {
    const isOpened = byPerson && parseWebUrl(url) !== undefined && mayOpenBrowser();
    if (isOpened) openOutside(url);
    return isOpened;
  }

  function createDisplayOptions(): Omit<DisplayOptions, 'onEvent'> {
    return {
      getWindow,
      viewOptionsFor: (kind) =>
        kind === 'web'
          ? {} // web pages run without the picker script
          : {
              bridgeScript: readBridgeScript(),
              mayNavigate,
              mayAskLocalServers: true,
              // Lessons and work come from the same server. Without this, a game that hangs would block the lesson.
              ...(kind === 'lesson' && { runsApart: true }),
            },
      onWindowClosed() {
        pickMode = false;
        previewBounds = undefined;
        requestedUrl = undefined;
      },
    };
  }

  function tellNavigation(): void {
    const { view } = inFront();
    tellPage('PREVIEW_NAV_STATE', view?.navigation() ?? { url: '', canGoBack: false, canGoForward: false });
  }

  /** Tells the window's page about the visible page, and the agent about the student's work. */
  function react(from: Display, event: ViewEvent): void {
    const { page, view } = from;
    if (!page) return;
    const isShown = from === inFront();
    const tellFailure = (status: PreviewViewStatus) => {
      page.hasFailed = true;
      if (isShown && page.kind !== 'web') tellStatus(status); // otherwise the student's work would be blamed
    };
    switch (event.kind) {
      case 'loaded':
        page.hasFailed = false;
        if (isShown) tellStatus('loaded');
        if (isShown) tellNavigation();
        if (pickMode) view?.send(IPC_CHANNELS.PREVIEW_PICK_MODE, true);
        break;
      case 'navigated':
        page.currentUrl = event.url;
        if (isShown) tellNavigation();
        break;
      case 'failed':
        tellFailure('failed');
        if (from === work) logToConsole(`페이지 로드 실패: ${withNumber(event.error)}`);
        break;
      case 'console': {
        const { level, text, source } = event;
        if (from === work) pushPreviewConsole({ level, text, ...(source && { source }) });
        break;
      }
      case 'crashed':
        tellFailure('stopped');
        if (from === work) logToConsole(`미리보기 렌더 프로세스 종료: ${event.reason}`);
        break;
      case 'open-request':
        if (!openInBrowser(event.url, event.byPerson))
          logToConsole(`새 창을 막았습니다: ${event.url}`, 'warning');
        break;
      case 'message':
        if (event.channel !== IPC_CHANNELS.PREVIEW_PICKED) break;
        setPickMode(false);
        sendToRenderer('PREVIEW_ELEMENT_PICKED', event.args[0] as PickedElement);
        break;
    }
  }

  function setPickMode(on: boolean): void {
    pickMode = on;
    for (const { view } of [work, lesson]) view?.send(IPC_CHANNELS.PREVIEW_PICK_MODE, on);
  }

  function putLesson(url: string): void {
    lesson.put({ kind: 'lesson', url });
    place();
  }

  /** Opens a page of the student's work. If it is there already, its unsaved changes are kept. */
  function openWork(url: string): void {
    const { page, view } = work;
    const isThere = page?.kind === 'work' && isSamePage(view?.navigation().url ?? '', url);
    if (isThere && work.isShowing(url)) void reload(work, true);
    else putWork(url);
  }

  function putWork(url: string, kind: 'work' | 'web' = 'work'): void {
    clearPreviewConsole();
    work.put({ kind, url });
    place();
  }

  function place(): void {
    for (const display of [work, lesson]) display.place(previewBounds, display === inFront());
    tellNavigation(); // the visible page may have changed
  }

  async function reload({ view }: Display, isAutomatic: boolean): Promise<void> {
    await view?.reload(isAutomatic);
    if (view === work.view && !(isAutomatic && view?.isOutdated())) clearPreviewConsole();
  }

  function closePages(): void {
    for (const display of [work, lesson]) display.clear();
    requestedUrl = undefined;
  }

  /**
   * Waits until the page shows the agent's latest changes, unless its own unsaved changes still keep it from reloading.
   * Undefined if there is no page, or after an abort.
   */
  async function waitForWork(stopped: AbortSignal, isForCapture = false): Promise<Display | undefined> {
    const signal = AbortSignal.any([visit.signal, stopped]);
    await wait(WATCHER_DELAY_MS);
    await wait(Math.max(0, PAGE_RELOAD_MS - sinceFilesChanged()));
    if (isForCapture) await waitForBounds();
    const shown = isForCapture && !work.view ? lesson : work;
    if (shown.view?.isOutdated()) await reload(shown, true);
    await Promise.race([shown.view?.settled(), loadLimit()]);
    return signal.aborted || !shown.view ? undefined : shown; // the student may have left the folder
  }

  const noteOn = ({ view }: Display) => view?.isOutdated() && { note: OUTDATED };

  async function waitForBounds(): Promise<void> {
    for (let waited = 0; !previewBounds && waited < BOUNDS_LIMIT_MS; waited += SETTLE_MS)
      await wait(SETTLE_MS);
  }

  /**
   * Whether the agent may use the page. A link may have led to another program's page, where the student is signed in.
   */
  async function mayAgentUse(url: string): Promise<boolean> {
    const address = parseWebUrl(url); // undefined for a local file
    return !address || chosenPorts.has(address.port) || isOfProject(url);
  }

  return {
    showPreviewView(url, bounds, { home = false, isChosen = false, name = '', isEntered } = {}) {
      if (!isProjectViewUrl(url)) {
        logToConsole(`${ONLY_LOCAL} 열지 않았습니다: ${url}`);
        tellStatus('failed');
        return;
      }
      previewBounds = bounds;
      if (isChosen) chosenPorts.add(new URL(url).port);
      const isNew = home || url !== requestedUrl;
      const before = inFront();
      requestedUrl = url;
      const shown = inFront();
      if (shown !== before) shown.view?.forgetHistory();
      // The agent may have opened the URL already.
      if (isNew && (home || !shown.isShowing(url))) (shown === lesson ? putLesson : openWork)(url);
      else if (shown !== before) tellStatus('loaded');
      place();
      shown.view?.setName(name);
      if (isEntered) shown.view?.focus();
    },
    setPreviewViewBounds(bounds) {
      previewBounds = bounds;
      if (requestedUrl !== undefined && work.page?.kind !== 'web') work.clear();
      requestedUrl = undefined;
      place();
    },
    hidePreviewView() {
      previewBounds = undefined;
      place();
    },
    leaveFolder() {
      visit.abort();
      visit = new AbortController();
      chosenPorts = new Set();
      closePages();
    },
    reloadPreviewView(what) {
      const shown = what === 'work' ? work : inFront();
      if (shown.page?.kind !== 'web') {
        void reload(shown, what === 'work');
      } else if (what === 'work' && sinceFilesChanged() > performance.now() - webPageOpenedAt) {
        return; // no file has changed since the agent opened the web page
      } else if (requestedUrl === undefined) {
        work.clear();
        place();
      } else if (!isLessonPage(requestedUrl)) putWork(requestedUrl);
    },
    setPreviewPickMode: setPickMode,
    previewGoBack: () => inFront().view?.goBack(),
    previewGoForward: () => inFront().view?.goForward(),

    openWork,
    async showWebPage(url, stopped) {
      if (!getWindow()) return { ok: false, reason: NO_WINDOW };
      const signal = AbortSignal.any([visit.signal, stopped]);
      await waitForBounds();
      if (!previewBounds || signal.aborted) return { ok: false, reason: NO_PANE };
      webPageOpenedAt = performance.now() + WATCHER_DELAY_MS; // until then, only earlier changes are reported
      if (work.page?.kind !== 'web' || work.page.url !== url) putWork(url, 'web');
      return { ok: true };
    },
    async interactWithPreview(action, signal) {
      const messages: string[] = []; // texts of the page's dialogs, which are closed because they block the page
      const stopAnswering = work.view?.dismissDialogs((text) => messages.push(text));
      try {
        const view = (await waitForWork(signal))?.view;
        if (!view) return { ok: false, reason: NO_PREVIEW };
        if (work.page?.kind === 'web') return { ok: false, reason: WEB_PAGE_SHOWN };
        const { url } = view.navigation();
        if (!(await mayAgentUse(url))) return { ok: false, reason: FOREIGN_PAGE };
        if (signal.aborted) return { ok: false, reason: NO_PREVIEW };
        const outcome = await operateOnPage(view, action, url);
        if (!outcome.ok && view.isOutdated()) outcome.reason += `\n${OUTDATED}`; // the element may be new
        await wait(SETTLE_MS);
        return withMessages(outcome, messages);
      } finally {
        stopAnswering?.();
      }
    },
    async capturePreview(signal) {
      const shown = await waitForWork(signal, true);
      if (!shown) return null;
      try {
        const png = await shown.view?.capture();
        if (!png) return null;
        const picture = { mediaType: 'image/png', data: Buffer.from(png).toString('base64') } as const;
        return { ...picture, ...noteOn(shown) };
      } catch {
        return null; // the tool reports that nothing is visible
      }
    },
    async readPreviewConsole(signal) {
      const shown = await waitForWork(signal);
      return { attached: shown !== undefined, entries: getPreviewConsole(), ...(shown && noteOn(shown)) };
    },
    async captureGameCover(maxWidth) {
      const { page, view } = work;
      if (!view || page?.kind !== 'work' || !isGameFrontPage(page.currentUrl ?? page.url)) return null;
      try {
        return await view.capture(maxWidth);
      } catch {
        return null; // the previous cover stays
      }
    },
  };
}

function loadLimit(): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(resolve, LOAD_LIMIT_MS).unref();
  });
}

function withMessages(outcome: PreviewActionOutcome, messages: readonly string[]): PreviewActionOutcome {
  if (messages.length === 0) return outcome;
  const told = ` (페이지가 띄운 메시지를 닫았습니다: ${shortenText(JSON.stringify(messages), MAX_MESSAGE_CHARS)})`;
  return outcome.ok
    ? { ok: true, detail: outcome.detail + told }
    : { ok: false, reason: outcome.reason + told };
}
