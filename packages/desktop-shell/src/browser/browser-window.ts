import { EventEmitter, once } from 'node:events';
import { resolve } from 'node:path';
import type { IpcRouter } from '../ipc-router';
import { createSerialChain } from '../serial-chain';
import type { ShellWindow, ShellWindows, WindowOptions } from '../shell';
import { subscribe } from '../subscribe';
import type { FollowingTheme } from '../theme';
import { type BrowserProgram, startBrowser } from './browser-process';
import type { BrowserEvent } from './devtools-pipe';
import { PAGE_ORIGIN, pageAddress, readPageFile } from './page-files';
import { linkPage, type PageLink } from './page-link';
import { createPageTarget, type PageTarget } from './page-target';
import { openPageTraces } from './page-traces';
import { type Panel, type PanelAnswer, removePanel, showPanel } from './panels/panel';
import { DISMISSED, type PanelWindow } from './panels/panel-queue';
import { createEmbeddedView, type EmbeddedView } from './view/embedded-view';
import { createMessageWatch } from './view/message-watch';
import { FILE_ORIGIN } from './view/view-address';
import { LOCAL_NETWORK_PERMISSIONS } from './view/view-frame';
import type { PausedRequest } from './web-request';
import { GUARD_CHANNELS, type GuardSettings, guardWindow, type SystemTheme } from './window-guard';
import { performInWindow, type WindowRole } from './window-roles';

export interface BrowserWindow extends ShellWindow, PanelWindow {
  perform(role: WindowRole): void;
  /** See `ShellWindows`. Rejects if the window closes first. */
  setPerson: ShellWindows['setPerson'];
}

export interface WindowHost {
  program: BrowserProgram;
  router: IpcRouter;
  theme: FollowingTheme;
  /** Called when the page has not handled a shortcut with Control or Command, such as "CmdOrCtrl+Shift+N". */
  onKey(key: string): void;
}

const CRASH_INTERVAL_MS = 60_000;
/** Time for the page's last scripts when the window closes. After that, even a hanging page is closed. */
const LAST_SCRIPTS_LIMIT_MS = 2_000;

