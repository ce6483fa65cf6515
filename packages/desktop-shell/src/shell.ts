/**
 * What an app asks of the desktop that it runs on. Nothing here depends on how the windows are made, so that
 * the app's main process can be tested without one and moved to another host.
 *
 * A shell is ready for use as soon as the caller has it.
 */
export interface DesktopShell {
  readonly app: ShellApp;
  readonly windows: ShellWindows;
  readonly ipc: ShellIpc;
  readonly outside: ShellOutside;
  readonly theme: ShellTheme;
}

/** Removes exactly the subscription that returned it; a second call does nothing. */
export type Unsubscribe = () => void;

export interface ShellApp {
  readonly name: string;
  readonly version: string;
  /** False while the app runs from its sources. */
  readonly isPackaged: boolean;
  /** The language and region of the system, such as "ko-KR". */
  readonly locale: string;
  /** The app's folder for this user. */
  readonly userDataDir: string;
  /** Where the app's own files lie. */
  readonly appDir: string;
  /** The folder of the files shipped beside a packaged app; null while the app runs from its sources. */
  readonly resourcesDir: string | null;
  /**
   * True when no other instance uses the same user-data folder; this one then holds it until it ends.
   * Otherwise the other instance is told ("second-instance"), and the caller should quit. An instance that is
   * quitting is waited for.
   */
  requestSingleInstanceLock(): Promise<boolean>;
  /** "activate": the person called up the app while it was already running (macOS only). */
  on(event: 'second-instance' | 'window-all-closed' | 'activate', listener: () => void): void;
  on(event: 'before-quit', listener: (quitRequest: { preventDefault(): void }) => void): void;
  /** Raises "before-quit" and ends the process with code 0, unless a listener holds the request back. */
  quit(): void;
  /** Closes the window and ends the process; nobody is asked, and no event is raised any more. */
  exit(code: number): void;
}

export interface TitleBarOverlay {
  color: string;
  symbolColor: string;
  height: number;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  title: string;
  /** Shown until the page has painted, as #rrggbb. */
  backgroundColor: string;
  /**
   * The text of one classic script. It runs before the page's own scripts, as the body of a function whose
   * one parameter `bridge` is a `BridgeRuntime`.
   */
  bridgeScript: string;
  /** The frame options are wishes: a host that cannot draw into the window's frame keeps the normal one. */
  titleBar?: 'normal' | 'hidden' | 'hiddenInset';
  /** Place of the window buttons over the content (macOS). */
  windowButtons?: { x: number; y: number };
  /** The strip in which the system draws the caption buttons (Windows). */
  titleBarOverlay?: TitleBarOverlay;
  hideMenuBar?: boolean;
}

export interface ShellWindows {
  /** An app has one window at a time; throws while one is open. */
  create(options: WindowOptions): ShellWindow;
  /** The open window, or null when there is none. */
  current(): ShellWindow | null;
}

export interface ShellWindow {
  /**
   * Shows a page of the app, given as the path of its HTML file. Settles when it has loaded; rejects when it
   * cannot be loaded or the window closes before. The window never shows anything but this page.
   */
  loadPage(file: string): Promise<void>;
  isDestroyed(): boolean;
  /** Brings the window to the front, also a minimised one. */
  focus(): void;
  /** Sends an event to the page, in order. Dropped silently while no page is loaded. */
  send(channel: string, payload?: unknown): void;
  /**
   * "loading": a page starts to load, also by a reload. "loaded" follows once the page's own scripts have
   * run, so that events sent from then on meet their subscribers.
   */
  on(event: 'loading' | 'loaded' | 'closed', listener: () => void): Unsubscribe;
  /** Something tried to lead the window to another address. It stayed where it was. */
  onNavigate(listener: (url: string) => void): void;
  /** The page asked for a new window. None was created. */
  onOpenRequest(listener: (url: string) => void): void;
  setBackgroundColor(color: string): void;
  /** Like the frame options of `WindowOptions`, a wish. */
  setTitleBarOverlay(overlay: TitleBarOverlay): void;
}

/**
 * Calls from the page. Arguments and answers are plain data: JSON values, `undefined` and `Uint8Array` arrive
 * as they were sent, and members that are left out stay left out.
 */
export interface ShellIpc {
  /** Answers requests on a channel. What the handler throws fails the page's call with the same message. */
  handle(channel: string, handler: (sender: ShellWindow, ...args: unknown[]) => unknown): void;
  /** Takes one-way messages on a channel. */
  on(channel: string, listener: (sender: ShellWindow, ...args: unknown[]) => void): void;
}

/** What a bridge script works with; see `WindowOptions.bridgeScript`. */
export interface BridgeRuntime {
  /** Makes the object, frozen, a global of the page. */
  expose(name: string, api: object): void;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): Unsubscribe;
}

export interface ShellOutside {
  /** Opens a web or mail address in the person's own program; rejects when that is refused. */
  openUrl(url: string): Promise<void>;
  openFolder(path: string): Promise<void>;
  /** Opens the file manager at the file, without waiting for it. */
  showInFolder(file: string): void;
}

export interface ShellTheme {
  /** What the person chose for this app; "system" follows the system. */
  source: 'light' | 'dark' | 'system';
  readonly isDark: boolean;
  /** The system replaces the colours of pages by its own (high contrast). */
  readonly forcedColors: boolean;
  /** As #rrggbbaa. */
  systemColor(name: 'window' | 'window-text'): string;
  /** The source, the system's theme or its colours have changed. */
  onChange(listener: () => void): Unsubscribe;
}
