import { EventEmitter, once } from 'node:events';
import { resolve } from 'node:path';
import type { IpcRouter } from '../ipc-router';
import type { ShellWindow, WindowOptions } from '../shell';
import { subscribe } from '../subscribe';
import { type BrowserProgram, startBrowser } from './browser-process';
import type { BrowserEvent } from './devtools-pipe';
import { PAGE_ORIGIN, pageAddress, readPageFile } from './page-files';
import { createPageTarget, type PageTarget } from './page-target';
import { GUARD_CHANNELS, type GuardSettings, guardWindow, type SystemTheme } from './window-guard';

export interface BrowserWindow extends ShellWindow {
  /** Closes the window without asking the page. */
  close(): void;
}

export interface WindowHost {
  program: BrowserProgram;
  router: IpcRouter;
  followTheme(system: SystemTheme): void;
}

/** Opens an app window with a browser process of its own, which ends with it. */
export function openBrowserWindow(options: WindowOptions, host: WindowHost): BrowserWindow {
  const events = new EventEmitter();
  let page: PageTarget | undefined;
  let pageFile: string | undefined;
  let { backgroundColor } = options;
  let isLoaded = false;
  let isDestroyed = false;

  const browser = startBrowser(host.program, options, onEvent);
  const opened = once(events, 'opened');
  const closed = browser.ended.then((disorder) => {
    if (disorder) console.error(`The browser that shows the window ended unexpectedly (${disorder}).`);
    isDestroyed = true;
    isLoaded = false;
    events.emit('closed');
  });
  command('Fetch.enable', { patterns: [{ urlPattern: `${PAGE_ORIGIN}/*` }, { resourceType: 'Document' }] });
  const pages = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] };
  command('Target.setAutoAttach', pages);

  function onEvent({ method, params, sessionId }: BrowserEvent): void {
    if (method === 'Target.attachedToTarget') onPageCreated(params);
    else if (method === 'Fetch.requestPaused') void answerRequest(params);
    else if (method === 'Target.detachedFromTarget' && params.sessionId === page?.sessionId) browser.close();
    else if (sessionId === page?.sessionId) onPageEvent(method, params);
  }

  function onPageCreated({ sessionId, targetInfo: { targetId, url } }: BrowserEvent['params']): void {
    if (url.startsWith('devtools:')) {
      command('Runtime.runIfWaitingForDebugger', {}, sessionId);
      return;
    }
    // The browser's own menus and keys can still open windows; what they ask for is reported by the page.
    if (page) {
      command('Target.closeTarget', { targetId });
      return;
    }
    const guardSettings: GuardSettings = { minWidth: options.minWidth, minHeight: options.minHeight };
    page = createPageTarget(
      browser.devTools,
      { sessionId, frameId: targetId },
      {
        functions: [
          `(bridge) => (${guardWindow})(bridge, ${JSON.stringify(guardSettings)}, ${JSON.stringify(GUARD_CHANNELS)})`,
          `function (bridge) {\n${options.bridgeScript}\n}`,
        ],
        origin: PAGE_ORIGIN,
        request: (channel, args) => host.router.request(window, channel, args),
        notify: onPageMessage,
      },
    );
    // Otherwise every error that a script creates makes the browser read the script again, for its lines.
    page.tell('Runtime.setMaxCallStackSizeToCapture', { size: 0 });
    paintBackground();
    page.tell('Runtime.runIfWaitingForDebugger');
    events.emit('opened');
  }

  /** Documents and whatever is asked of the page's own address pass by here. */
  async function answerRequest({ requestId, request, frameId }: BrowserEvent['params']): Promise<void> {
    const isOfWindow = frameId === page?.frameId;
    const isOwn = request.url.startsWith(`${PAGE_ORIGIN}/`);
    if (!isOfWindow && !isOwn) return command('Fetch.continueRequest', { requestId });
    const response = isOfWindow && isOwn && pageFile && (await readPageFile(pageFile, request.url));
    if (response) {
      await page?.ready; // a document that begins before would never get the scripts
      command('Fetch.fulfillRequest', { requestId, ...response });
    } else {
      command('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      if (!isOwn) events.emit('navigate', request.url);
    }
  }

  function onPageEvent(method: string, params: BrowserEvent['params']): void {
    page?.onEvent(method, params);
    switch (method) {
      case 'Page.frameStartedLoading':
        if (params.frameId === page?.frameId) stopLoaded();
        return;
      case 'Page.frameStoppedLoading':
        // Also after a refused navigation, which leaves the page where it was.
        if (params.frameId !== page?.frameId || !page?.isConnected()) return;
        isLoaded = true;
        events.emit('loaded');
        return;
      case 'Inspector.targetCrashed':
        stopLoaded();
        return;
      case 'Page.windowOpen':
        events.emit('open-request', params.url);
        return;
      case 'Page.frameScheduledNavigation':
        // The browser refuses these by itself, before the relay hears of them.
        if (params.frameId === page?.frameId && params.url.startsWith('data:')) {
          events.emit('navigate', params.url);
        }
        return;
      case 'Page.frameRequestedNavigation':
        if (params.disposition !== 'currentTab') events.emit('open-request', params.url);
        return;
      case 'Page.javascriptDialogOpening':
        // Where nobody sees the question, it is answered with no, except for leaving the page.
        if (host.program.headless) {
          page?.tell('Page.handleJavaScriptDialog', { accept: params.type === 'beforeunload' });
        }
    }
  }

  function stopLoaded(): void {
    isLoaded = false;
    events.emit('loading');
  }

  function onPageMessage(channel: string, args: unknown[]): void {
    if (channel === GUARD_CHANNELS.navigate) events.emit('navigate', args[0]);
    else if (channel === GUARD_CHANNELS.theme) host.followTheme(args[0] as SystemTheme);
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

  /** For commands whose only failure is that the window or the document is gone. */
  function command(method: string, params?: object, sessionId?: string): void {
    browser.devTools.send(method, params, sessionId).catch(() => {});
  }

  async function showPage(file: string): Promise<void> {
    await opened;
    const loaded = once(events, 'loaded');
    const answer = await page?.ask<{ errorText?: string }>('Page.navigate', { url: pageAddress(file) });
    if (answer?.errorText) throw new Error(`${file} could not be loaded: ${answer.errorText}`);
    await loaded;
    page?.tell('Page.resetNavigationHistory'); // no way back to the blank page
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
      if (isLoaded) page?.send(channel, payload);
    },
    on: (event, listener) => subscribe(events, event, listener),
    onNavigate: (listener) => void events.on('navigate', listener),
    onOpenRequest: (listener) => void events.on('open-request', listener),
    setBackgroundColor(color) {
      backgroundColor = color;
      paintBackground();
    },
    setTitleBarOverlay() {}, // the browser draws the frame of its app windows by itself
    createView() {
      throw new Error('The browser window has no embedded view yet.');
    },
    close: browser.close,
  };
  return window;
}
