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
  readonly dialogs: ShellDialogs;
  readonly menu: ShellMenu;
  readonly secrets: ShellSecrets;
  readonly loginItem: ShellLoginItem;
  readonly updater: ShellUpdater;
}

/** The app cannot start, for a reason that the person can do something about: the message says it. */
export class StartError extends Error {}

/** Removes exactly the subscription that returned it; a second call does nothing. */
export type Unsubscribe = () => void;

export interface ShellApp {
  readonly name: string;
  readonly version: string;
  /** False while the app runs from its sources. */
  readonly isPackaged: boolean;
  /** Runs a script named as its first argument as a plain program, without a window. */
  readonly executablePath: string;
  /** What the executable takes before the app's own arguments, to start the app; nothing once it is packaged. */
  readonly launchArguments: readonly string[];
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
   * quitting is waited for. One that does not answer is ended if `mayEndOther` says so; its signal ends when the
   * question has settled itself. A window that is opened for the question has to be closed before the answer.
   */
  requestSingleInstanceLock(mayEndOther: (signal: AbortSignal) => Promise<boolean>): Promise<boolean>;
  /** "activate": the person called up the app while it was already running (macOS only). */
  on(event: 'second-instance' | 'window-all-closed' | 'activate', listener: () => void): void;
  on(event: 'before-quit', listener: (quitRequest: { preventDefault(): void }) => void): void;
  /** Raises "before-quit" and ends the process in order, unless a listener holds the request back. */
  quit(): void;
  /**
   * Closes the window and ends the process; nobody is asked, and no event is raised any more. Where the window has
   * broken down before, code 0 becomes 1.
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
  /**
   * Names who uses the app from now on, or null while that is not known for sure. Cookies and all else that pages in
   * views have stored for somebody else are cleared, before this settles; while it may be the same person, only cookies.
   * The window's own page keeps what it has stored. So do pages whose origin `isKept` names, all but their cookies; one
   * server of this computer can have several origins, such as "http://localhost:3000" and "http://127.0.0.1:3000".
   */
  setPerson(person: string | null, isKept?: (origin: string) => boolean): Promise<void>;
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
  /** Closes the window as the person would: its page can still save what it holds. */
  close(): void;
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
  /** Lays a view over the window's page, hidden at first. It goes with the window. */
  createView(options?: ViewOptions): ShellView;
}

export interface ViewOptions {
  /**
   * The text of one classic script, as in `WindowOptions`. It runs beside every page that the view shows, in a
   * world of its own: the page sees nothing of it.
   */
  bridgeScript?: string;
  /**
   * Asked wherever the page itself leads the view, and at each redirect. After a no it stays where it was. `byPerson`:
   * they have clicked in the page a moment ago; clicks of scripts do not count.
   */
  mayNavigate?(url: string, byPerson: boolean): boolean;
  /** Lets pages send requests to other servers of this computer and of its network; the browser refuses that otherwise. */
  mayAskLocalServers?: boolean;
  /** One that hangs does not stop the pages of other views, also when the same server sends them. It has no cookies. */
  runsApart?: boolean;
}

/**
 * Shows pages that are not the app's. They run in a process of their own and reach neither the app nor the
 * window: no new windows, no downloads, no questions without end.
 */
