import { setTimeout as wait } from 'node:timers/promises';
import {
  clearPreviewConsole,
  type PreviewConsoleEntry,
  pushPreviewConsole,
} from '@zolt/agent-runtime/preview-console';
import { IPC_CHANNELS, type SendToRenderer } from '@zolt/agent-runtime/protocol';
import type { PickedElement, PreviewBounds, PreviewViewStatus } from '@zolt/agent-runtime/protocol/preview';
import type {
  PreviewAction,
  PreviewActionOutcome,
  PreviewCapture,
  WebPageOpenResult,
} from '@zolt/agent-runtime/tools/preview-tools';
import { parseWebUrl } from '@zolt/agent-runtime/web-url';
import type { ShellView, ShellWindow, Unsubscribe, ViewEvent } from '@zolt/desktop-shell/shell';
import { operateOnPage } from './element-script';
import { isGameFrontPage, isLessonPage, isLoopbackUrl, isProjectViewUrl } from './loopback-url';
import { createOutsideGate } from './outside-gate';

/** The page beside the chat: the student's own work, or one from the web that the agent wants to read. */
export interface PreviewView {
  /** Shows the student's work. An address that is shown already stays as it is, unless `home` asks for it anew. */
  showPreviewView(url: string, bounds: PreviewBounds, options?: { home?: boolean }): void;
  hidePreviewView(): void;
  /** Ends the page of the folder before, which would go on unseen, and the way back to it. */
  enterFolder(folder: string): void;
  setPreviewViewBounds(bounds: PreviewBounds): void;
  reloadPreviewView(): void;
  /** Lets the student point at an element; the first one that they click is told to the window's page. */
  setPreviewPickMode(on: boolean): void;
  previewGoBack(): void;
  previewGoForward(): void;
  isPreviewAttached(): boolean;

  // For the agent; these never fail.
  /** The window's page is about to ask for something that the agent will look at next. */
  expectPage(): void;
  showWebPage(url: string): WebPageOpenResult;
  interactWithPreview(action: PreviewAction): Promise<PreviewActionOutcome>;
  capturePreview(): Promise<PreviewCapture | null>;

  /** A picture of the student's work for its cover, as PNG; null unless its front page is shown. Never fails. */
  captureGameCover(maxWidth: number): Promise<Uint8Array | null>;
}

export interface PreviewViewOptions {
  getWindow(): ShellWindow | null;
  /** What runs beside the student's pages. */
  readBridgeScript(): string;
  /** Tells the window's page. */
  tellPage: SendToRenderer;
  openOutside(url: string): void;
}

/** A view with what it was asked to show. */
interface Stage {
  view: ShellView;
  window: ShellWindow;
  /** The student's own page runs with the picker beside it; a page from the web runs alone. */
  kind: 'project' | 'web';
  loadedUrl?: string;
  isVisible: boolean;
  /** Stops listening to the window. */
  leaveWindow: Unsubscribe;
}

/** Within this time a new page is painted, and a click has led to the next one. */
const SETTLE_MS = 120;
/** The window's page answers at once, unless something covers the preview. */
const WISH_LIMIT_MS = 1_000;
/** Some pages never finish loading, and can be looked at all the same. */
const LOAD_LIMIT_MS = 5_000;
const NO_PANE = '미리보기 패널이 아직 열려 있지 않습니다. 미리보기 탭을 먼저 여세요.';
const NO_PREVIEW = '미리보기가 열려 있지 않습니다.';
const WEB_PAGE_SHOWN =
  '지금 미리보기에는 외부 웹 페이지가 열려 있습니다. 이 도구는 학생 프로젝트 화면에서만 씁니다.';
const ONLY_LOCAL = '프로젝트 미리보기는 내 컴퓨터 주소만 엽니다.';

