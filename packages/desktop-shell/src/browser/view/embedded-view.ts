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
import { reloadAsInTab } from './beside-page/reload-as-in-tab';
import { createFloodGate } from './flood-gate';
import { createPageDialogs } from './page-dialogs';
import {
  bypassServiceWorkers,
  cutOut,
  moveInHistory,
  readHistory,
  runScript,
  takePicture,
  useServiceWorkers,
  waitForPaint,
} from './view-actions';
import { createConsoleReader } from './view-console';
import { addViewFrame, LOCAL_NETWORK_PERMISSIONS, type ViewFrame } from './view-frame';
import { createViewRequests } from './view-requests';

/** A view, with the methods that the window calls to pass events on. */
export interface EmbeddedView extends ShellView {
  readonly mayAskLocalServers: boolean;
  /** Whether the view shows its pages in that frame. */
  owns(frameId: string): boolean;
  /** Whether the event comes from the view's own process, or is about its frame. */
  concerns(event: BrowserEvent): boolean;
  /** Whether the user has clicked in the page within the last few seconds, and after `since`. */
  isClicked(since: number): boolean;
  /** Call this when the window's page has loaded. The view then adds its frame to the page. */
  onWindowLoaded(page: PageTarget): void;
  /** Call this when the frame gets its own process. */
  onAttached(sessionId: string): void;
  onEvent(event: BrowserEvent): void;
  onRequest(request: PausedRequest): Promise<void>;
  /** Call this when a page with unsaved changes wants to ask the user. Returns true if it must not ask. */
  onLeaving(): boolean;
  /** Call this when pages in views send more messages than the window can handle. */
  onFlood(): void;
}

export interface ViewHost {
  devTools: DevToolsPipe;
  theme: ShellTheme;
  /**
   * Runs tasks that add or remove frames, one at a time for all views. Otherwise a new frame could start in a process
   * that is about to end.
   */
  runExclusive<Result>(task: () => Promise<Result>): Promise<Result>;
  onClosed(): void;
}

/** A page that takes longer to answer counts as stuck. */
const ANSWER_LIMIT_MS = 2_000;
const BRIDGE_WORLD = 'shell';
const LINKS_WORLD = 'shell-links';
/**
 * `replaceState` keeps the reload from sending a form again. `location.replace` is for pages whose own code has
 * replaced `history`: it loses the hash and the scroll position.
 */
const RELOAD_BY_GET = `try { window.history.replaceState(window.history.state, ''); location.reload() }
  catch { location.replace(location.href.split('#')[0]) }`;
/**
 * Asks the page's own handlers for `beforeunload`, also in its frames. May fail if a frame belongs to another site.
 * Suppresses `alert` and the like meanwhile, as browsers do during the real event.
 */
const HAS_UNSAVED_CHANGES = `(function hasUnsavedChanges(page) {
  const event = page.document.createEvent('BeforeUnloadEvent');
  event.initEvent('beforeunload', false, true);
  const { alert, confirm, prompt } = page;
  page.alert = page.confirm = page.prompt = () => {};
  page.dispatchEvent(event);
  Object.assign(page, { alert, confirm, prompt });
  return event.defaultPrevented || event.returnValue !== '' || Array.from(page.frames).some(hasUnsavedChanges);
})(window)`;

/** A load that the app has requested, until it succeeds or fails. */
interface Load {
  url: string;
  /**
   * `asked`: the frame still shows the old page. `answered`: the browser has the new page and is about to show it.
   * `begun`: the frame shows the new page, which is still loading.
   */
  phase: 'asked' | 'answered' | 'begun';
}

/**
 * Creates a view in a frame of the window's page. A stuck frame is replaced, and its process ended.
 *
 * A load begins when the app requests it (`start`, `reload`), or when the current page navigates. `onPageBegun` is
 * called when the frame shows the new page, and `onStoppedLoading` when that page has loaded. `settle` ends every load,
 * even a failed one.
 */
