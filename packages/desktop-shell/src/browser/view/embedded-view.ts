import { EventEmitter, once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { createSerialChain } from '../../serial-chain';
import type { ShellTheme, ShellView, ViewBounds, ViewEvent, ViewNavigation, ViewOptions } from '../../shell';
import { subscribe } from '../../subscribe';
import type { BrowserEvent, DevToolsPipe } from '../devtools-pipe';
import { linkPage, type PageLink } from '../page-link';
import { createPageTarget, type PageTarget } from '../page-target';
import type { PausedRequest } from '../web-request';
import { createArrival } from './arrival';
import { limitAddresses } from './beside-page/address-limit';
import { keepLinksInPlace } from './beside-page/links-in-place';
import { createPersonClicks } from './beside-page/person-clicks';
import { followPrinting, readPrinting } from './beside-page/print-dialog';
import { createFloodGate } from './flood-gate';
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

interface Question {
  /** None where the page wants to be printed. */
  message?: string;
  /** Stands in the field for the answer. */
  defaultPrompt?: string;
}

interface Load {
  url: string;
  /** The browser has the page and is about to show it. */
  isAnswered: boolean;
  /** The page has taken the place of the one before. */
  hasBegun: boolean;
  resolve(): void;
  reject(error: Error): void;
}

/** A view in a frame of the window's page. A frame that gets stuck is thrown away with its process. */
export function createEmbeddedView(
  options: ViewOptions,
  { devTools, theme, inTurn, onClosed }: ViewHost,
): EmbeddedView {
  const events = new EventEmitter();
  const { mayAskLocalServers = false } = options;
  const clicks = createPersonClicks();
  const pictures = createSerialChain();
  const { depart, arrive, ...arrival } = createArrival();
  const requests = createViewRequests(options, clicks.isCause, devTools.send);
  let page: PageTarget | undefined;
  let frame: ViewFrame | undefined;
  let target: PageTarget | undefined;
  let link: PageLink | undefined;
  let bounds: ViewBounds = { x: 0, y: 0, width: 0, height: 0 };
  let isVisible = false;
  let name = '';
  /** The person has gone there before the page, which begins without the keys although its frame has the focus. */
  let areKeysOwed = false;
  let isClosed = false;
  let load: Load | undefined;
  let navigation: ViewNavigation = { url: '', canGoBack: false, canGoForward: false };
  /** Of moves that follow each other quickly, only the last is told. */
  let isMoveUntold = false;
  /** The address that could not be loaded: the browser shows a page of its own that tells of it. */
  let failedUrl: string | undefined;
  /** Until it has begun, whatever ends belongs to the page before. */
  let reloading: 'asked' | 'begun' | undefined;
  /** To an address at which the page was, and which it may have given itself: its server need not know it. */
  let isReturning = false;
  /** For the page that is on its way. Otherwise it comes from a service worker. */
  let isServerAsked = false;
  /** The page has sent a form, which must not be sent twice. */
  let hasPosted = false;
  /** What the page asks the person, or tells them, until they have answered. */
  let question: Question | undefined;
  let answerer: ((question: string) => void) | undefined;
  /** Nothing that the page still says counts. */
  let isEnding = false;
  /** Keeps reports in order, although the browser is asked for more in between. */
  let reports = Promise.resolve();
  /** Begins anew only with what the app asks for: a page can also load itself without end. */
  let floodGate = createFloodGate();
  /** Counts on when a page begins, and when it is there or gives way. */
  let steps = 0;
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
    question = undefined;
    isEnding = false;
    steps++;
  }

  async function renewFrame(isKnownStuck = false): Promise<void> {
    await inTurn(async () => {
      await endFrame(isKnownStuck);
      if (!page || isClosed) return;
      frame = await addViewFrame(page, mayAskLocalServers ? LOCAL_NETWORK_PERMISSIONS : []);
      page.tell('Page.resetNavigationHistory'); // its steps belong to the former frame
      frame.place(bounds);
      frame.show(isVisible);
      frame.name(name);
      if (areKeysOwed) frame.focus();
      // At once: a load that is asked for from now on begins by itself.
      continueLoad().catch(() => {}); // the window's page starts anew, and then the view does too
    });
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

  async function continueLoad(): Promise<void> {
    const [current, place] = [load, frame];
    if (!current || !place || !page) return;
    const isOvertaken = () => load !== current || frame !== place;
    const isUseless = await isStuck();
    if (isOvertaken()) return;
    if (isUseless) return renewFrame(true);
    getsStuck(() => isOvertaken() || current.hasBegun) // the page before can begin to loop meanwhile
      .then((isInTheWay) => (isInTheWay ? renewFrame(true) : undefined))
      .catch(() => {}); // the window has just closed
    passWorkers(target ?? page); // before its first page, the frame belongs to the window's
    const params = { url: requests.admit(current.url), frameId: place.frameId };
    const answer = await page.ask<{ errorText?: string; loaderId?: string }>('Page.navigate', params);
    if (isOvertaken()) return;
    if (answer.errorText) {
      settle(new Error(answer.errorText.replace('net::', '')));
      if (answer.errorText !== 'net::ERR_ABORTED') depart(); // the browser's own page that tells of it comes
    } else if (answer.loaderId) current.isAnswered = true;
    else settle(); // another place of the same page
  }

  /**
   * A page that loops while it is loading shows nothing. One that was only busy is there as soon as it answers: a picture
   * that never comes can keep it loading for minutes.
   */
  async function watchBeginning(): Promise<void> {
    const step = ++steps;
    const isOver = () => isEnding || step !== steps;
    while (await getsStuck(isOver)) {
      settle(new Error('ERR_TIMED_OUT'));
      if (question || failedUrl !== undefined) continue; // it waits for the person, or is the browser's own page
      reportLater(() => ({ kind: 'crashed', reason: 'It gave no answer while it was loading.' }));
      const answer = target?.ask('Runtime.evaluate', { expression: '0' }).then(() => true);
      const isBack = await answer?.catch(() => false); // it has ended
      if (isBack && !isOver()) reportLater(() => ({ kind: 'loaded' }));
    }
  }

  /** Whether the page gets stuck before something is over. */
  async function getsStuck(isOver: () => boolean): Promise<boolean> {
    while (!isOver()) {
      await delay(ANSWER_LIMIT_MS);
      if (!isOver() && (await isStuck()) && !isOver()) return true;
    }
    return false;
  }

  function settle(error?: Error): void {
    const settled = load;
    load = undefined;
    arrive();
    if (error) settled?.reject(error);
    else settled?.resolve();
  }

  /** A page that loops or asks answers nothing, nor does its process start another page. */
  async function isStuck(): Promise<boolean> {
    if (!target) return false;
    if (question) return true;
    const isAnswered = () => false; // also by an error: the page is just changing
    const answer = target.ask('Runtime.evaluate', { expression: '0' }).then(isAnswered, isAnswered);
    return Promise.race([answer, delay(ANSWER_LIMIT_MS, true)]);
  }

  function start(url: string, isReturn = false): Promise<void> {
    settle(new Error('ERR_ABORTED'));
    reloading = undefined;
    isReturning = isReturn;
    steps++;
    floodGate = createFloodGate();
    depart();
    return new Promise((resolve, reject) => {
      load = { url, isAnswered: false, hasBegun: false, resolve, reject };
      continueLoad().catch(() => {}); // the window's page starts anew, and then the view does too
    });
  }

  async function reload(): Promise<void> {
    const current = load;
    if (current && !current.hasBegun) {
      load = { ...current, isAnswered: false }; // what is on its way may have changed since
      return continueLoad();
    }
    const url = failedUrl ?? navigation.url;
    if (!url) return;
    depart();
    reloading = 'asked';
    const isUseless = failedUrl !== undefined || (await isStuck());
    if (load && load !== current) return; // the page that was asked for meanwhile could give way to the old one
    if (!target || isUseless) return start(url, true);
    if (load) Object.assign(load, { isAnswered: false, hasBegun: false }); // it ends with what comes now
    isReturning = true;
    floodGate = createFloodGate();
    passWorkers(target);
    target.tell('Network.setCacheDisabled', { cacheDisabled: true });
    target.tell('Runtime.evaluate', { expression: 'location.reload()' });
  }

  function onNavigated(url: string): void {
    navigation = { ...navigation, url: requests.toApp(url) };
    if (isMoveUntold) return;
    isMoveUntold = true;
    reportLater(async () => {
      isMoveUntold = false;
      await isStuck(); // the page tells of its step before the browser has noted it
      const history = page && (await readHistory(page));
      navigation = { ...navigation, ...history };
      return { kind: 'navigated', ...navigation };
    });
  }

  const move = async (step: number) => page && moveInHistory(page, step);

  function onAsked(asked: Question, reason: string): void {
    question = asked;
    if (floodGate.questionOpened()) stop(reason);
    else closeQuestion();
  }

  function onAnswered(answer = ''): void {
    const isTyped = answer !== '' && answer !== question?.defaultPrompt;
    question = undefined;
    if (!isTyped) floodGate.questionClosed(); // whoever types an answer wants the next question
  }

  function closeQuestion(): void {
    if (!answerer || question?.message === undefined) return;
    answerer(question.message);
    page?.tell('Page.handleJavaScriptDialog', { accept: false });
  }

  /** Ends a page that would keep everybody busy. */
  function stop(reason: string): void {
    isEnding = true;
    reportLater(() => ({ kind: 'crashed', reason }));
    settle(new Error('ERR_ABORTED'));
    void renewFrame().catch(() => {}); // the window has just closed
  }

  function heedAllWorkers(): void {
    for (const loading of [target, page]) if (loading) heedWorkers(loading);
  }

  function onStopped(): void {
    if (reloading === 'asked') return;
    steps++;
    if (areKeysOwed && target) {
      areKeysOwed = false;
      frame?.handKeysOn();
    }
    if (reloading) heedAllWorkers();
    reloading = undefined;
    const isFailed = failedUrl !== undefined;
    if (!isFailed) reportLater(() => ({ kind: 'loaded' }));
    const current = load;
    if (!current) arrive();
    else if (current.isAnswered && !isFailed) {
      reports.then(() => {
        if (load === current && current.isAnswered) settle(); // something else may have been asked for meanwhile
      });
    }
  }

  const view: EmbeddedView = {
    mayAskLocalServers,
    owns: (frameId) => frame?.frameId === frameId,
    concerns: ({ sessionId, params }) =>
      sessionId === target?.sessionId || (frame !== undefined && params.frameId === frame.frameId),
    isClicked: clicks.isCause,
    onWindowLoaded(windowPage) {
      page = windowPage;
      frame = undefined;
      forgetProcess();
      if (!load && navigation.url) start(navigation.url, true).catch(() => {}); // the events tell
      void renewFrame().catch(() => {}); // the window has just closed
    },
    onAttached(sessionId) {
      if (!frame) return;
      target = createPageTarget(devTools, { sessionId, frameId: frame.frameId });
      link = options.bridgeScript === undefined ? undefined : linkBridge(target, options.bridgeScript);
      target.tell('Log.enable');
      tellTheme();
      clicks.follow(target);
      followPrinting(target);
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
      const isOwn = params.frameId === frame?.frameId;
      switch (method) {
        case 'Page.frameNavigated': {
          const { id, url, urlFragment = '', unreachableUrl } = params.frame;
          if (id !== frame?.frameId || url === 'about:blank') return;
          const isByWorker = /^http/.test(unreachableUrl ?? url) && !isServerAsked;
          isServerAsked = false;
          failedUrl = unreachableUrl && requests.toApp(unreachableUrl);
          if (reloading) reloading = 'begun';
          if (reloading && load) load.isAnswered = true;
          if (load?.isAnswered) load.hasBegun = true;
          void watchBeginning();
          isReturning = false;
          if (failedUrl === undefined) onNavigated(url + urlFragment);
          if (isByWorker && !load && !reloading && !hasPosted) return view.reload();
          if (!reloading) heedAllWorkers();
          if (failedUrl !== undefined) report({ kind: 'failed', url: failedUrl, error: requests.failure() });
          return;
        }
        case 'Page.navigatedWithinDocument':
          if (!isOwn) return;
          if (floodGate.addressChanged(params.url.length)) stop('It changed its address without end.');
          else onNavigated(params.url);
          return;
        case 'Page.frameRequestedNavigation':
          if (isOwn) hasPosted = params.reason === 'formSubmissionPost';
          return;
        case 'Page.frameStartedLoading':
          if (isOwn) depart();
          return;
        case 'Page.frameStoppedLoading':
          if (isOwn) onStopped();
          return;
        case 'Page.windowOpen':
          if (floodGate.windowAsked()) stop('It opened windows without end.');
          else report({ kind: 'open-request', url: params.url, byPerson: clicks.isCause() });
          return;
        case 'Page.javascriptDialogOpening':
          if (params.type === 'beforeunload') {
            page?.tell('Page.handleJavaScriptDialog', { accept: true }); // the app leads the view, not the page
            return;
          }
          onAsked(params, 'It asked questions without end.');
          return;
        case 'Page.javascriptDialogClosed':
          onAnswered(params.userInput);
          return;
        case 'Runtime.bindingCalled': {
          const printing = readPrinting(event);
          if (printing === 'beforeprint') onAsked({}, 'It printed without end.');
          if (printing === 'afterprint') onAnswered();
          return;
        }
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
      const isLost = isReturning && request.responseStatusCode === 404;
      const known = isLost ? requests.lastFound() : undefined;
      if (known === undefined) return requests.answer(request);
      start(known).catch(() => {}); // the events tell
      await devTools.send('Fetch.failRequest', { requestId: request.requestId, errorReason: 'Aborted' });
    },
    onFlood() {
      // The window may tell of a page that is ending already, and does so at the latest when the next frame stands.
      if (frame && !isEnding) stop('It sent messages without end.');
    },
    load: start,
    async settled() {
      do {
        await arrival.wait();
        await reports;
      } while (arrival.isAwaited());
    },
    reload: () => void reload().catch(() => {}), // the events tell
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
      areKeysOwed = target === undefined || arrival.isAwaited();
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
    answerQuestions(listener) {
      answerer = listener;
      closeQuestion();
      return () => {
        answerer = undefined;
      };
    },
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
  return view;
}