export interface ShellView {
  /**
   * Shows a web address or a file. Settles when it has loaded; rejects with the browser's name for the failure,
   * such as "ERR_CONNECTION_REFUSED", or with "ERR_ABORTED" when something else was asked for meanwhile.
   */
  load(url: string): Promise<void>;
  /** Settles once no page is on its way any more, whoever has led the view there. */
  settled(): Promise<void>;
  /** Loads the page anew, past all caches. An automatic reload sends no form again, and discards no unsaved changes. */
  reload(isAutomatic?: boolean): void;
  goBack(): void;
  goForward(): void;
  /** From here on there is no way back. All views of a window share one, which is told only of the latest move. */
  forgetHistory(): void;
  /** What was reported last. */
  navigation(): ViewNavigation;
  /** In pixels of the window's page. */
  setBounds(bounds: ViewBounds): void;
  setVisible(isVisible: boolean): void;
  /** Says what the view is to those who cannot see it. */
  setName(name: string): void;
  /** Gives the keys to the page; the Tab key leads out of it again. The view has to be visible. */
  focus(): void;
  /**
   * What the view shows, as PNG, made smaller where it is wider; null while it is empty. A hidden one comes to sight for
   * the blink of an eye.
   */
  capture(maxWidth?: number): Promise<Uint8Array | null>;
  /** Runs a script in the page as if the person had caused it; answers its value, or rejects with its error. */
  run(script: string): Promise<unknown>;
  /**
   * Closes what the page tells or asks the person in a box of its own, as if they had said no, and hands over its text;
   * until the returned function is called.
   */
  answerQuestions(listener: (question: string) => void): Unsubscribe;
  /** Sends an event to the bridge script. Dropped silently while no page is loaded. */
  send(channel: string, payload?: unknown): void;
  on(listener: (event: ViewEvent) => void): Unsubscribe;
  /** Takes the view off the window; a second call does nothing. */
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
  /** The view shows another page, or another place of the same one. */
  | ({ kind: 'navigated' } & ViewNavigation)
  /** A page could not be loaded. */
  | { kind: 'failed'; url: string; error: string }
  /** `source` is the script's address and line. */
  | { kind: 'console'; level: 'error' | 'warning' | 'info' | 'log'; text: string; source?: string }
  /** The page's process has ended; or it gives no answer, and the page may still come to load. */
  | { kind: 'crashed'; reason: string }
  /** The page asked for a new window; none was created. `byPerson` as in `ViewOptions.mayNavigate`. */
  | { kind: 'open-request'; url: string; byPerson: boolean }
  /** The bridge script has sent a one-way message. */
  | { kind: 'message'; channel: string; args: unknown[] };

/**
 * Calls from the page. Arguments and answers are plain data: JSON values, `undefined` and `Uint8Array` arrive
 * as they were sent, and members that are left out stay left out.
 */
export interface ShellIpc {
  /**
   * Answers requests on a channel. What the handler throws fails the page's call with an error of the same message and
   * the same members, which are plain data as well.
   */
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

/** Questions to the person. They stand over the open window, and a question that nobody can see is dismissed. */
export interface ShellDialogs {
  /** A signal that ends takes the box away, as if the person had dismissed it. */
  showMessage(box: MessageBox, signal?: AbortSignal): Promise<MessageBoxAnswer>;
  /** Answers the path of a folder, which may be a new one; null when the picker was dismissed. */
  pickFolder(picker: FolderPicker): Promise<string | null>;
}

export interface MessageBox {
  kind: 'question' | 'warning';
  title?: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** The number of the button that has the focus at first. */
  defaultButton: number;
  /** The number of the button that a dismissed box counts as; without it, such a box has no answer. */
  cancelButton?: number;
  /** The label of a checkbox, unchecked at first. */
  checkbox?: string;
  /** The person has just pressed what leads to it, whatever stands in the field that has kept the keys. */
  isAwaited?: boolean;
}

export interface MessageBoxAnswer {
  /** Null when nobody pressed one, and the box names none for that. */
  button: number | null;
  isChecked: boolean;
}

export interface FolderPicker {
  title: string;
  /** The label of the button that takes the folder. */
  buttonLabel?: string;
}

export interface ShellMenu {
  /** False: the app has to offer its menus by buttons of its own, which call `popup`. */
  readonly hasMenuBar: boolean;
  /** Replaces the application menu; the keys of its items work from then on. */
  set(menus: readonly AppMenu[]): void;
  /** Opens the menu of that id at a point of the window's page. Does nothing when there is none. */
  popup(id: string, x: number, y: number): void;
}

export interface AppMenu {
  id: string;
  label: string;
  items: readonly MenuItem[];
}

export type MenuItem =
  | 'separator'
  /** An item of the platform, with its usual label, key and action; left out where the host cannot do it. */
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

/** Keeps texts that only this person, on this computer, can read again. */
export interface ShellSecrets {
  seal(text: string): Promise<Uint8Array>;
  /** Null when the bytes were never sealed. Rejects when they cannot be opened any more. */
  open(sealed: Uint8Array): Promise<string | null>;
}

/** Starts the app when the person signs in to the computer. Never fails: `isOn` tells what has become of it. */
export interface ShellLoginItem {
  isOn(): boolean;
  /** The arguments go to the app when it is started that way. */
  set(isOn: boolean, args: readonly string[]): void;
}

/** Downloads what a check finds by itself, and installs it when the app quits. */
export interface ShellUpdater {
  /** Rejects when the check fails. An app that runs from its sources has nothing to check. */
  check(): Promise<void>;
  on(listener: (event: UpdaterEvent) => void): Unsubscribe;
  /** Ends the app, installs what was downloaded, and starts the app again. */
  installAndRestart(): void;
}

export type UpdaterEvent =
  | { kind: 'checking' }
  | { kind: 'available'; version: string }
  | { kind: 'not-available' }
  | { kind: 'progress'; percent?: number }
  | { kind: 'downloaded'; version: string }
  | { kind: 'failed'; message: string };