export function createEmbeddedView(
  options: ViewOptions,
  { devTools, theme, runExclusive, onClosed }: ViewHost,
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
  /**
   * Whether the page in the frame should get the focus once it has loaded. Until then, only the frame has the focus.
   */
  let isFocusPending = false;
  let isClosed = false;

  /** The process of the page in the frame. */
  let target: PageTarget | undefined;
  let link: PageLink | undefined;
  /** Whether the process is about to end. Its events are ignored meanwhile. */
  let isEnding = false;
  /** Aborts `watchLoading` when the page has loaded, or when another page replaces it. */
  let watch = new AbortController();
  /** Replaced only when the app loads a page: a page can also flood the app by reloading itself again and again. */
  let floodGate = createFloodGate();

  let load: Load | undefined;
  /** Also true for pages that the app has not asked for, such as the target of a link. */
  let isLoading = false;
  /** While this is `asked`, the frame still shows the old page. If that page stops loading, the reload is not over. */
  let reloading: 'asked' | 'begun' | undefined;
  /** When the frame began to show the current page. */
  let begunAt = 0;
  /** See `ShellView`. */
  let isOutdated = false;
  /**
   * Whether the view is loading a URL that it has shown before. The server may not know the URL if a script made it up:
   * see `onRequest`.
   */
  let isReturning = false;
  /** Whether the page that is loading comes from its server. If not, a service worker has answered. */
  let isServerAsked = false;
  /** Whether the last navigation sent a form, which must not be sent twice. */
  let hasPosted = false;
  /** URL that could not be loaded. The frame shows the browser's error page instead. */
  let failedUrl: string | undefined;
  let navigation: ViewNavigation = { url: '', canGoBack: false, canGoForward: false };
  /** Whether a report of the URL is queued. The report will include later changes, too. */
  let isNavigationReportPending = false;

  /** Keeps reports in order, although some have to query the browser first. */
  let reports = Promise.resolve();
  const readConsoleLine = createConsoleReader(requests.toApp);
  const stopFollowingTheme = theme.onChange(applyTheme);

  const report = (event: ViewEvent) => void events.emit('event', event);

  function reportInOrder(find: () => ViewEvent | Promise<ViewEvent>): void {
    reports = reports
      .then(find)
      .then(report)
      .catch(() => {}); // the window has just closed
  }

  /** Makes pages see the app's theme as the system's theme. */
  function applyTheme(): void {
    const value = theme.source === 'system' ? '' : theme.source;
    target?.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
  }

  /** Removes the frame. Also ends a stuck process, which the browser would otherwise reuse for the next frame. */
  async function endFrame(isKnownStuck = false): Promise<void> {
    const [ended, process] = [frame, target];
    frame = undefined;
    isEnding = true;
    if (process && (isKnownStuck || (await isStuck()))) {
      const isDead = once(events, 'process-ended');
      process.tell('Page.crash');
      await Promise.race([isDead, delay(ANSWER_LIMIT_MS)]);
      // Closes an open dialog: the browser would crash if its frame were removed. The page has ended, so it cannot open
      // another dialog.
      await page?.ask('Page.handleJavaScriptDialog', { accept: false }).catch(() => {}); // no dialog is open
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
    runExclusive(async () => {
      await endFrame(isKnownStuck);
      if (!page || isClosed) return;
      frame = await addViewFrame(page, mayAskLocalServers ? LOCAL_NETWORK_PERMISSIONS : []);
      page.tell('Page.resetNavigationHistory'); // the history entries belong to the old frame
      frame.place(bounds);
      frame.show(isVisible);
      frame.name(name);
      if (isFocusPending) frame.focus();
      continueLoad(); // an `await` after `frame` is set would let `start` begin the same load, too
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

  /** Resolves to true when the page gets stuck, or to false once `isOver` returns true. */
  async function waitUntilStuck(isOver: () => boolean): Promise<boolean> {
    while (!isOver()) {
      await delay(ANSWER_LIMIT_MS);
      if (!isOver() && (await isStuck()) && !isOver()) return true;
    }
    return false;
  }

  /**
   * Whether the page is in an endless loop or has a dialog open. Its process then answers nothing, and loads no other
   * page.
   */
  async function isStuck(): Promise<boolean> {
    if (!target) return false;
    if (dialogs.isOpen()) return true;
    const notStuck = () => false; // an error is an answer, too: the page is just being replaced
    const answer = target.ask('Runtime.evaluate', { expression: '0' }).then(notStuck, notStuck);
    return Promise.race([answer, delay(ANSWER_LIMIT_MS, true)]);
  }

  function start(url: string, isReturn = false): void {
    settle(new Error('ERR_ABORTED'));
    reloading = undefined;
    isReturning = isReturn;
    watch.abort();
    floodGate = createFloodGate();
    isLoading = true;
    load = { url, phase: 'asked' };
    continueLoad();
  }

  /** Begins the load that the app has requested. If there is no frame yet, `renewFrame` does so later. */
  function continueLoad(): void {
    if (!load || !frame || !page) return;
    navigate(load, frame, page).catch(() => {}); // the window's page is reloading: afterwards, the view loads again
  }

  async function navigate(current: Load, currentFrame: ViewFrame, windowPage: PageTarget): Promise<void> {
    const isSuperseded = () => load !== current || frame !== currentFrame;
    const isFrameStuck = await isStuck();
    if (isSuperseded()) return;
    if (isFrameStuck) return renewFrame(true);
    void waitUntilStuck(() => isSuperseded() || current.phase === 'begun').then((isOldPageStuck) => {
      if (isOldPageStuck) renewFrame(true);
    });
    // Before its first page, the frame runs in the process of the window's page.
    bypassServiceWorkers(target ?? windowPage);
    const params = { url: requests.admit(current.url), frameId: currentFrame.frameId };
    const answer = await windowPage.ask<{ errorText?: string; loaderId?: string }>('Page.navigate', params);
    if (isSuperseded()) return;
    if (answer.errorText) {
      settle(new Error(answer.errorText.replace('net::', '')));
      isLoading = answer.errorText !== 'net::ERR_ABORTED'; // the browser loads its error page next
    } else if (!answer.loaderId) {
      settle(); // the URL leads to another place on the same page
    } else if (current.phase === 'asked') {
      current.phase = 'answered'; // a load that continues in a new frame may already be `begun`
    }
  }

  async function reload(isAutomatic = false): Promise<void> {
    const current = load;
    if (current && current.phase !== 'begun') {
      load = { ...current, phase: 'asked' }; // the pending response may be older than the change to show
      return continueLoad();
    }
    const url = failedUrl ?? navigation.url;
    if (!url) return;
    if (isAutomatic && dialogs.isLeaving()) {
      isOutdated = true; // the user may want to stay on the page
      return;
    }
    isLoading = true;
    reloading = 'asked';
    const cannotReload = failedUrl !== undefined || (await isStuck());
    const isUnsaved = !cannotReload && (await hasUnsavedChanges());
    if (load && load !== current) return; // the app has asked for another page meanwhile
    isOutdated = isUnsaved && (isAutomatic || isOutdated);
    if (!target || cannotReload) return start(url, true);
    if (isUnsaved) {
      reloading = undefined;
      settle();
      if (isAutomatic) return; // otherwise, the page asks the user
    }
    if (load) load.phase = 'asked'; // the load ends with the reloaded page, not with the old one
    isReturning = true;
    floodGate = createFloodGate();
    bypassServiceWorkers(target);
    target.tell('Network.setCacheDisabled', { cacheDisabled: true });
    target.tell('Runtime.evaluate', { expression: isAutomatic ? RELOAD_BY_GET : 'location.reload()' });
  }

  /**
   * Asks the page without the browser's own dialog, which would take the keyboard from the user, even if the shell closes
   * it. Ignores changes that only scripts have made. Also false if a frame belongs to another site: the browser then asks
   * the user.
   */
  async function hasUnsavedChanges(): Promise<boolean> {
    if (!target || !clicks.isUsed(begunAt)) return false;
    return runScript(target, HAS_UNSAVED_CHANGES).then(Boolean, () => false);
  }

  /** Called when the frame shows a new page, which may be the browser's error page. */
  function onPageBegun({ url, urlFragment = '', unreachableUrl }: BrowserEvent['params']): void {
    if (url === 'about:blank') return;
    const isByWorker = /^http/.test(unreachableUrl ?? url) && !isServerAsked;
    isServerAsked = false;
    begunAt = performance.now();
    isOutdated = false;
    failedUrl = unreachableUrl && requests.toApp(unreachableUrl);
    if (reloading || (isReturning && !load)) reloading = 'begun'; // the user may have confirmed the reload
    if (load && (reloading || load.phase === 'answered')) load.phase = 'begun';
    void watchLoading();
    isReturning = false;
    if (failedUrl === undefined) onAddressChanged(url + urlFragment);
    if (isByWorker && !load && !reloading && !hasPosted) {
      void reload(); // loads from the server: the service worker may have answered with an old page
      return;
    }
    if (!reloading) useServiceWorkersAgain();
    if (failedUrl !== undefined) report({ kind: 'failed', url: failedUrl, error: requests.failure() });
  }

  /**
   * Reports a page as crashed if it hangs while loading, and as loaded once it answers again. If an image never
   * arrives, the browser itself may report the page as loaded only minutes later.
   */
  async function watchLoading(): Promise<void> {
    watch.abort();
    watch = new AbortController();
    const { signal } = watch;
    const isOver = () => isEnding || signal.aborted;
    while (await waitUntilStuck(isOver)) {
      settle(new Error('ERR_TIMED_OUT'));
      // The page waits for the user, or is the browser's error page.
      if (dialogs.isOpen() || failedUrl !== undefined) continue;
      reportInOrder(() => ({ kind: 'crashed', reason: 'It gave no answer while it was loading.' }));
      const answer = target?.ask('Runtime.evaluate', { expression: '0' }).then(() => true);
      const isBack = await answer?.catch(() => false); // the page is gone
      if (isBack && !isOver()) reportInOrder(() => ({ kind: 'loaded' }));
    }
  }

  function onStoppedLoading(): void {
    if (reloading === 'asked') return;
    watch.abort();
    if (isFocusPending && target) {
      isFocusPending = false;
      frame?.passFocusOn();
    }
    if (reloading) useServiceWorkersAgain();
    reloading = undefined;
    const isFailed = failedUrl !== undefined;
    if (!isFailed) reportInOrder(() => ({ kind: 'loaded' }));
    const current = load;
    if (!current) settle();
    else if (current.phase !== 'asked' && !isFailed) {
      reports.then(() => {
        if (load === current && current.phase !== 'asked') settle(); // another load may have begun meanwhile
      });
    }
  }

  /** Marks the load as finished, and settles the promises of `load` and `settled`. */
  function settle(error?: Error): void {
    load = undefined;
    isLoading = false;
    events.emit('settled', error);
  }

  function onAddressChanged(url: string): void {
    navigation = { ...navigation, url: requests.toApp(url) };
    if (isNavigationReportPending) return;
    isNavigationReportPending = true;
    reportInOrder(async () => {
      isNavigationReportPending = false;
      await isStuck(); // waits for one round trip: the browser adds the history entry only after this event
      const history = page && (await readHistory(page));
      navigation = { ...navigation, ...history };
      return { kind: 'navigated', ...navigation };
    });
  }

  const move = async (step: number) => page && moveInHistory(page, step);

  /** Ends a page that has crashed or would block the app, and reports it as crashed. */
  function stop(reason: string): void {
    isEnding = true;
    reportInOrder(() => ({ kind: 'crashed', reason }));
    settle(new Error('ERR_ABORTED'));
    renewFrame();
  }

  function useServiceWorkersAgain(): void {
    for (const loading of [target, page]) if (loading) useServiceWorkers(loading);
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
      applyTheme();
      clicks.follow(target);
      dialogs.follow(target);
      target.tell('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${keepLinksInPlace})(); (${limitAddresses})(); (${reloadAsInTab})();`,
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
      if (method === 'Page.javascriptDialogClosed' && dialogs.isLeaving() && !params.result) {
        isReturning = false; // the user stays on the page
        useServiceWorkersAgain();
      }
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
      if (request.resourceType === 'Document') isServerAsked = true;
      const { responseStatusCode: status } = request;
      const isLost = isReturning && (status === 404 || status === 405); // 405: the URL accepts only forms
      const known = isLost ? requests.lastFound() : undefined;
      if (known === undefined) return requests.answer(request);
      start(known);
      await devTools.send('Fetch.failRequest', { requestId: request.requestId, errorReason: 'Aborted' });
    },
    onLeaving() {
      const isReplacing = load?.phase === 'asked' || reloading === 'asked';
      if (isReplacing || !clicks.isUsed(begunAt)) return true;
      dialogs.answer();
      return false;
    },
    onFlood() {
      // Ignores late reports about a page that is already being ended. None arrive once the next frame is there.
      if (frame && !isEnding) stop('It sent messages without end.');
    },
    load(url) {
      start(url); // also emits "settled", for the previous load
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
    reload,
    isOutdated: () => isOutdated,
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
      if (isVisible) frame?.setCaptureOpacity(); // a capture may have made the frame transparent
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
        if (!isVisible) shown.setCaptureOpacity(0);
        try {
          await waitForPaint(target);
          if (!isVisible) shown.setCaptureOpacity(1);
          picture = await takePicture(page, bounds);
        } finally {
          shown.setCaptureOpacity(); // right away: until then, the user sees the hidden page
        }
        return picture === null || frame !== shown ? null : cutOut(page, picture, bounds, maxWidth);
      }),
    async run(script) {
      if (!target) throw new Error('The view shows no page.');
      await frame?.guardFocus();
      return runScript(target, script);
    },
    dismissDialogs: dialogs.dismissDialogs,
    send: (channel, payload) => link?.send(channel, payload),
    on: (listener) => subscribe(events, 'event', listener),
    close() {
      if (isClosed) return;
      isClosed = true;
      stopFollowingTheme();
      settle(new Error('ERR_ABORTED'));
      void runExclusive(() => endFrame()).catch(() => {}); // the window has just closed
      onClosed();
    },
  };
}
