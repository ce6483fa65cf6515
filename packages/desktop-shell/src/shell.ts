/**
 * The app's interface to the desktop: its window, menus, dialogs and so on. The app does not know how the shell
 * implements them. Tests of the main process use a shell without real windows.
 *
 * A shell can be used at once: there is no "ready" event to wait for.
 */
export interface DesktopShell {
  readonly app: ShellApp;
  readonly windows: ShellWindows;
  readonly ipc: ShellIpc;
  readonly outside: ShellOutside;
  readonly theme: ShellTheme;
  readonly dialogs: ShellDialogs;
  readonly menu: ShellMenu;
  readonly secrets: ShellSecrets;
  readonly loginItem: ShellLoginItem;
  readonly updater: ShellUpdater;
}

/** Thrown if the app cannot start for a reason that the user can fix. The message names the reason. */
export class StartError extends Error {}

/** Removes only the subscription that returned this function. A second call does nothing. */
export type Unsubscribe = () => void;

export interface ShellApp {
  readonly name: string;
  readonly version: string;
  /** False while the app runs from its sources. */
  readonly isPackaged: boolean;
  /** The program that runs the app. To run another script without a window, pass the script as first argument. */
  readonly executablePath: string;
  /** To start the app, pass these to the executable, before the app's own arguments. Empty in a packaged app. */
  readonly launchArguments: readonly string[];
  /** The language and region of the system, such as "ko-KR". */
  readonly locale: string;
  /** The folder of the app's data for this user. */
  readonly userDataDir: string;
  /** The folder of the app's own files. */
  readonly appDir: string;
  /** The folder of the extra files of a packaged app, such as skills. Null while the app runs from its sources. */
  readonly resourcesDir: string | null;
  /**
   * Locks the user-data folder until this process exits. Returns false if another instance holds the lock: that
   * instance raises "second-instance", and the caller should quit.
   *
   * If the other instance is quitting, this waits for it to exit. If the other instance does not respond,
   * `mayEndOther` decides whether to kill it. The signal aborts once the other instance has responded or exited after
   * all. If `mayEndOther` opens a window to ask the user, it must close that window before it resolves.
   */
  requestSingleInstanceLock(mayEndOther: (signal: AbortSignal) => Promise<boolean>): Promise<boolean>;
  /** "activate": the user opened the app while it was already running (macOS only). */
  on(event: 'second-instance' | 'window-all-closed' | 'activate', listener: () => void): void;
  on(event: 'before-quit', listener: (quitRequest: { preventDefault(): void }) => void): void;
  /** Raises "before-quit". Unless a listener prevents it, closes the window and ends the process. */
  quit(): void;
  /**
   * Closes the window and ends the process, without further events or questions to the user. If the window has crashed
   * before, code 0 becomes 1.
   */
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
  /** Shown until the page has rendered. Written as #rrggbb. */
  backgroundColor: string;
  /**
   * Source of a script that runs before the page's own scripts. It is not a module, and can use the variable `bridge`,
   * a `BridgeRuntime`.
   */
  bridgeScript: string;
  /** A shell that cannot change the window's frame ignores this option and all options below. */
  titleBar?: 'normal' | 'hidden' | 'hiddenInset';
  /** Position of the window buttons over the content (macOS). */
  windowButtons?: { x: number; y: number };
  /** The strip in which the system draws the caption buttons (Windows). */
  titleBarOverlay?: TitleBarOverlay;
  hideMenuBar?: boolean;
}

export interface ShellWindows {
  /** Opens the app's window. Throws if it is already open. */
  create(options: WindowOptions): ShellWindow;
  /** Returns the open window, or null if there is none. */
  current(): ShellWindow | null;
  /**
   * Sets who uses the app from now on, or null if that is uncertain. When the person changes, this clears the cookies
   * and the storage of all pages in views, and then resolves. Null clears only the cookies.
   *
   * The window's own page keeps its storage. So does every origin for which `isKept` returns true, but not its cookies.
   * `isKept` must recognise all origins of a local server, such as "http://localhost:3000" and "http://127.0.0.1:3000".
   */
  setPerson(person: string | null, isKept?: (origin: string) => boolean): Promise<void>;
}

export interface ShellWindow {
  /**
   * Shows a page of the app, given as the path of its HTML file. Resolves when the page has loaded. Rejects if the page
   * cannot be loaded or the window closes first.
   */
  loadPage(file: string): Promise<void>;
  isDestroyed(): boolean;
  /** Brings the window to the front, even if it is minimised. */
  focus(): void;
  /** Closes the window as if the user did: its page can still save its data. */
  close(): void;
  /** Sends an event to the page. Events arrive in order, and are dropped silently while no page is loaded. */
  send(channel: string, payload?: unknown): void;
  /**
   * "loading": a page starts to load or reload. "loaded": the page's own scripts have run, so the page receives all
   * events that are sent from now on.
   */
  on(event: 'loading' | 'loaded' | 'closed', listener: () => void): Unsubscribe;
  /** Calls the listener after a blocked attempt to navigate the window to another URL. */
  onNavigate(listener: (url: string) => void): void;
  /** Calls the listener after a blocked attempt of the page to open a new window. */
  onOpenRequest(listener: (url: string) => void): void;
  setBackgroundColor(color: string): void;
  /** Does nothing if the shell cannot change the window's frame. */
  setTitleBarOverlay(overlay: TitleBarOverlay): void;
  /** Creates a view over the window's page. The view is hidden at first, and closes with the window. */
  createView(options?: ViewOptions): ShellView;
}

