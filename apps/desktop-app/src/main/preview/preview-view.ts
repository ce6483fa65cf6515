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
import { isGameFrontPage, isLessonPage, isLoopbackUrl, isProjectViewUrl } from './loopback-url';
import { createOutsideGate } from './outside-gate';

/**
 * The picture beside the chat: the student's own work, a lesson, or a page from the web that the agent wants to read.
 * The window's page tells what it wishes to see and where there is room; the agent opens pages too. A lesson has a view
 * of its own, so that whatever the student does in it is there until the next one begins.
 */
export interface PreviewView {
  /**
   * Gives the room, and shows what the window's page wishes. A wish that is repeated leaves the stage as it is, unless
   * `home` asks for the address anew. An address that the student has chosen counts as theirs, whoever answers there.
   */
  showPreviewView(
    url: string,
    bounds: PreviewBounds,
    options?: Omit<PreviewViewShowRequest, 'url' | 'bounds'>,
  ): void;
  /** Gives the room while the student has nothing to show there. */
  setPreviewViewBounds(bounds: PreviewBounds): void;
  /** Takes the room away. What is on the stage goes on unseen. */
  hidePreviewView(): void;
  /** Ends the page of the folder that is left, and the way back to it. */
  leaveFolder(): void;
  /**
   * Reloads what the student sees. With `work`, reloads their work alone, also behind a lesson, as `ShellView` does it
   * automatically. The work comes back where the agent has opened another page.
   */
  reloadPreviewView(what?: 'work'): void;
  /** Lets the student point at an element; the first one that they click is told to the window's page. */
  setPreviewPickMode(on: boolean): void;
  previewGoBack(): void;
  previewGoForward(): void;

  // For the agent; these never fail, and wait for the page that is on its way. After the signal they touch nothing.
  /** Puts a page or a file of the student's in the place of their work, before the window's page has made room for it. */
  openWork(url: string): void;
  showWebPage(url: string, signal: AbortSignal): Promise<WebPageOpenResult>;
  interactWithPreview(action: PreviewAction, signal: AbortSignal): Promise<PreviewActionOutcome>;
  capturePreview(signal: AbortSignal): Promise<PreviewCapture | null>;
  readPreviewConsole(signal: AbortSignal): Promise<PreviewConsoleSnapshot>;

  /** A picture of the student's work for its cover, as PNG; null unless its front page is shown. Never fails. */
  captureGameCover(maxWidth: number): Promise<Uint8Array | null>;
}

export interface PreviewViewOptions {
  getWindow(): ShellWindow | null;
  /** The milliseconds since a file of the project changed last. */
  sinceFilesChanged(): number;
  /** Whether the project itself answers at a web address of this computer. */
  isOfProject(url: string): Promise<boolean>;
  /** What runs beside the student's pages. */
  readBridgeScript(): string;
  /** Tells the window's page how things stand. */
  tellPage: SendToRenderer;
  /** Waits while the window's page is loading. */
  sendToRenderer: SendToRenderer;
  openOutside(url: string): void;
}

/** Within this time a new page is painted, and a click has led to the next one. */
const SETTLE_MS = 120;
/** The window's page makes room at once, unless something covers the stage. */
const ROOM_LIMIT_MS = 1_000;
/** Some pages never finish loading, and can be looked at all the same. */
const LOAD_LIMIT_MS = 5_000;
/** The system tells of a changed file within this time. */
const NOTICE_MS = 100;
/** By then the window's page has had the student's page loaded anew, as it does after a change of the files. */
const FOLLOW_MS = 1_000;
const MAX_MESSAGE_CHARS = 2_000;
const NO_PANE = '미리보기 패널이 아직 열려 있지 않습니다. 미리보기 탭을 먼저 여세요.';
const NO_WINDOW = '창이 없어 웹 페이지를 열 수 없습니다.';
const NO_PREVIEW = '미리보기가 열려 있지 않습니다.';
const WEB_PAGE_SHOWN =
  '지금 미리보기에는 외부 웹 페이지가 열려 있습니다. 이 도구는 학생 프로젝트 화면에서만 씁니다.';
const FOREIGN_PAGE =
  '지금 미리보기에는 다른 프로그램의 페이지가 열려 있습니다. 이 도구는 학생 프로젝트 화면에서만 씁니다.';
const ONLY_LOCAL = '프로젝트 미리보기는 내 컴퓨터 주소만 엽니다.';