export function createPreviewView(options: PreviewViewOptions): PreviewView {
  const { getWindow, readBridgeScript, tellPage, openOutside } = options;
  const mayLeadOutside = createOutsideGate();
  let stage: Stage | undefined;
  let openFolder: string | undefined;
  /** Where the window's page has room for the view; none while it shows something else there. */
  let room: PreviewBounds | undefined;
  /** What the window's page asked for last. */
  let rendererUrl: string | undefined;
  /** The student's work that was shown last; a lesson is none. */
  let workUrl: string | undefined;
  /** Rises with every wish for another page. */
  let stageGeneration = 0;
  let pickMode = false;
  /** Settles when the page that the agent has asked for is on the stage. */
  let expected: Promise<void> | undefined;
  let onShown = () => {};

  const tellStatus = (status: PreviewViewStatus) => tellPage('PREVIEW_VIEW_STATUS', status);
  const complain = (text: string, level: PreviewConsoleEntry['level'] = 'error') =>
    pushPreviewConsole({ level, text });

  function mayNavigate(url: string): boolean {
    if (isLoopbackUrl(url)) return true;
    if (parseWebUrl(url) && mayLeadOutside()) {
      openOutside(url);
      complain(`${ONLY_LOCAL} 외부 주소는 시스템 브라우저로 보냈습니다: ${url}`, 'warning');
    } else {
      complain(`${ONLY_LOCAL} 이동을 막았습니다: ${url}`, 'warning');
    }
    return false;
  }

  function rememberWork(url: string): void {
    if (parseWebUrl(url) && !isLessonPage(url)) workUrl = url;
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
        if (from.kind === 'project') rememberWork(event.url);
        tellNavigation(from);
        break;
      case 'failed':
        if (from.kind === 'project') tellStatus('failed'); // it would be said of the student's work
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
        // A page can ask without end, also within the one click of the student that it takes to open something.
        if (event.byPerson && parseWebUrl(event.url) && mayLeadOutside()) openOutside(event.url);
        break;
      case 'message':
        if (event.channel !== IPC_CHANNELS.PREVIEW_PICKED) break;
        pickMode = false;
        tellPage('PREVIEW_ELEMENT_PICKED', event.args[0] as PickedElement);
        break;
    }
  }

  /** The view of that kind in the open window: the one there is, or a new one in place of another. */
  function enter(kind: Stage['kind']): Stage | undefined {
    const window = getWindow();
    if (!window) return undefined;
    if (stage?.kind === kind && stage.window === window) return stage;
    dispose();
    const view = window.createView(
      kind === 'project' ? { bridgeScript: readBridgeScript(), mayNavigate } : {},
    );
    const entered: Stage = {
      view,
      window,
      kind,
      isVisible: false,
      leaveWindow: window.on('closed', () => {
        pickMode = false;
        dispose();
      }),
    };
    stage = entered;
    view.on((event) => react(entered, event));
    return entered;
  }

  function place(shown: Stage, bounds: PreviewBounds): void {
    shown.view.setBounds(toWholePixels(bounds));
    shown.view.setVisible(true);
    shown.isVisible = true;
  }

  function load(shown: Stage, url: string): Promise<void> {
    shown.loadedUrl = url;
    clearPreviewConsole();
    return shown.view.load(url).catch(() => undefined); // the view reports it as an event
  }

  /** What the agent has opened a moment ago is there before it looks at it or uses it. */
  async function settledStage(): Promise<Stage | undefined> {
    const askedIn = openFolder;
    await expected;
    await Promise.race([stage?.view.settled(), wait(LOAD_LIMIT_MS, undefined, { ref: false })]);
    return askedIn === openFolder ? stage : undefined; // the student may have gone to another project
  }

  function dispose(): void {
    stage?.leaveWindow();
    stage?.view.close();
    stage = undefined;
    rendererUrl = undefined;
    workUrl = undefined;
    stageGeneration += 1;
  }

  /** While a lesson covers the student's work, a picture is taken of the work. */
  async function withWorkOnStage<T>(shown: Stage, take: () => Promise<T>): Promise<T> {
    const lesson = shown.view.navigation().url || shown.loadedUrl || '';
    const isCovered = shown.kind === 'project' && shown.isVisible && isLessonPage(lesson);
    if (!isCovered || workUrl === undefined || workUrl === lesson) return take();
    const generation = stageGeneration;
    try {
      await load(shown, workUrl);
      await wait(SETTLE_MS);
      return await take();
    } finally {
      if (stage === shown && stageGeneration === generation) void load(shown, lesson);
    }
  }

  return {
    showPreviewView(url, bounds, { home = false } = {}) {
      onShown();
      if (!isProjectViewUrl(url)) {
        complain(`${ONLY_LOCAL} 열지 않았습니다: ${url}`);
        tellStatus('failed');
        return;
      }
      const shown = enter('project');
      if (!shown) return;
      const isAsked = url !== rendererUrl || home;
      rendererUrl = url;
      if (isAsked) stageGeneration += 1;
      rememberWork(url);
      room = bounds;
      place(shown, bounds);
      if (isAsked && (url !== shown.loadedUrl || home)) void load(shown, url);
    },
    hidePreviewView() {
      room = undefined;
      if (!stage) return;
      stage.isVisible = false;
      stage.view.setVisible(false);
    },
    enterFolder(folder) {
      if (folder !== openFolder) dispose();
      openFolder = folder;
    },
    setPreviewViewBounds(bounds) {
      room = bounds;
      stage?.view.setBounds(toWholePixels(bounds));
    },
    reloadPreviewView() {
      if (!stage?.loadedUrl) return;
      clearPreviewConsole();
      stage.view.reload();
    },
    setPreviewPickMode(on) {
      pickMode = on;
      stage?.view.send(IPC_CHANNELS.PREVIEW_PICK_MODE, on);
    },
    previewGoBack: () => stage?.view.goBack(),
    previewGoForward: () => stage?.view.goForward(),
    isPreviewAttached: () => stage !== undefined,

    expectPage() {
      const shown = new Promise<void>((resolve) => {
        onShown = resolve;
      });
      expected = Promise.race([shown, wait(WISH_LIMIT_MS, undefined, { ref: false })]);
    },
    showWebPage(url) {
      if (!room) return { ok: false, reason: NO_PANE };
      const shown = enter('web');
      if (!shown) return { ok: false, reason: '창이 없어 웹 페이지를 열 수 없습니다.' };
      stageGeneration += 1;
      rendererUrl = undefined; // so that the page's next wish brings the student's work back
      place(shown, room);
      if (url !== shown.loadedUrl) void load(shown, url);
      return { ok: true };
    },
    async interactWithPreview(action) {
      const shown = await settledStage();
      if (!shown) return { ok: false, reason: NO_PREVIEW };
      if (shown.kind === 'web') return { ok: false, reason: WEB_PAGE_SHOWN };
      const outcome = await operateOnPage(shown.view, action);
      await wait(SETTLE_MS);
      return outcome;
    },
    async capturePreview() {
      const shown = await settledStage();
      if (!shown?.loadedUrl) return null;
      try {
        const png = await withWorkOnStage(shown, () => shown.view.capture());
        return png && { mediaType: 'image/png', data: Buffer.from(png).toString('base64') };
      } catch {
        return null; // the tool says that there is nothing to see
      }
    },
    async captureGameCover(maxWidth) {
      const shown = stage;
      if (shown?.kind !== 'project' || !shown.loadedUrl) return null;
      try {
        return await withWorkOnStage(shown, async () => {
          const url = shown.view.navigation().url || shown.loadedUrl || '';
          return isGameFrontPage(url) ? shown.view.capture(maxWidth) : null;
        });
      } catch {
        return null; // the cover before stays
      }
    },
  };
}

function toWholePixels({ x, y, width, height }: PreviewBounds): PreviewBounds {
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.max(0, Math.round(width)),
    height: Math.max(0, Math.round(height)),
  };
}
