import { setTimeout as wait } from 'node:timers/promises';
import { shortenText } from '@zolt/agent-protocol/whole-characters';
import {
  clearPreviewConsole,
  getPreviewConsole,
  type PreviewConsoleEntry,
  pushPreviewConsole,
} from '@zolt/agent-runtime/preview/preview-console';
import { IPC_CHANNELS, type SendToRenderer } from '@zolt/agent-runtime/protocol';
import type { PickedElement, PreviewBounds, PreviewViewStatus } from '@zolt/agent-runtime/protocol/preview';
import type {
  PreviewAction,
  PreviewActionOutcome,
  PreviewCapture,
  PreviewConsoleSnapshot,
  WebPageOpenResult,
} from '@zolt/agent-runtime/tools/preview-tools';
import { parseWebUrl } from '@zolt/agent-runtime/web-url';
import type { ShellView, ShellWindow, Unsubscribe, ViewEvent } from '@zolt/desktop-shell/shell';
import { operateOnPage } from './element-script';
import { isGameFrontPage, isLessonPage, isLoopbackUrl, isProjectViewUrl } from './loopback-url';
import { createOutsideGate } from './outside-gate';

/**
 * The picture beside the chat: the student's own work, a lesson, or a page from the web that the agent wants to read.
 * The window's page tells what it wishes to see and where there is room; the agent opens pages too.
 */
export interface PreviewView {
  /**
   * Gives the room, and shows what the window's page wishes. A wish that is repeated leaves the stage as it is, unless
   * `home` asks for the address anew. An address that the student has chosen counts as theirs, whoever answers there.
   */
  showPreviewView(url: string, bounds: PreviewBounds, options?: { home?: boolean; isChosen?: boolean }): void;
  /** Gives the room while the student has nothing to show there. */
  setPreviewViewBounds(bounds: PreviewBounds): void;
  /** Takes the room away. What is on the stage goes on unseen. */
  hidePreviewView(): void;
  /** Ends the page of the folder that is left, and the way back to it. */
  leaveFolder(): void;
  /** Loads the student's page anew; it comes back where the agent has opened another one. */
  reloadPreviewView(): void;
  /** Lets the student point at an element; the first one that they click is told to the window's page. */
  setPreviewPickMode(on: boolean): void;
  previewGoBack(): void;
  previewGoForward(): void;

  // For the agent; these never fail, and wait for the page that is on its way. After the signal they touch nothing.
  /** Puts a page or a file of the student's on the stage, before the window's page has made room for it. */
  openWork(url: string): void;
  showWebPage(url: string): WebPageOpenResult;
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
  /** Tells the window's page. */
  tellPage: SendToRenderer;
  openOutside(url: string): void;
}

/** What is on the stage. */
interface Picture {
  kind: 'work' | 'lesson' | 'web';
  url: string;
  /** Where its page has gone by itself. */
  led?: string;
  /** Where the student was in their work when the lesson covered it. */
  covers?: string | undefined;
}

