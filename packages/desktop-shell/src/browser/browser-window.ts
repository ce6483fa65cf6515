import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { IpcRouter } from '../ipc-router';
import type { ShellWindow, WindowOptions } from '../shell';
import { subscribe } from '../subscribe';
import { type BrowserProgram, startBrowser } from './browser-process';
import type { BrowserEvent } from './devtools-pipe';
import {
  type MainMessage,
  type PageMessage,
  type RelaySettings,
  type SystemTheme,
  startRelay,
} from './relay';
import { createWire, type Wire } from './wire';

export interface BrowserWindow extends ShellWindow {
  /** Closes the window without asking the page. */
  close(): void;
}

export interface WindowHost {
  program: BrowserProgram;
  router: IpcRouter;
  followTheme(system: SystemTheme): void;
}

/** The document that the window shows now. */
interface LiveDocument {
  contextId: number;
  /** Unlike the number, never used again by a later document. */
  uniqueContextId: string;
  wire: Wire;
  /** Pieces for the page that it has not taken yet. */
  outbox: string[];
}

/** A call costs the browser far more than a piece does, but a page that is busy with a long one cannot paint. */
const CALL_LENGTH = 32 * 1024;

const PAGE_HEADERS = [
  { name: 'Content-Type', value: 'text/html; charset=utf-8' },
  // Everything but new windows and leading the window elsewhere, for the page and the frames inside it.
  {
    name: 'Content-Security-Policy',
    value:
      'sandbox allow-downloads allow-forms allow-modals allow-pointer-lock allow-presentation ' +
      'allow-same-origin allow-scripts',
  },
];