export interface ViewOptions {
  /**
   * Like the bridge script in `WindowOptions`, but runs in every page that the view shows, and the page's own scripts
   * cannot access it.
   */
  bridgeScript?: string;
  /**
   * Called when a page navigates the view, and at each redirect. If this returns false, the view stays on its page.
   * `byPerson` is true if the user has clicked in the page in the last few seconds. Clicks by scripts do not count.
   */
  mayNavigate?(url: string, byPerson: boolean): boolean;
  /**
   * Lets pages send requests to other servers on this computer and its network. Browsers block them by default, and
   * also while the window has another view without this option.
   */
  mayAskLocalServers?: boolean;
  /**
   * If true, a page of this view that hangs does not block other views, even those with pages of the same server. In
   * return, the pages of this view have no cookies.
   */
  runsApart?: boolean;
}

/**
 * Shows pages that do not belong to the app. They run in a separate process and have no access to the app or its
 * window. They cannot open windows, download files or open endless dialogs.
 */
export interface ShellView {
  /**
   * Shows a web page or a file. Resolves when it has loaded. Rejects with the browser's name for the error, such as
   * "ERR_CONNECTION_REFUSED", or "ERR_ABORTED" if another load has replaced this one.
   */
  load(url: string): Promise<void>;
  /** Resolves once no page is loading. This includes pages that the app did not load, such as the target of a link. */
  settled(): Promise<void>;
  /**
   * Reloads the page and bypasses all caches. If the user has unsaved changes there, the page asks the user first. An
   * automatic reload is cancelled instead, unless the page hangs or has another dialog open. It also resubmits no form.
   * Resolves when the reload begins or is cancelled, or when the page asks.
   */
  reload(isAutomatic?: boolean): Promise<void>;
  /** Whether the last automatic reload was cancelled, and the view still shows that page. */
  isOutdated(): boolean;
  goBack(): void;
  goForward(): void;
  /** Clears the back/forward history, which all views of a window share. */
  forgetHistory(): void;
  /** Returns the last reported state. Its `canGoBack` and `canGoForward` ignore later navigations of other views. */
  navigation(): ViewNavigation;
  /** Moves and resizes the view, in CSS pixels of the window's page. */
  setBounds(bounds: ViewBounds): void;
  setVisible(isVisible: boolean): void;
  /** Sets the name that screen readers announce for the view. */
  setName(name: string): void;
  /** Moves the focus into the page. The Tab key moves the focus out again. The view must be visible. */
  focus(): void;
  /**
   * Returns a screenshot as PNG, scaled down to `maxWidth` if it is wider. Returns null if the view is empty. A hidden
   * view becomes visible for a moment.
   */
  capture(maxWidth?: number): Promise<Uint8Array | null>;
  /** Runs a script in the page as if the user had triggered it. Returns its value, or rejects with its error. */
  run(script: string): Promise<unknown>;
  /**
   * Dismisses the dialogs that the page opens by `alert`, `confirm` or `prompt`, and passes their text to the listener.
   * If a page with unsaved changes of the user is about to load another page, it stays, and the listener gets the text
   * "beforeunload". If the window is about to close, the user decides. After a call of the returned function, dialogs stay
   * open for the user again.
   */
  dismissDialogs(listener: (question: string) => void): Unsubscribe;
  /** Sends an event to the bridge script. Dropped silently while no page is loaded. */
  send(channel: string, payload?: unknown): void;
  on(listener: (event: ViewEvent) => void): Unsubscribe;
  /** Removes the view from the window. A second call does nothing. */
  close(): void;
}

export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ViewNavigation {
  /** Empty before the first page. */
  url: string;
  canGoBack: boolean;
  canGoForward: boolean;
}

export type ViewEvent =
  | { kind: 'loaded' }
  /** The view shows another page, or the URL of its page has changed. */
  | ({ kind: 'navigated' } & ViewNavigation)
  /** A page could not be loaded. */
  | { kind: 'failed'; url: string; error: string }
  /** `source` is the URL and line of the script, such as "http://localhost:3000/game.js:12". */
  | { kind: 'console'; level: 'error' | 'warning' | 'info' | 'log'; text: string; source?: string }
  /** The page's process has ended or does not respond. If the page responds after all, "loaded" may follow. */
  | { kind: 'crashed'; reason: string }
  /** The page has tried to open a new window, which was blocked. See `ViewOptions.mayNavigate` for `byPerson`. */
  | { kind: 'open-request'; url: string; byPerson: boolean }
  /** The bridge script has sent a one-way message. */
  | { kind: 'message'; channel: string; args: unknown[] };

/**
 * Receives calls from the page. Arguments and results are plain data: JSON values, `undefined` and `Uint8Array` arrive
 * unchanged, and omitted properties stay omitted.
 */
