import { EventEmitter } from 'node:events';
import { type AppEvents, createAppEvents } from './app-events';
import type { SystemTheme } from './browser/relay';
import { createIpcRouter } from './ipc-router';
import type { DesktopShell, ShellApp, ShellWindow, TitleBarOverlay, WindowOptions } from './shell';
import { subscribe } from './subscribe';
import { createTheme } from './theme';

/** A desktop without a screen, for tests of an app's main process. */
export interface MemoryShell extends DesktopShell {
  readonly windows: Pick<DesktopShell['windows'], 'create'> & { current(): MemoryWindow | null };
  /** Raises an event of the app, as the system would. */
  raise: AppEvents['raise'];
  /** The code that the app ended with; undefined while it runs. */
  exitCode(): number | undefined;
  /** The addresses, folders and files that were opened, in order. */
  readonly opened: string[];
  showSystemTheme(system: Partial<SystemTheme>): void;
}

/** The window, and what its page and the person in front of it can do. */
export interface MemoryWindow extends ShellWindow {
  readonly options: WindowOptions;
  /** The page that was loaded last. */
  pageFile(): string | undefined;
  /** What reached the page. */
  readonly received: { channel: string; payload: unknown }[];
  backgroundColor(): string;
  titleBarOverlay(): TitleBarOverlay | undefined;
  focusCount(): number;
  /** A loaded page starts anew. */
  reload(): void;
  /** The page has run its scripts. */
  finishLoading(): void;
  /** Calls a handler as the page would. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Sends a one-way message as the page would; settles when its listener is done. */
  tell(channel: string, ...args: unknown[]): Promise<void>;
  navigate(url: string): void;
  requestWindow(url: string): void;
  close(): void;
}

export type MemoryShellOptions = Partial<
  Pick<ShellApp, 'name' | 'version' | 'locale' | 'userDataDir' | 'appDir' | 'resourcesDir'>
> & {
  /** Another instance holds the lock. */
  isSecondInstance?: boolean;
};

export function createMemoryShell(options: MemoryShellOptions = {}): MemoryShell {
  const { isSecondInstance = false, ...identity } = options;
  const router = createIpcRouter();
  const theme = createTheme(() => false);
  const opened: string[] = [];
  let window: MemoryWindow | null = null;
  let exitCode: number | undefined;
  const { raise, ...events } = createAppEvents((code) => {
    exitCode = code;
  });
  const open = async (target: string) => void opened.push(target);

  return {
    app: {
      name: 'Test',
      version: '1.0.0',
      locale: 'en-US',
      userDataDir: '/user-data',
      appDir: '/app',
      resourcesDir: null,
      ...identity,
      isPackaged: Boolean(identity.resourcesDir),
      requestSingleInstanceLock: async () => !isSecondInstance,
      ...events,
    },
    windows: {
      create(windowOptions) {
        if (window) throw new Error('The window is already open.');
        window = createMemoryWindow(windowOptions, router);
        window.on('closed', () => {
          window = null;
          raise('window-all-closed');
        });
        return window;
      },
      current: () => window,
    },
    ipc: router.ipc,
    outside: { openUrl: open, openFolder: open, showInFolder: open },
    theme,
    raise,
    exitCode: () => exitCode,
    opened,
    showSystemTheme: (system) =>
      theme.follow({
        isDark: false,
        forcedColors: false,
        window: '#ffffffff',
        windowText: '#000000ff',
        ...system,
      }),
  };
}

function createMemoryWindow(
  options: WindowOptions,
  router: ReturnType<typeof createIpcRouter>,
): MemoryWindow {
  const events = new EventEmitter();
  const received: MemoryWindow['received'] = [];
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