/** Opens an app window with a browser process of its own, which ends with it. */
export function openBrowserWindow(options: WindowOptions, host: WindowHost): BrowserWindow {
  const events = new EventEmitter();
  const blankPage = writeBlankPage(options, host.program.profileDir);
  const settings: RelaySettings = {
    senderName: `send-${randomUUID()}`,
    eventName: `receive-${randomUUID()}`,
    minWidth: options.minWidth,
    minHeight: options.minHeight,
  };
  let page: { targetId: string; sessionId: string } | undefined;
  let pageFile: string | undefined;
  let bridgeAdded: Promise<unknown> | undefined;
  /** Nobody listens to the page that the browser starts with. */
  let isBlank = true;
  let { backgroundColor } = options;
  let liveDocument: LiveDocument | undefined;
  let isLoaded = false;
  let isDestroyed = false;

  const browser = startBrowser(host.program, { ...options, blankPage }, onEvent);
  const opened = once(events, 'opened');
  const closed = browser.ended.then((disorder) => {
    if (disorder) console.error(`The browser that shows the window ended unexpectedly (${disorder}).`);
    isDestroyed = true;
    isLoaded = false;
    events.emit('closed');
  });
  command('Fetch.enable', { patterns: [{ resourceType: 'Document', requestStage: 'Request' }] });
  const pages = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] };
  command('Target.setAutoAttach', pages);

  function onEvent({ method, params, sessionId }: BrowserEvent): void {
    if (method === 'Target.attachedToTarget') onPageCreated(params);
    else if (method === 'Fetch.requestPaused') onDocumentRequest(params);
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
    page = { sessionId, targetId };
    const bridge = `function (bridge) {\n${options.bridgeScript}\n}`;
    const source = `(${startRelay})(${JSON.stringify(settings)}, ${createWire}, ${bridge});`;
    pageCommand('Page.enable');
    pageCommand('Runtime.enable');
    // Otherwise every error that a script creates makes the browser read the script again, for its lines.
    pageCommand('Runtime.setMaxCallStackSizeToCapture', { size: 0 });
    pageCommand('Runtime.addBinding', { name: settings.senderName });
    bridgeAdded = browser.devTools
      .send('Page.addScriptToEvaluateOnNewDocument', { source }, sessionId)
      .catch(() => {}); // the window has just closed
    paintBackground();
    pageCommand('Runtime.runIfWaitingForDebugger');
    events.emit('opened');
  }

  async function onDocumentRequest({ requestId, request, frameId }: BrowserEvent['params']): Promise<void> {
    if (frameId !== page?.targetId || (isBlank && request.url === blankPage)) {
      return command('Fetch.continueRequest', { requestId });
    }
    const html =
      pageFile && isAddressOf(pageFile, request.url) && (await readFile(pageFile).catch(() => null));
    if (html) {
      await bridgeAdded; // a document that begins before would never get it
      isBlank = false;
      const body = html.toString('base64');
      command('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders: PAGE_HEADERS, body });
    } else {
      command('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      events.emit('navigate', request.url);
    }
  }

  function onPageEvent(method: string, params: BrowserEvent['params']): void {
    switch (method) {
      case 'Runtime.executionContextCreated': {
        const { id, uniqueId, origin, auxData } = params.context;
        if (auxData.frameId !== page?.targetId || !auxData.isDefault) return;
        const isOwnPage = !isBlank && origin.startsWith('file:');
        liveDocument = isOwnPage
          ? { contextId: id, uniqueContextId: uniqueId, wire: createWire(nodeBase64), outbox: [] }
          : undefined;
        return;
      }
      case 'Runtime.bindingCalled': {
        if (!liveDocument || params.executionContextId !== liveDocument.contextId) return;
        const message = liveDocument.wire.unpack(params.payload);
        if (message) onPageMessage(liveDocument, message as PageMessage);
        return;
      }
      case 'Page.frameStartedLoading':
        if (params.frameId === page?.targetId) stopLoaded();
        return;
      case 'Page.frameStoppedLoading':
        // Also after a refused navigation, which leaves the page where it was.
        if (params.frameId !== page?.targetId || !liveDocument) return;
        isLoaded = true;
        events.emit('loaded');
        return;
      case 'Inspector.targetCrashed':
        liveDocument = undefined;
        stopLoaded();
        return;
      case 'Page.windowOpen':
        events.emit('open-request', params.url);
        return;
      case 'Page.frameScheduledNavigation':
        // The browser refuses these by itself, before the relay hears of them.
        if (params.frameId === page?.targetId && params.url.startsWith('data:')) {
          events.emit('navigate', params.url);
        }
        return;
      case 'Page.frameRequestedNavigation':
        if (params.disposition !== 'currentTab') events.emit('open-request', params.url);
        return;
      case 'Page.javascriptDialogOpening':
        // Where nobody sees the question, it is answered with no, except for leaving the page.
        if (host.program.headless) {
          pageCommand('Page.handleJavaScriptDialog', { accept: params.type === 'beforeunload' });
        }
    }
  }

  function stopLoaded(): void {
    isLoaded = false;
    events.emit('loading');
  }

  function onPageMessage(sender: LiveDocument, message: PageMessage): void {
    switch (message.kind) {
      case 'invoke': {
        const { id, channel, args } = message;
        host.router
          .request(window, channel, args)
          .then((value) => tell(sender, { kind: 'answer', id, value }))
          .catch((error) => tell(sender, { kind: 'failure', id, message: messageOf(error) }));
        return;
      }
      case 'send':
        host.router.notify(window, message.channel, message.args);
        return;
      case 'navigate':
        events.emit('navigate', message.url);
        return;
      case 'theme':
        host.followTheme(message.theme);
    }
  }

  function tell({ uniqueContextId, wire, outbox }: LiveDocument, message: MainMessage): void {
    const isDelivering = outbox.length > 0;
    outbox.push(...wire.pack(message));
    if (!isDelivering) void deliver(uniqueContextId, outbox);
  }

  /** One call at a time: each takes along what has gathered while the page was busy with the one before. */
  async function deliver(uniqueContextId: string, outbox: string[]): Promise<void> {
    const functionDeclaration =
      'function (name, pieces) { for (const detail of pieces) dispatchEvent(new CustomEvent(name, { detail })); }';
    while (outbox.length > 0) {
      const pieces = outbox.slice(0, countForOneCall(outbox));
      const args = [{ value: settings.eventName }, { value: pieces }];
      const call = { uniqueContextId, functionDeclaration, arguments: args };
      try {
        await browser.devTools.send('Runtime.callFunctionOn', call, page?.sessionId);
        outbox.splice(0, pieces.length);
      } catch {
        outbox.length = 0; // the document is gone, or the whole window
      }
    }
  }

  function paintBackground(): void {
    const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(backgroundColor.slice(at, at + 2), 16));
    pageCommand('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
  }

  async function bringToFront(): Promise<void> {
    if (!page) return;
    const { windowId, bounds } = await browser.devTools.send<{
      windowId: number;
      bounds: { windowState: string };
    }>('Browser.getWindowForTarget', { targetId: page.targetId });
    if (bounds.windowState === 'minimized') {
      command('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    }
    pageCommand('Page.bringToFront');
  }

  /** For commands whose only failure is that the window or the document is gone. */
  function command(method: string, params?: object, sessionId?: string): void {
    browser.devTools.send(method, params, sessionId).catch(() => {});
  }

  function pageCommand(method: string, params?: object): void {
    if (page) command(method, params, page.sessionId);
  }

  async function showPage(file: string): Promise<void> {
    await opened;
    const loaded = once(events, 'loaded');
    const url = pathToFileURL(file).href;
    const { errorText } = await browser.devTools.send<{ errorText?: string }>(
      'Page.navigate',
      { url },
      page?.sessionId,
    );
    if (errorText) throw new Error(`${file} could not be loaded: ${errorText}`);
    await loaded;
    pageCommand('Page.resetNavigationHistory'); // no way back to the blank page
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
      if (isLoaded && liveDocument) tell(liveDocument, { kind: 'event', channel, payload });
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

function countForOneCall(pieces: readonly string[]): number {
  let length = 0;
  const end = pieces.findIndex((piece) => {
    length += piece.length;
    return length > CALL_LENGTH;
  });
  return end < 0 ? pieces.length : Math.max(1, end);
}

const nodeBase64 = {
  encode: (bytes: Uint8Array) =>
    Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: (text: string) => new Uint8Array(Buffer.from(text, 'base64')),
};

/** A file like the app's page, which then goes on in the process that has started for this one. */
function writeBlankPage({ title, backgroundColor }: WindowOptions, folder: string): string {
  const file = join(folder, 'blank.html');
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, `<!doctype html><title>${title}</title><body bgcolor="${backgroundColor}">`);
  return pathToFileURL(file).href;
}

function isAddressOf(file: string, url: string): boolean {
  const { protocol, pathname } = new URL(url);
  return protocol === 'file:' && pathname === pathToFileURL(file).pathname;
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