/** The view that shows the picture. */
interface Stage {
  view: ShellView;
  window: ShellWindow;
  /** A page from the web runs without the picker beside it. */
  isForWeb: boolean;
  /** Stops listening to the window. */
  leaveWindow: Unsubscribe;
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
/** For a page that begins before there is room for it: it may measure itself. */
const FIRST_BOUNDS: PreviewBounds = { x: 0, y: 0, width: 800, height: 600 };
const MAX_MESSAGE_CHARS = 2_000;
const NO_PANE = '미리보기 패널이 아직 열려 있지 않습니다. 미리보기 탭을 먼저 여세요.';
const NO_PREVIEW = '미리보기가 열려 있지 않습니다.';
const WEB_PAGE_SHOWN =
  '지금 미리보기에는 외부 웹 페이지가 열려 있습니다. 이 도구는 학생 프로젝트 화면에서만 씁니다.';
const FOREIGN_PAGE =
  '지금 미리보기에는 다른 프로그램의 페이지가 열려 있습니다. 이 도구는 학생 프로젝트 화면에서만 씁니다.';
const ONLY_LOCAL = '프로젝트 미리보기는 내 컴퓨터 주소만 엽니다.';

export function createPreviewView(options: PreviewViewOptions): PreviewView {
  const { getWindow, sinceFilesChanged, isOfProject, readBridgeScript, tellPage, openOutside } = options;
  const mayLeadOutside = createOutsideGate();
  let picture: Picture | undefined;
  let stage: Stage | undefined;
  let room: PreviewBounds | undefined;
  /** What the window's page wanted to see last. */
  let wish: string | undefined;
  /** The ports of the servers whose pages the student has opened in this folder. */
  let chosenPorts = new Set<string>();
  /** Ends when the folder is left. */
  let visit = new AbortController();
  let pickMode = false;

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

  function tellNavigation({ view }: Stage): void {
    tellPage('PREVIEW_NAV_STATE', view.navigation());
  }

  function react(from: Stage, event: ViewEvent): void {
    if (stage !== from) return;
    switch (event.kind) {
      case 'loaded':
        tellStatus('loaded');
        tellNavigation(from);
        if (pickMode) from.view.send(IPC_CHANNELS.PREVIEW_PICK_MODE, true);
        break;
      case 'navigated':
        if (picture) picture.led = event.url;
        tellNavigation(from);
        break;
      case 'failed':
        if (!from.isForWeb) tellStatus('failed'); // it would be said of the student's work
        complain(`페이지 로드 실패: ${event.error}`);
        break;
      case 'console': {
        const { level, text, source } = event;
        pushPreviewConsole({ level, text, ...(source && { source }) });
        break;
      }
      case 'crashed':
        complain(`미리보기 렌더 프로세스 종료: ${event.reason}`);
        break;
      case 'open-request':
        if (!leadOutside(event.url, event.byPerson)) complain(`새 창을 막았습니다: ${event.url}`, 'warning');
        break;
      case 'message':
        if (event.channel !== IPC_CHANNELS.PREVIEW_PICKED) break;
        pickMode = false;
        tellPage('PREVIEW_ELEMENT_PICKED', event.args[0] as PickedElement);
        break;
    }
  }

  /** Its page loads also while there is no room for it. */
  function put(next: Picture): void {
    const shown = openStage(next.kind === 'web');
    if (!shown) return;
    picture = next;
    place();
    void load(shown, next.url);
  }

  function putWish(url: string): void {
    const covers = picture?.kind === 'work' ? addressOf(picture) : picture?.covers;
    put(isLessonPage(url) ? { kind: 'lesson', url, covers } : { kind: 'work', url });
  }

  /** The view of the open window: the one there is, or a new one in place of another kind. */
  function openStage(isForWeb: boolean): Stage | undefined {
    const window = getWindow();
    if (!window) return undefined;
    if (stage?.isForWeb === isForWeb && stage.window === window) return stage;
    clearStage();
    const opened: Stage = {
      view: window.createView(
        isForWeb ? {} : { bridgeScript: readBridgeScript(), mayNavigate, mayAskLocalServers: true },
      ),
      window,
      isForWeb,
      leaveWindow: window.on('closed', () => {
        pickMode = false;
        room = undefined;
        forgetAll();
      }),
    };
    stage = opened;
    opened.view.on((event) => react(opened, event));
    opened.view.setBounds(FIRST_BOUNDS);
    return opened;
  }

  function place(): void {
    if (room) stage?.view.setBounds(toWholePixels(room));
    stage?.view.setVisible(room !== undefined);
  }

  function load({ view }: Stage, url: string): Promise<void> {
    clearPreviewConsole();
    return view.load(url).catch(() => undefined); // the view reports it as an event
  }

  function clearStage(): void {
    stage?.leaveWindow();
    stage?.view.close();
    stage = undefined;
    picture = undefined;
  }

  function forgetAll(): void {
    clearStage();
    wish = undefined;
  }

  /** What the agent has written or opened a moment ago is there before it looks at it or uses it. */
  async function settledStage(stopped: AbortSignal, isToBeSeen = false): Promise<Stage | undefined> {
    const signal = AbortSignal.any([visit.signal, stopped]);
    await wait(NOTICE_MS);
    await wait(Math.max(0, FOLLOW_MS - sinceFilesChanged()));
    if (isToBeSeen) await settledRoom();
    await Promise.race([stage?.view.settled(), loadLimit()]);
    return signal.aborted ? undefined : stage; // the student may have gone to another project
  }

  async function settledRoom(): Promise<void> {
    for (let waited = 0; !room && waited < ROOM_LIMIT_MS; waited += SETTLE_MS) await wait(SETTLE_MS);
  }

  /** The student's page may have led to that of another program, where they are signed in. */
  async function isStudents(url: string): Promise<boolean> {
    const address = parseWebUrl(url); // none for a file that the app has shown
    return !address || chosenPorts.has(address.port) || isOfProject(url);
  }

  /** While a lesson covers the student's work, a picture is taken of the work. */
  async function withWorkOnStage<T>(shown: Stage, take: () => Promise<T>): Promise<T> {
    const lesson = picture;
    const address = lesson ? addressOf(lesson) : '';
    if (!room || lesson?.covers === undefined || !isLessonPage(address)) return take();
    try {
      await Promise.race([load(shown, lesson.covers), loadLimit()]);
      await wait(SETTLE_MS);
      return await take();
    } finally {
      if (picture === lesson) void load(shown, address); // nobody has asked for something else meanwhile
    }
  }

  return {
    showPreviewView(url, bounds, { home = false, isChosen = false } = {}) {
      if (!isProjectViewUrl(url)) {
        complain(`${ONLY_LOCAL} 열지 않았습니다: ${url}`);
        tellStatus('failed');
        return;
      }
      room = bounds;
      if (isChosen) chosenPorts.add(new URL(url).port);
      const isNew = home || url !== wish;
      wish = url;
      // The agent may have opened it already.
      if (isNew && (home || url !== picture?.url)) putWish(url);
      place();
    },
    setPreviewViewBounds(bounds) {
      room = bounds;
      if (wish !== undefined && picture?.kind !== 'web') clearStage();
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
      forgetAll();
    },
    reloadPreviewView() {
      if (picture?.kind !== 'web') {
        clearPreviewConsole();
        stage?.view.reload();
      } else if (wish === undefined) clearStage();
      else putWish(wish);
    },
    setPreviewPickMode(on) {
      pickMode = on;
      stage?.view.send(IPC_CHANNELS.PREVIEW_PICK_MODE, on);
    },
    previewGoBack: () => stage?.view.goBack(),
    previewGoForward: () => stage?.view.goForward(),

    openWork: (url) => put({ kind: 'work', url }),
    showWebPage(url) {
      if (!room) return { ok: false, reason: NO_PANE };
      if (picture?.kind !== 'web' || picture.url !== url) put({ kind: 'web', url });
      return stage ? { ok: true } : { ok: false, reason: '창이 없어 웹 페이지를 열 수 없습니다.' };
    },
    async interactWithPreview(action, signal) {
      const messages: string[] = []; // nobody else would answer them, and the page waits
      const stopAnswering = stage?.view.answerQuestions((text) => messages.push(text));
      try {
        const shown = await settledStage(signal);
        if (!shown) return { ok: false, reason: NO_PREVIEW };
        if (shown.isForWeb) return { ok: false, reason: WEB_PAGE_SHOWN };
        const { url } = shown.view.navigation();
        if (!(await isStudents(url))) return { ok: false, reason: FOREIGN_PAGE };
        const outcome = await operateOnPage(shown.view, action, url);
        await wait(SETTLE_MS);
        return withMessages(outcome, messages);
      } finally {
        stopAnswering?.();
      }
    },
    async capturePreview(signal) {
      const shown = await settledStage(signal, true);
      if (!shown) return null;
      try {
        const png = await withWorkOnStage(shown, () => shown.view.capture());
        return png && { mediaType: 'image/png', data: Buffer.from(png).toString('base64') };
      } catch {
        return null; // the tool says that there is nothing to see
      }
    },
    async readPreviewConsole(signal) {
      const attached = (await settledStage(signal)) !== undefined;
      return { attached, entries: getPreviewConsole() };
    },
    async captureGameCover(maxWidth) {
      const shown = stage;
      if (!shown || shown.isForWeb) return null;
      try {
        return await withWorkOnStage(shown, async () =>
          picture && isGameFrontPage(addressOf(picture)) ? shown.view.capture(maxWidth) : null,
        );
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

function addressOf({ led, url }: Picture): string {
  return led ?? url;
}

function toWholePixels({ x, y, width, height }: PreviewBounds): PreviewBounds {
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.max(0, Math.round(width)),
    height: Math.max(0, Math.round(height)),
  };
}