export interface ShellIpc {
  /**
   * Handles requests on a channel. If the handler throws an error, the page's call rejects with an error that has the
   * same message and properties. These must be plain data, too.
   */
  handle(channel: string, handler: (sender: ShellWindow, ...args: unknown[]) => unknown): void;
  /** Receives one-way messages on a channel. */
  on(channel: string, listener: (sender: ShellWindow, ...args: unknown[]) => void): void;
}

/** The functions that a bridge script can use. See `WindowOptions.bridgeScript`. */
export interface BridgeRuntime {
  /** Freezes the object and makes it a global variable of the page. */
  expose(name: string, api: object): void;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): Unsubscribe;
}

export interface ShellOutside {
  /** Opens a web or mail address in the user's browser or mail program. Rejects if that fails. */
  openUrl(url: string): Promise<void>;
  openFolder(path: string): Promise<void>;
  /** Shows the file in the system's file manager. Does not wait until the file manager opens. */
  showInFolder(file: string): void;
}

export interface ShellTheme {
  /** The user's choice for this app. "system" follows the operating system. */
  source: 'light' | 'dark' | 'system';
  readonly isDark: boolean;
  /** Whether the system replaces the colours of pages by its own (high contrast). */
  readonly forcedColors: boolean;
  /** Returns a colour as #rrggbbaa. */
  systemColor(name: 'window' | 'window-text'): string;
  /** Calls the listener when the source, the system's theme or its colours have changed. */
  onChange(listener: () => void): Unsubscribe;
}

/** Dialogs for the user, over the window if it is open. A dialog that cannot be shown counts as dismissed. */
export interface ShellDialogs {
  /** Aborting the signal dismisses the box. */
  showMessage(box: MessageBox, signal?: AbortSignal): Promise<MessageBoxAnswer>;
  /** Returns the path of the chosen folder, which may be new, or null if the user dismissed the picker. */
  pickFolder(picker: FolderPicker): Promise<string | null>;
}

export interface MessageBox {
  kind: 'question' | 'warning';
  title?: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** Index of the button that has the focus at first. */
  defaultButton: number;
  /** Index of the button that is returned if the user dismisses the box. */
  cancelButton?: number;
  /** Label of a checkbox, which is unchecked at first. Without a label, there is no checkbox. */
  checkbox?: string;
  /**
   * Whether the user expects the box, such as after a click on "Delete". If an unexpected box interrupts typing or a
   * game, it ignores keys until the user pauses, and clicks for a moment.
   */
  isAwaited?: boolean;
}

export interface MessageBoxAnswer {
  /** Index of the pressed button. Null if the user dismissed a box without a `cancelButton`. */
  button: number | null;
  isChecked: boolean;
}

export interface FolderPicker {
  title: string;
  /** Label of the button that confirms the choice. */
  buttonLabel?: string;
}

export interface ShellMenu {
  /** If false, the app must show its own menu buttons, which call `popup`. */
  readonly hasMenuBar: boolean;
  /** Replaces the application menu and its keyboard shortcuts. */
  set(menus: readonly AppMenu[]): void;
  /** Opens the menu with this ID at a point of the window's page. Does nothing if there is no such menu. */
  popup(id: string, x: number, y: number): void;
}

export interface AppMenu {
  id: string;
  label: string;
  items: readonly MenuItem[];
}

export type MenuItem =
  | 'separator'
  /** A standard item with its usual label, shortcut and action. Omitted if the shell does not support it. */
  | { role: MenuRole }
  /** `accelerator` is written like "CmdOrCtrl+N". */
  | { label: string; accelerator?: string; click(): void };

export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'showAll'
  | 'quit'
  | 'closeWindow'
  | 'minimize'
  | 'zoomWindow'
  | 'toggleFullScreen'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'actualSize'
  | 'zoomIn'
  | 'zoomOut';

/** Encrypts texts so that only this user can decrypt them, and only on this computer. */
export interface ShellSecrets {
  seal(text: string): Promise<Uint8Array>;
  /** Returns null if the bytes did not come from `seal`. Rejects if they cannot be decrypted. */
  open(sealed: Uint8Array): Promise<string | null>;
}

/** Starts the app when the user signs in to the computer. `set` never throws: call `isOn` to see whether it worked. */
export interface ShellLoginItem {
  isOn(): boolean;
  /** `args` are passed to the app when it starts at login. */
  set(isOn: boolean, args: readonly string[]): void;
}

/** An update that a check finds is downloaded automatically and installed when the app quits. */
export interface ShellUpdater {
  /** Rejects if the check fails. Does nothing while the app runs from its sources. */
  check(): Promise<void>;
  on(listener: (event: UpdaterEvent) => void): Unsubscribe;
  /** Quits the app, installs the downloaded update, and starts the app again. */
  installAndRestart(): void;
}

export type UpdaterEvent =
  | { kind: 'checking' }
  | { kind: 'available'; version: string }
  | { kind: 'not-available' }
  | { kind: 'progress'; percent?: number }
  | { kind: 'downloaded'; version: string }
  | { kind: 'failed'; message: string };