/** Opens an app window in its own browser process, which exits when the window closes. */
export function openBrowserWindow(options: WindowOptions, host: WindowHost): BrowserWindow {
  const events = new EventEmitter();
  const views: EmbeddedView[] = [];
  const frameChanges = createSerialChain();
  const traces = openPageTraces(host.program.profileDir);
  const messages = createMessageWatch(
    async () => page?.ask('Runtime.evaluate', { expression: '0' }),
    () => {
      for (const view of views) view.onFlood();
    },
  );
  /** Whether a person, or a test, can answer the browser's dialogs. */
  const isSeen = !host.program.headless || host.program.debuggingPort !== undefined;
  let page: PageTarget | undefined;
  let link: PageLink | undefined;
  let pageFile: string | undefined;
  let { backgroundColor } = options;
  let isLoaded = false;
  let isClosing = false;
  let isDestroyed = false;
  let lastCrashAt = Number.NEGATIVE_INFINITY;
  let answeredAt = Number.NEGATIVE_INFINITY;

  const browser = startBrowser(host.program, options, onEvent);
  const opened = once(events, 'opened');
  const closed = browser.ended.then(({ isCleanExit, reason, lastLines }) => {
    if (!isCleanExit || (!page && !isClosing)) {
      const complaint = `The browser that shows the window ended unexpectedly (${reason}).`;
      console.error(`${complaint}\n${lastLines}`.trimEnd());
      process.exitCode = 1;
    }
    isDestroyed = true;
    isLoaded = false;
    events.emit('closed');
  });
  command('Fetch.enable', {
    patterns: [
      { urlPattern: `${PAGE_ORIGIN}/*` },
      { urlPattern: `${FILE_ORIGIN}/*` },
      { resourceType: 'Document' },
      { resourceType: 'Document', requestStage: 'Response' },
    ],
  });
  command('Target.setAutoAttach', attachTo('page'));

  function onEvent(event: BrowserEvent): void {
    const { method, params, sessionId } = event;
    if (method === 'Target.attachedToTarget') onTargetCreated(params);
    else if (method === 'Target.detachedFromTarget' && params.sessionId === page?.sessionId) browser.close();
    else if (method === 'Fetch.requestPaused') {
      answerRequest(params).catch(() => {}); // the page has gone meanwhile
    } else {
      views.find((view) => view.concerns(event))?.onEvent(event);
      if (sessionId === page?.sessionId) onPageEvent(method, params);
    }
  }

  function onTargetCreated({ sessionId, targetInfo }: BrowserEvent['params']): void {
    const view = views.find((candidate) => candidate.owns(targetInfo.targetId));
    if (targetInfo.type === 'page') onPageCreated({ sessionId, targetInfo });
    else if (view) view.onAttached(sessionId);
    else command('Runtime.runIfWaitingForDebugger', {}, sessionId);
  }

  function onPageCreated({ sessionId, targetInfo: { targetId, url } }: BrowserEvent['params']): void {
    if (url.startsWith('devtools:')) {
      command('Runtime.runIfWaitingForDebugger', {}, sessionId);
      return;
    }
    // Closes windows that the browser's own menus and shortcuts open. `onPageEvent` reports their URL instead.
    if (page) {
      command('Target.closeTarget', { targetId });
      return;
    }
    const guardSettings: GuardSettings = { minWidth: options.minWidth, minHeight: options.minHeight };
    page = createPageTarget(browser.devTools, { sessionId, frameId: targetId });
    link = linkPage(page, {
      functions: [
        `(bridge) => (${guardWindow})(bridge, ${JSON.stringify(guardSettings)}, ${JSON.stringify(GUARD_CHANNELS)})`,
        `function (bridge) {\n${options.bridgeScript}\n}`,
      ],
      origin: PAGE_ORIGIN,
      request: (channel, args) => host.router.request(window, channel, args),
      notify: onPageMessage,
    });
    // Without this, the browser reads a script again for each error that the script creates, to find line numbers.
    page.tell('Runtime.setMaxCallStackSizeToCapture', { size: 0 });
    page.tell('Target.setAutoAttach', attachTo('iframe'));
    paintBackground();
    page.tell('Runtime.runIfWaitingForDebugger');
    events.emit('opened');
  }

  /** Handles requests for documents, and for URLs that the shell itself serves. */
  async function answerRequest(paused: PausedRequest): Promise<void> {
    const { requestId, frameId, request } = paused;
    const view = views.find((candidate) => candidate.owns(frameId));
    if (frameId === page?.frameId) return answerWindowPage(paused);
    if (paused.resourceType === 'Document') traces.note(request.url);
    if (request.url.startsWith(`${PAGE_ORIGIN}/`)) {
      command('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' });
    } else if (view) await view.onRequest(paused);
    else command('Fetch.continueRequest', { requestId });
  }

  async function answerWindowPage({ requestId, request: { url } }: PausedRequest): Promise<void> {
    const isOwn = url.startsWith(`${PAGE_ORIGIN}/`);
    const response = isOwn && pageFile && readPageFile(pageFile, url);
    if (response) {
      await link?.ready; // a document that loads earlier would never get the scripts
      command('Fetch.fulfillRequest', { requestId, ...response });
    } else {
      command('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      if (!isOwn) events.emit('navigate', url);
    }
  }

  function onPageEvent(method: string, params: BrowserEvent['params']): void {
    link?.onEvent(method, params);
    switch (method) {
      case 'Page.frameStartedLoading':
        if (params.frameId === page?.frameId) stopLoaded();
        return;
      case 'Page.frameStoppedLoading':
        // Also fires after a refused navigation: the old page then counts as loaded again.
        if (params.frameId !== page?.frameId || !page || !link?.isConnected()) return;
        isLoaded = true;
        for (const view of views) view.onWindowLoaded(page);
        events.emit('loaded');
        return;
      case 'Inspector.targetCrashed':
        stopLoaded();
        restartPage();
        return;
      case 'Page.windowOpen':
        events.emit('open-request', params.url);
        return;
      case 'Page.frameScheduledNavigation':
        // The browser blocks `data:` URLs itself, before `guardWindow` can report them.
        if (params.frameId === page?.frameId && params.url.startsWith('data:')) {
          events.emit('navigate', params.url);
        }
        return;
      case 'Page.frameRequestedNavigation':
        if (params.disposition !== 'currentTab') events.emit('open-request', params.url);
        return;
      case 'Page.javascriptDialogOpening':
        if (params.type === 'beforeunload') onBeforeUnload(params.frameId);
        else if (!isSeen) page?.tell('Page.handleJavaScriptDialog', { accept: false });
    }
  }

  /**
   * Lets a page with unsaved changes ask the user whether to leave it, as in a browser tab. It must not block the app,
   * keep the window from reloading or the app from quitting, or keep the computer from shutting down.
   */
  function onBeforeUnload(frameId: string): void {
    const mustLeave = !isSeen || !isLoaded || isClosing;
    if (mustLeave || views.some((view) => view.owns(frameId) && view.onLeaving())) {
      page?.tell('Page.handleJavaScriptDialog', { accept: true });
    }
  }

  /**
   * Reloads the page after a crash. If it crashes again within a minute, the user can reload it from the browser's
   * error page.
   */
  function restartPage(): void {
    const isFirst = performance.now() - lastCrashAt > CRASH_INTERVAL_MS;
    lastCrashAt = performance.now();
    if (isFirst) page?.tell('Page.reload');
  }

  function stopLoaded(): void {
    isLoaded = false;
    events.emit('loading');
  }

  function onPageMessage(channel: string, args: unknown[]): void {
    if (channel === GUARD_CHANNELS.navigate) events.emit('navigate', args[0]);
    else if (channel === GUARD_CHANNELS.key) host.onKey(String(args[0]));
    else if (channel === GUARD_CHANNELS.flood) messages.onFlood();
    else if (channel === GUARD_CHANNELS.message) void messages.onMessage();
    else if (channel === GUARD_CHANNELS.theme) host.theme.follow(args[0] as SystemTheme);
    else void host.router.notify(window, channel, args);
  }

  function paintBackground(): void {
    const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(backgroundColor.slice(at, at + 2), 16));
    page?.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
  }

  async function bringToFront(): Promise<void> {
    if (!page) return;
    const { windowId, bounds } = await browser.devTools.send<{
      windowId: number;
      bounds: { windowState: string };
    }>('Browser.getWindowForTarget', { targetId: page.frameId });
    if (bounds.windowState === 'minimized') {
      command('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    }
    page.tell('Page.bringToFront');
  }

  /**
   * Adds or removes frames, one change at a time, and then updates the local network permissions. All frames share
   * these permissions, so one view that must not have them is enough to deny them.
   */
  async function changeFrames<Result>(change: () => Promise<Result>): Promise<Result> {
    return frameChanges.run(async () => {
      const result = await change();
      const setting = views.every(({ mayAskLocalServers }) => mayAskLocalServers) ? 'granted' : 'denied';
      for (const name of LOCAL_NETWORK_PERMISSIONS) {
        command('Browser.setPermission', { permission: { name }, setting, origin: PAGE_ORIGIN });
      }
      return result;
    });
  }

  /** Sends a command that can only fail because the window or the document is gone. */
  function command(method: string, params?: object, sessionId?: string): void {
    browser.devTools.send(method, params, sessionId).catch(() => {});
  }

  async function waitForPage(): Promise<PageTarget> {
    await Promise.race([opened, closed]);
    if (!page) throw new Error('The window closed before it had a page.');
    return page;
  }

  async function showPage(file: string): Promise<void> {
    await opened;
    const loaded = once(events, 'loaded');
    const answer = await page?.ask<{ errorText?: string }>('Page.navigate', { url: pageAddress(file) });
    if (answer?.errorText) throw new Error(`${file} could not be loaded: ${answer.errorText}`);
    await loaded;
    page?.tell('Page.resetNavigationHistory'); // the user must not get back to the blank page
  }

  /**
   * Shows a panel and waits for the answer. If the page reloads meanwhile, the panel opens again, unless it is a menu.
   */
  async function showPanelInPage(panel: Panel, signal?: AbortSignal): Promise<PanelAnswer> {
    const { headless, debuggingPort } = host.program;
    if (headless && !debuggingPort) return DISMISSED; // nobody would ever see the panel
    const how = { awaitPromise: true, returnByValue: true };
    const isOver = closed.then(() => true);
    for (let isGone = !isLoaded; ; isGone = true) {
      if (isGone && (await Promise.race([once(events, 'loaded').then(() => false), isOver]))) break;
      if (!page || signal?.aborted) break;
      const isClicking = views.some((view) => view.isClicked(answeredAt));
      const expression = `(${showPanel})(${JSON.stringify(panel)}, ${isClicking})`;
      const answer = await page
        .ask<{ result: { value?: PanelAnswer } }>('Runtime.evaluate', { expression, ...how })
        .catch(() => null);
      if (answer?.result.value?.button) answeredAt = performance.now();
      if (answer || panel.at) return answer?.result.value ?? DISMISSED;
    }
    return DISMISSED;
  }

  const window: BrowserWindow = {
    async loadPage(file) {
      pageFile = resolve(file);
      const failure = closed.then(() => {
        throw new Error('The window closed before its page was loaded.');
      });
      await Promise.race([showPage(pageFile), failure]);
    },
    isDestroyed: () => isDestroyed,
    focus: () => void bringToFront().catch(() => {}), // the window has just closed
    send(channel, payload) {
      if (isLoaded) link?.send(channel, payload);
    },
    on: (event, listener) => subscribe(events, event, listener),
    onNavigate: (listener) => void events.on('navigate', listener),
    onOpenRequest: (listener) => void events.on('open-request', listener),
    setBackgroundColor(color) {
      backgroundColor = color;
      paintBackground();
    },
    setTitleBarOverlay() {}, // the browser draws the title bar of its app windows
    createView(viewOptions = {}) {
      const view = createEmbeddedView(viewOptions, {
        devTools: browser.devTools,
        theme: host.theme,
        runExclusive: changeFrames,
        onClosed: () => views.splice(views.indexOf(view), 1),
      });
      views.push(view);
      if (isLoaded && page) view.onWindowLoaded(page);
      return view;
    },
    showPanel(panel, signal) {
      if (!panel.at && !signal?.aborted) window.focus();
      return showPanelInPage(panel, signal);
    },
    removePanel: () => page?.tell('Runtime.evaluate', { expression: `(${removePanel})()` }),
    perform(role) {
      if (page) performInWindow(role, page, browser.devTools).catch((error) => console.warn(error.message));
    },
    setPerson: (person, isKept) => traces.setPerson(person, waitForPage, isKept),
    close() {
      isClosing = true;
      page?.tell('Page.close');
      setTimeout(browser.close, page ? LAST_SCRIPTS_LIMIT_MS : 0).unref();
    },
  };
  return window;
}

/** Returns parameters for `Target.setAutoAttach` that pause each new target until the shell has set it up. */
function attachTo(type: 'page' | 'iframe'): object {
  return { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type }] };
}