export function createPreviewView(options: PreviewViewOptions): PreviewView {
  const { getWindow, sinceFilesChanged, isOfProject, readBridgeScript, openOutside } = options;
  const { tellPage, sendToRenderer } = options;
  const mayLeadOutside = createOutsideGate();
  const work = createDisplay({ ...createDisplayOptions(), onEvent: (event) => react(work, event) });
  const lesson = createDisplay({ ...createDisplayOptions(), onEvent: (event) => react(lesson, event) });
  let room: PreviewBounds | undefined;
  /** What the window's page wanted to see last. */
  let wish: string | undefined;
  /** The ports of the servers whose pages the student has opened in this folder. */
  let chosenPorts = new Set<string>();
  /** Ends when the folder is left. */
  let visit = new AbortController();
  let pickMode = false;

  const inFront = () => (wish !== undefined && isLessonPage(wish) ? lesson : work);
  const tellStatus = (status: PreviewViewStatus) => tellPage('PREVIEW_VIEW_STATUS', status);
  const complain = (text: string, level: PreviewConsoleEntry['level'] = 'error') =>
    pushPreviewConsole({ level, text });

  function mayNavigate(url: string, byPerson: boolean): boolean {
    if (isLoopbackUrl(url)) return true;
    const outcome = leadOutside(url, byPerson)
      ? '외부 주소는 시스템 브라우저로 보냈습니다'
      : '이동을 막았습니다';
    complain(`${ONLY_LOCAL} ${outcome}: ${url}`, 'warning');
    return false;
  }

  /**
   * In their own browser the student is signed in, so only they can open something there. Within one click a page could
   * still ask without end.
   */
  function leadOutside(url: string, byPerson: boolean): boolean {
    const isOpened = byPerson && parseWebUrl(url) !== undefined && mayLeadOutside();
    if (isOpened) openOutside(url);
    return isOpened;
  }

  function createDisplayOptions(): Omit<DisplayOptions, 'onEvent'> {
    return {
      getWindow,
      viewOptionsFor: (kind) =>
        kind === 'web'
          ? {} // it runs without the picker beside it
          : {
              bridgeScript: readBridgeScript(),
              mayNavigate,
              mayAskLocalServers: true,
              // One server sends both, and a game that hangs must not take the lesson along.
              ...(kind === 'lesson' && { runsApart: true }),
            },
      onWindowClosed() {
        pickMode = false;
        room = undefined;
        wish = undefined;
      },
    };
  }

  function tellNavigation(): void {
    const { view } = inFront();
    tellPage('PREVIEW_NAV_STATE', view?.navigation() ?? { url: '', canGoBack: false, canGoForward: false });
  }

  /** The window's page hears of what it shows, the agent of the student's work. */
  function react(from: Display, event: ViewEvent): void {
    const { picture, view } = from;
    if (!picture) return;
    const isShown = from === inFront();
    const tellFailure = (status: PreviewViewStatus) => {
      picture.hasFailed = true;
      if (isShown && picture.kind !== 'web') tellStatus(status); // it would be said of the student's work
    };
    switch (event.kind) {
      case 'loaded':
        picture.hasFailed = false;
        if (isShown) tellStatus('loaded');
        if (isShown) tellNavigation();
        if (pickMode) view?.send(IPC_CHANNELS.PREVIEW_PICK_MODE, true);
        break;
      case 'navigated':
        picture.led = event.url;
        if (isShown) tellNavigation();
        break;
      case 'failed':
        tellFailure('failed');
        if (from === work) complain(`페이지 로드 실패: ${withNumber(event.error)}`);
        break;
      case 'console': {
        const { level, text, source } = event;
        if (from === work) pushPreviewConsole({ level, text, ...(source && { source }) });
        break;
      }
      case 'crashed':
        tellFailure('stopped');
        if (from === work) complain(`미리보기 렌더 프로세스 종료: ${event.reason}`);
        break;
      case 'open-request':
        if (!leadOutside(event.url, event.byPerson)) complain(`새 창을 막았습니다: ${event.url}`, 'warning');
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

  function putWork(url: string, kind: 'work' | 'web' = 'work'): void {
    clearPreviewConsole();
    work.put({ kind, url });
    place();
  }

  function place(): void {
    for (const display of [work, lesson]) display.place(room, display === inFront());
    tellNavigation(); // the window's page may wish for something else than what is there
  }

  function leaveStage(): void {
    for (const display of [work, lesson]) display.clear();
    wish = undefined;
  }

  /** What the agent has written or opened a moment ago is there before it looks at it or uses it. */
  async function settledWork(stopped: AbortSignal, isToBeSeen = false): Promise<Display | undefined> {
    const signal = AbortSignal.any([visit.signal, stopped]);
    await wait(NOTICE_MS);
    await wait(Math.max(0, FOLLOW_MS - sinceFilesChanged()));
    if (isToBeSeen) await settledRoom();
    const shown = isToBeSeen && !work.view ? lesson : work;
    await Promise.race([shown.view?.settled(), loadLimit()]);
    return signal.aborted || !shown.view ? undefined : shown; // the student may have gone to another project
  }

  async function settledRoom(): Promise<void> {
    for (let waited = 0; !room && waited < ROOM_LIMIT_MS; waited += SETTLE_MS) await wait(SETTLE_MS);
  }

  /** The student's page may have led to that of another program, where they are signed in. */
  async function isStudents(url: string): Promise<boolean> {
    const address = parseWebUrl(url); // none for a file that the app has shown
    return !address || chosenPorts.has(address.port) || isOfProject(url);
  }

  return {
    showPreviewView(url, bounds, { home = false, isChosen = false, name = '', isEntered } = {}) {
      if (!isProjectViewUrl(url)) {
        complain(`${ONLY_LOCAL} 열지 않았습니다: ${url}`);
        tellStatus('failed');
        return;
      }
      room = bounds;
      if (isChosen) chosenPorts.add(new URL(url).port);
      const isNew = home || url !== wish;
      const before = inFront();
      wish = url;
      const shown = inFront();
      if (shown !== before) shown.view?.forgetHistory();
      // The agent may have opened it already.
      if (isNew && (home || !shown.isShowing(url))) (shown === lesson ? putLesson : putWork)(url);
      else if (shown !== before) tellStatus('loaded');
      place();
      shown.view?.setName(name);
      if (isEntered) shown.view?.focus();
    },
    setPreviewViewBounds(bounds) {
      room = bounds;
      if (wish !== undefined && work.picture?.kind !== 'web') work.clear();
      wish = undefined;
      place();
    },
    hidePreviewView() {
      room = undefined;
      place();
    },
    leaveFolder() {
      visit.abort();
      visit = new AbortController();
      chosenPorts = new Set();
      leaveStage();
    },
    reloadPreviewView(what) {
      const shown = what === 'work' ? work : inFront();
      if (shown.picture?.kind !== 'web') {
        if (shown === work) clearPreviewConsole();
        shown.view?.reload(what === 'work');
      } else if (wish === undefined) {
        work.clear();
        place();
      } else if (!isLessonPage(wish)) putWork(wish);
    },
    setPreviewPickMode: setPickMode,
    previewGoBack: () => inFront().view?.goBack(),
    previewGoForward: () => inFront().view?.goForward(),

    openWork: (url) => putWork(url),
    async showWebPage(url, stopped) {
      if (!getWindow()) return { ok: false, reason: NO_WINDOW };
      const signal = AbortSignal.any([visit.signal, stopped]);
      await settledRoom();
      if (!room || signal.aborted) return { ok: false, reason: NO_PANE };
      if (work.picture?.kind !== 'web' || work.picture.url !== url) putWork(url, 'web');
      return { ok: true };
    },
    async interactWithPreview(action, signal) {
      const messages: string[] = []; // nobody else would answer them, and the page waits
      const stopAnswering = work.view?.answerQuestions((text) => messages.push(text));
      try {
        const view = (await settledWork(signal))?.view;
        if (!view) return { ok: false, reason: NO_PREVIEW };
        if (work.picture?.kind === 'web') return { ok: false, reason: WEB_PAGE_SHOWN };
        const { url } = view.navigation();
        if (!(await isStudents(url))) return { ok: false, reason: FOREIGN_PAGE };
        if (signal.aborted) return { ok: false, reason: NO_PREVIEW };
        const outcome = await operateOnPage(view, action, url);
        await wait(SETTLE_MS);
        return withMessages(outcome, messages);
      } finally {
        stopAnswering?.();
      }
    },
    async capturePreview(signal) {
      const shown = await settledWork(signal, true);
      if (!shown) return null;
      try {
        const png = await shown.view?.capture();
        return png ? { mediaType: 'image/png', data: Buffer.from(png).toString('base64') } : null;
      } catch {
        return null; // the tool says that there is nothing to see
      }
    },
    async readPreviewConsole(signal) {
      const attached = (await settledWork(signal)) !== undefined;
      return { attached, entries: getPreviewConsole() };
    },
    async captureGameCover(maxWidth) {
      const { picture, view } = work;
      if (!view || picture?.kind !== 'work' || !isGameFrontPage(picture.led ?? picture.url)) return null;
      try {
        return await view.capture(maxWidth);
      } catch {
        return null; // the cover before stays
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
