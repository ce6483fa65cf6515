import { EventEmitter } from 'node:events';
import type { IpcRouter } from '../ipc-router';
import type { ShellWindow, TitleBarOverlay, WindowOptions } from '../shell';
import { subscribe } from '../subscribe';
import { createMemoryView, type MemoryView } from './memory-view';

/** A window without a real page. Tests can simulate the page and the user, and check what the app has done. */
export interface MemoryWindow extends ShellWindow {
  readonly options: WindowOptions;
  /** Returns the HTML file that was loaded last. */
  pageFile(): string | undefined;
  /** The events that the page has received, in order. */
  readonly received: { channel: string; payload: unknown }[];
  backgroundColor(): string;
  titleBarOverlay(): TitleBarOverlay | undefined;
  focusCount(): number;
  /** Simulates a reload by the user. The page is loading until `finishLoading` is called. */
  reload(): void;
  /** Simulates that the page's own scripts have run. */
  finishLoading(): void;
  /** Sends a request as the page would. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Sends a one-way message as the page would. Resolves when the listener has finished. */
  tell(channel: string, ...args: unknown[]): Promise<void>;
  navigate(url: string): void;
  requestWindow(url: string): void;
  close(): void;
  /** All views that were created, in order. */
  readonly views: MemoryView[];
}

export function createMemoryWindow(options: WindowOptions, router: IpcRouter): MemoryWindow {
  const events = new EventEmitter();
  const received: MemoryWindow['received'] = [];
  const views: MemoryView[] = [];
  let { backgroundColor, titleBarOverlay } = options;
  let pageFile: string | undefined;
  let focusCount = 0;
  let isLoaded = false;
  let isDestroyed = false;

  function reload(): void {
    isLoaded = false;
    events.emit('loading');
  }

  const window: MemoryWindow = {
    options,
    loadPage(file) {
      pageFile = file;
      const loaded = new Promise<void>((resolve) => events.once('loaded', resolve));
      reload();
      return loaded;
    },
    isDestroyed: () => isDestroyed,
    focus() {
      focusCount += 1;
    },
    send(channel, payload) {
      if (isLoaded) received.push({ channel, payload: structuredClone(payload) });
    },
    on: (event, listener) => subscribe(events, event, listener),
    onNavigate: (listener) => void events.on('navigate', listener),
    onOpenRequest: (listener) => void events.on('open-request', listener),
    setBackgroundColor(color) {
      backgroundColor = color;
    },
    setTitleBarOverlay(overlay) {
      titleBarOverlay = overlay;
    },
    createView(viewOptions) {
      const view = createMemoryView(viewOptions);
      views.push(view);
      return view;
    },
    views,
    pageFile: () => pageFile,
    received,
    backgroundColor: () => backgroundColor,
    titleBarOverlay: () => titleBarOverlay,
    focusCount: () => focusCount,
    reload,
    finishLoading() {
      isLoaded = true;
      events.emit('loaded');
    },
    invoke: async (channel, ...args) =>
      structuredClone(await router.request(window, channel, structuredClone(args))),
    tell: (channel, ...args) => router.notify(window, channel, structuredClone(args)),
    navigate: (url) => void events.emit('navigate', url),
    requestWindow: (url) => void events.emit('open-request', url),
    close() {
      isLoaded = false;
      isDestroyed = true;
      events.emit('closed');
    },
  };
  return window;
}
