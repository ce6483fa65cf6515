import { EventEmitter, once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { createSerialChain } from '../../serial-chain';
import type { ShellTheme, ShellView, ViewBounds, ViewEvent, ViewNavigation, ViewOptions } from '../../shell';
import { subscribe } from '../../subscribe';
import type { BrowserEvent, DevToolsPipe } from '../devtools-pipe';
import { linkPage, type PageLink } from '../page-link';
import { createPageTarget, type PageTarget } from '../page-target';
import type { PausedRequest } from '../web-request';
import { limitAddresses } from './beside-page/address-limit';
import { keepLinksInPlace } from './beside-page/links-in-place';
import { createPersonClicks } from './beside-page/person-clicks';
import { createFloodGate } from './flood-gate';
import { createPageDialogs } from './page-dialogs';
import {
  cutOut,
  drawNext,
  heedWorkers,
  moveInHistory,
  passWorkers,
  readHistory,
  runScript,
  takePicture,
} from './view-actions';
import { createConsoleReader } from './view-console';
import { addViewFrame, LOCAL_NETWORK_PERMISSIONS, type ViewFrame } from './view-frame';
import { createViewRequests } from './view-requests';

/** A view, and what the window hands on to it. */
export interface EmbeddedView extends ShellView {
  readonly mayAskLocalServers: boolean;
  /** Whether the view shows its pages in that frame. */
  owns(frameId: string): boolean;
  /** Whether the event comes from the view's own process, or is about its frame. */
  concerns(event: BrowserEvent): boolean;
  /** Whether the person has just clicked in the page, and after the given time. */
  isClicked(since: number): boolean;
  /** The window's page has loaded, without the frame. */
  onWindowLoaded(page: PageTarget): void;
  /** The frame runs in a process of its own from now on. */
  onAttached(sessionId: string): void;
  onEvent(event: BrowserEvent): void;
  onRequest(request: PausedRequest): Promise<void>;
  /**
   * Keeps a page with unsaved changes if an automatic reload is about to replace it. Otherwise returns false: no page may
   * keep the view for itself.
   */
  refuseReload(): boolean;
  /** The page sends more messages to the window than that can bear. */
  onFlood(): void;
}

export interface ViewHost {
  devTools: DevToolsPipe;
  theme: ShellTheme;
  /** Frames of all views come and go one after another, so that none begins in a process that is ending. */
  inTurn<Result>(task: () => Promise<Result>): Promise<Result>;
  onClosed(): void;
}

/** Longer than a page that is only busy takes to answer. */
const ANSWER_LIMIT_MS = 2_000;
const BRIDGE_WORLD = 'shell';
const LINKS_WORLD = 'shell-links';
/**
 * Without `replaceState`, a reload would send the form again that has led to the page. `location.replace` is for pages
 * whose own code has replaced `history`: it loses the hash and the scroll position.
 */
const RELOAD_BY_GET = `try { window.history.replaceState(window.history.state, ''); location.reload() }
  catch { location.replace(location.href.split('#')[0]) }`;

/** A page that the app has asked for, until it has loaded or failed. */
interface Load {
  url: string;
  /**
   * `asked`: the frame still shows the page before. `answered`: the browser has the new page and is about to show it.
   * `begun`: the frame shows the new page, which is still loading.
   */
  phase: 'asked' | 'answered' | 'begun';
}

/**
 * A view in a frame of the window's page. A frame that gets stuck is thrown away with its process.
 *
 * How a page loads: the app asks for it (`start`, `reload`), or the page before leads to it. From `onPageBegun` on, the
 * frame shows it; with `onStoppedLoading`, it has loaded. `settle` ends every load, also one that fails.
 */
export function createEmbeddedView(
  options: ViewOptions,
  { devTools, theme, inTurn, onClosed }: ViewHost,
): EmbeddedView {
  const events = new EventEmitter().setMaxListeners(0); // many callers may wait for a page that never stops loading
  const { mayAskLocalServers = false } = options;
  const clicks = createPersonClicks();
  const pictures = createSerialChain();
  const requests = createViewRequests(options, clicks.isCause, devTools.send);
  const dialogs = createPageDialogs({
    dismiss: () => page?.tell('Page.handleJavaScriptDialog', { accept: false }),
    floodGate: () => floodGate,
    stop,
  });

  /** The window's page, which contains the frame. */
  let page: PageTarget | undefined;
  let frame: ViewFrame | undefined;
  let bounds: ViewBounds = { x: 0, y: 0, width: 0, height: 0 };
  let isVisible = false;
  let name = '';
  /** The frame has the focus, but not the page that is loading in it: `onStoppedLoading` passes it on. */
  let isFocusPending = false;
  let isClosed = false;

  /** The process of the page in the frame. */
  let target: PageTarget | undefined;
  let link: PageLink | undefined;
  /** The process is about to end: its events are ignored. */
  let isEnding = false;
  /** Ends `watchLoading` when the page has loaded, or another takes its place. */
  let watch = new AbortController();
  /** Counts anew only when the app asks for a page: a page can also reload itself without end. */
  let floodGate = createFloodGate();

  let load: Load | undefined;
  /** Also true for pages that the app has not asked for, such as the target of a link. */
  let isLoading = false;
  /** While it is `asked`, the frame still shows the old page: when that stops loading, the reload goes on. */
  let reloading: 'asked' | 'begun' | undefined;
  /** Automatic reloads that the page can still refuse because of unsaved changes. Several can wait for a busy page. */
  let refusableReloads = 0;
  /** The address that is loading was shown before. If a script made it up, its server answers 404: see `onRequest`. */
  let isReturning = false;
  /** The page that is loading comes from its server. Otherwise a service worker has answered. */
  let isServerAsked = false;
  /** The page has sent a form, which must not be sent twice. */
  let hasPosted = false;
  /** The address that could not be loaded. The frame shows the browser's own error page. */
  let failedUrl: string | undefined;
  let navigation: ViewNavigation = { url: '', canGoBack: false, canGoForward: false };
  /** Changes of the address that follow each other quickly are reported as one. */
  let isNavigationReportPending = false;

  /** Keeps reports in order, although the browser is asked for more in between. */
  let reports = Promise.resolve();
  const readConsoleLine = createConsoleReader(requests.toApp);
  const leaveTheme = theme.onChange(tellTheme);

  const report = (event: ViewEvent) => void events.emit('event', event);

  function reportLater(find: () => ViewEvent | Promise<ViewEvent>): void {
    reports = reports
      .then(find)
      .then(report)
      .catch(() => {}); // the window has just closed
  }

  /** What a page takes for the system's theme is the one that the person has chosen for the app. */
  function tellTheme(): void {
    const value = theme.source === 'system' ? '' : theme.source;
    target?.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
  }

  /** Takes the frame away. A process that is stuck ends with it, or it would be given to the next frame. */
  async function endFrame(isKnownStuck = false): Promise<void> {
    const [ended, process] = [frame, target];
    frame = undefined;
    isEnding = true;
    if (process && (isKnownStuck || (await isStuck()))) {
      const isDead = once(events, 'process-ended');
      process.tell('Page.crash');
      await Promise.race([isDead, delay(ANSWER_LIMIT_MS)]);
      // The browser breaks down over a question whose frame is gone, and only a page that has ended asks no more.
      await page?.ask('Page.handleJavaScriptDialog', { accept: false }).catch(() => {}); // none is open
    }
    ended?.remove();
    forgetProcess();
  }

  function forgetProcess(): void {
    target = undefined;
    link = undefined;
    dialogs.forget();
    isEnding = false;
    watch.abort();
  }

  function renewFrame(isKnownStuck = false): void {
    inTurn(async () => {
      await endFrame(isKnownStuck);
      if (!page || isClosed) return;
      frame = await addViewFrame(page, mayAskLocalServers ? LOCAL_NETWORK_PERMISSIONS : []);
      page.tell('Page.resetNavigationHistory'); // its steps belong to the former frame
      frame.place(bounds);
      frame.show(isVisible);
      frame.name(name);
      if (isFocusPending) frame.focus();
      continueLoad(); // at once: with an `await` since the new frame was set, `start` could begin the same load, too
    }).catch(() => {}); // the window has just closed
  }

  function linkBridge(shown: PageTarget, bridgeScript: string): PageLink {
    return linkPage(shown, {
      functions: [`function (bridge) {\n${bridgeScript}\n}`],
      world: BRIDGE_WORLD,
      request: async (channel) => {
        throw new Error(`Nothing answers "${channel}".`);
      },
      notify: (channel, args) => report({ kind: 'message', channel, args }),
    });
  }

  /** Resolves to true when the page gets stuck, or to false once `isOver`. */
  async function getsStuck(isOver: () => boolean): Promise<boolean> {
    while (!isOver()) {
      await delay(ANSWER_LIMIT_MS);
      if (!isOver() && (await isStuck()) && !isOver()) return true;
    }
    return false;
  }

  /** Whether the page loops or has a dialog open. Its process then answers nothing, and starts no other page. */
  async function isStuck(): Promise<boolean> {
    if (!target) return false;
    if (dialogs.isOpen()) return true;
    const isAnswered = () => false; // also by an error: the page is just changing
    const answer = target.ask('Runtime.evaluate', { expression: '0' }).then(isAnswered, isAnswered);
    return Promise.race([answer, delay(ANSWER_LIMIT_MS, true)]);
  }

  function start(url: string, isReturn = false): void {
    settle(new Error('ERR_ABORTED'));
    reloading = undefined;
    refusableReloads = 0;
    isReturning = isReturn;
    watch.abort();
    floodGate = createFloodGate();
    isLoading = true;
    load = { url, phase: 'asked' };
    continueLoad();
  }

  /** Begins the load that the app has asked for. Without a frame, `renewFrame` does so later. */
  function continueLoad(): void {
    if (!load || !frame || !page) return;
    navigate(load, frame, page).catch(() => {}); // the window's page starts anew, and then the view does too
  }

  async function navigate(current: Load, currentFrame: ViewFrame, windowPage: PageTarget): Promise<void> {
    const isOvertaken = () => load !== current || frame !== currentFrame;
    const isUseless = await isStuck();
    if (isOvertaken()) return;
    if (isUseless) return renewFrame(true);
    void getsStuck(() => isOvertaken() || current.phase === 'begun').then((isInTheWay) => {
      if (isInTheWay) renewFrame(true); // the page before has begun to loop
    });
    passWorkers(target ?? windowPage); // until its first page, the frame runs in the process of the window's page
    const params = { url: requests.admit(current.url), frameId: currentFrame.frameId };
    const answer = await windowPage.ask<{ errorText?: string; loaderId?: string }>('Page.navigate', params);
    if (isOvertaken()) return;
    if (answer.errorText) {
      settle(new Error(answer.errorText.replace('net::', '')));
      isLoading = answer.errorText !== 'net::ERR_ABORTED'; // the browser loads its error page next
    } else if (!answer.loaderId) {
      settle(); // another place of the same page
    } else if (current.phase === 'asked') {
      current.phase = 'answered'; // a load that goes on in a new frame may already have begun in the old one
    }
  }

  async function reload(isAutomatic: boolean): Promise<void> {
    const current = load;
    if (current && current.phase !== 'begun') {
      load = { ...current, phase: 'asked' }; // the answer that is on its way may be older than the change
      return continueLoad();
    }
    const url = failedUrl ?? navigation.url;
    if (!url) return;
    isLoading = true;
    reloading = 'asked';
    const isUseless = failedUrl !== undefined || (await isStuck());
    if (load && load !== current) return; // the app has asked for another page meanwhile
    if (!target || isUseless) return start(url, true);
    if (load) load.phase = 'asked'; // the reloaded page ends it
    isReturning = true;
    floodGate = createFloodGate();
    passWorkers(target);
    target.tell('Network.setCacheDisabled', { cacheDisabled: true });
    if (isAutomatic) refusableReloads++;
    target.tell('Runtime.evaluate', { expression: isAutomatic ? RELOAD_BY_GET : 'location.reload()' });
  }

  /** The frame shows another page, which may be the browser's own error page. */
  function onPageBegun({ url, urlFragment = '', unreachableUrl }: BrowserEvent['params']): void {
    if (url === 'about:blank') return;
    const isByWorker = /^http/.test(unreachableUrl ?? url) && !isServerAsked;
    isServerAsked = false;
    failedUrl = unreachableUrl && requests.toApp(unreachableUrl);
    if (reloading) reloading = 'begun';
    if (load && (reloading || load.phase === 'answered')) load.phase = 'begun';
    void watchLoading();
    isReturning = false;
    if (failedUrl === undefined) onAddressChanged(url + urlFragment);
    if (isByWorker && !load && !reloading && !hasPosted) {
      void reload(false); // from the server: the service worker may have answered with an old page
      return;
    }
    if (!reloading) heedAllWorkers();
    if (failedUrl !== undefined) report({ kind: 'failed', url: failedUrl, error: requests.failure() });
  }

  /**
   * Reports a page as crashed when it hangs while it is loading, and as loaded when it answers again: the browser may say
   * so only after minutes, if a picture never comes.
   */
  async function watchLoading(): Promise<void> {
    watch.abort();
    watch = new AbortController();
    const { signal } = watch;
    const isOver = () => isEnding || signal.aborted;
    while (await getsStuck(isOver)) {
      settle(new Error('ERR_TIMED_OUT'));
      if (dialogs.isOpen() || failedUrl !== undefined) continue; // it waits for the person, or is the error page
      reportLater(() => ({ kind: 'crashed', reason: 'It gave no answer while it was loading.' }));
      const answer = target?.ask('Runtime.evaluate', { expression: '0' }).then(() => true);
      const isBack = await answer?.catch(() => false); // it has ended
      if (isBack && !isOver()) reportLater(() => ({ kind: 'loaded' }));
    }
  }

  function onStoppedLoading(): void {
    if (reloading === 'asked') return;
    watch.abort();
    if (isFocusPending && target) {
      isFocusPending = false;
      frame?.handKeysOn();
    }
    if (reloading) heedAllWorkers();
    reloading = undefined;
    const isFailed = failedUrl !== undefined;
    if (!isFailed) reportLater(() => ({ kind: 'loaded' }));
    const current = load;
    if (!current) settle();
    else if (current.phase !== 'asked' && !isFailed) {
      reports.then(() => {
        if (load === current && current.phase !== 'asked') settle(); // something else may have been asked for meanwhile
      });
    }
  }

  /** Nothing is loading any more: settles what `load` and `settled` have returned. */
  function settle(error?: Error): void {
    load = undefined;
    isLoading = false;
    events.emit('settled', error);
  }

  function onAddressChanged(url: string): void {
    navigation = { ...navigation, url: requests.toApp(url) };
    if (isNavigationReportPending) return;
    isNavigationReportPending = true;
    reportLater(async () => {
      isNavigationReportPending = false;
      await isStuck(); // a round trip: the browser adds the step to its history only after this event
      const history = page && (await readHistory(page));
      navigation = { ...navigation, ...history };
      return { kind: 'navigated', ...navigation };
    });
  }

  const move = async (step: number) => page && moveInHistory(page, step);

  /** Ends a page that would keep everybody busy. */
  function stop(reason: string): void {
    isEnding = true;
    reportLater(() => ({ kind: 'crashed', reason }));
    settle(new Error('ERR_ABORTED'));
    renewFrame();
  }

  function heedAllWorkers(): void {
    for (const loading of [target, page]) if (loading) heedWorkers(loading);
  }

  return {
    mayAskLocalServers,
    owns: (frameId) => frame?.frameId === frameId,
    concerns: ({ sessionId, params }) =>
      sessionId === target?.sessionId || (frame !== undefined && params.frameId === frame.frameId),
    isClicked: clicks.isCause,
    onWindowLoaded(windowPage) {
      page = windowPage;
      frame = undefined;
      forgetProcess();
      if (!load && navigation.url) start(navigation.url, true);
      renewFrame();
    },
    onAttached(sessionId) {
      if (!frame) return;
      target = createPageTarget(devTools, { sessionId, frameId: frame.frameId });
      link = options.bridgeScript === undefined ? undefined : linkBridge(target, options.bridgeScript);
      target.tell('Log.enable');
      tellTheme();
      clicks.follow(target);
      dialogs.follow(target);
      target.tell('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${keepLinksInPlace})(); (${limitAddresses})();`,
        worldName: LINKS_WORLD,
      });
      target.tell('Runtime.runIfWaitingForDebugger');
    },
    onEvent(event) {
      const { method, params, sessionId } = event;
      if (isEnding) {
        if (method === 'Inspector.targetCrashed') events.emit('process-ended');
        return;
      }
      if (sessionId === target?.sessionId) link?.onEvent(method, params);
      clicks.onEvent(event);
      dialogs.onEvent(event);
      const isOwn = params.frameId === frame?.frameId;
      switch (method) {
        case 'Page.frameNavigated':
          if (params.frame.id === frame?.frameId) onPageBegun(params.frame);
          return;
        case 'Page.navigatedWithinDocument':
          if (!isOwn) return;
          if (floodGate.addressChanged(params.url.length)) stop('It changed its address without end.');
          else onAddressChanged(params.url);
          return;
        case 'Page.frameRequestedNavigation':
          if (isOwn) hasPosted = params.reason === 'formSubmissionPost';
          return;
        case 'Page.frameStartedLoading':
          if (isOwn) isLoading = true;
          return;
        case 'Page.frameStoppedLoading':
          if (isOwn) onStoppedLoading();
          return;
        case 'Page.windowOpen':
          if (floodGate.windowAsked()) stop('It opened windows without end.');
          else report({ kind: 'open-request', url: params.url, byPerson: clicks.isCause() });
          return;
        case 'Inspector.targetCrashed':
          stop('It ended unexpectedly.');
          return;
        default: {
          const line = readConsoleLine(event);
          if (!line) return;
          if (floodGate.lineWritten()) stop('It wrote to the console without end.');
          else report(line);
        }
      }
    },
    async onRequest(request) {
      if (request.resourceType === 'Document') {
        isServerAsked = true;
        refusableReloads = 0;
      }
      const { responseStatusCode: status } = request;
      const isLost = isReturning && (status === 404 || status === 405); // 405: the address takes only forms
      const known = isLost ? requests.lastFound() : undefined;
      if (known === undefined) return requests.answer(request);
      start(known);
      await devTools.send('Fetch.failRequest', { requestId: request.requestId, errorReason: 'Aborted' });
    },
    refuseReload() {
      if (refusableReloads === 0) return false;
      refusableReloads--;
      reloading = undefined;
      isReturning = false;
      heedAllWorkers();
      settle();
      return true;
    },
    onFlood() {
      // The window may tell of a page that is ending already, and does so at the latest when the next frame stands.
      if (frame && !isEnding) stop('It sent messages without end.');
    },
    load(url) {
      start(url); // also emits "settled", for the load before
      return new Promise((resolve, reject) => {
        events.once('settled', (error?: Error) => (error ? reject(error) : resolve()));
      });
    },
    async settled() {
      do {
        await (isLoading && once(events, 'settled'));
        await reports;
      } while (isLoading);
    },
    reload: (isAutomatic = false) => void reload(isAutomatic),
    goBack: () => void move(-1).catch(() => {}), // the window has just closed
    goForward: () => void move(1).catch(() => {}),
    forgetHistory() {
      page?.tell('Page.resetNavigationHistory');
      navigation = { ...navigation, canGoBack: false, canGoForward: false };
    },
    navigation: () => navigation,
    setBounds({ x, y, width, height }) {
      bounds = { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
      frame?.place(bounds);
    },
    setVisible(given) {
      if (given === isVisible) return;
      isVisible = given;
      frame?.show(isVisible);
      if (isVisible) frame?.lift(); // it may be waiting for its picture
    },
    setName(given) {
      if (given === name) return;
      name = given;
      frame?.name(name);
    },
    focus() {
      isFocusPending = target === undefined || isLoading;
      frame?.focus();
    },
    capture: (maxWidth = Number.POSITIVE_INFINITY) =>
      pictures.run(async () => {
        const { width, height } = bounds;
        const shown = frame;
        if (!page || !target || !shown || width <= 0 || height <= 0) return null;
        let picture: string | null;
        if (!isVisible) shown.lift(0);
        try {
          await drawNext(target);
          if (!isVisible) shown.lift(1);
          picture = await takePicture(page, bounds);
        } finally {
          shown.lift(); // at once: the person sees the page until then
        }
        return picture === null || frame !== shown ? null : cutOut(page, picture, bounds, maxWidth);
      }),
    async run(script) {
      if (!target) throw new Error('The view shows no page.');
      await frame?.guardKeys();
      return runScript(target, script);
    },
    answerQuestions: dialogs.answerQuestions,
    send: (channel, payload) => link?.send(channel, payload),
    on: (listener) => subscribe(events, 'event', listener),
    close() {
      if (isClosed) return;
      isClosed = true;
      leaveTheme();
      settle(new Error('ERR_ABORTED'));
      void inTurn(() => endFrame()).catch(() => {}); // the window has just closed
      onClosed();
    },
  };
}
