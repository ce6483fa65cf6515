import { EventEmitter } from 'node:events';
import { type AppEvents, createAppEvents } from '../app-events';
import type { SystemTheme } from '../browser/window-guard';
import { createIpcRouter } from '../ipc-router';
import type {
  AppMenu,
  DesktopShell,
  FolderPicker,
  MessageBox,
  MessageBoxAnswer,
  ShellApp,
  UpdaterEvent,
} from '../shell';
import { subscribe } from '../subscribe';
import { createSecrets, KEY_BYTES } from '../system/secrets';
import { createTheme } from '../theme';
import { createMemoryWindow, type MemoryWindow } from './memory-window';

/** A desktop shell without real windows, for tests of an app's main process. */
export interface MemoryShell extends DesktopShell {
  readonly windows: Omit<DesktopShell['windows'], 'current'> & { current(): MemoryWindow | null };
  /** Raises an event of `app`, as the real shell would. */
  raise: AppEvents['raise'];
  /** Returns undefined while the app runs. */
  exitCode(): number | undefined;
  /** The URLs, folders and files that the app has opened in other programs, in order. */
  readonly opened: string[];
  /** The person of each `setPerson` call, in order. */
  readonly persons: (string | null)[];
  showSystemTheme(system: Partial<SystemTheme>): void;
  readonly menu: DesktopShell['menu'] & {
    current(): readonly AppMenu[];
    /** The menus that `popup` has opened, in order. */
    readonly opened: { id: string; x: number; y: number }[];
  };
  readonly updater: DesktopShell['updater'] & {
    raise(event: UpdaterEvent): void;
    checkCount(): number;
    /** Whether the app has called `installAndRestart`. */
    isInstalling(): boolean;
  };
  /** Returns the arguments for the start at login, or undefined if the login item is off. */
  loginArguments(): readonly string[] | undefined;
}

export type MemoryShellOptions = Partial<
  Pick<ShellApp, 'name' | 'version' | 'locale' | 'userDataDir' | 'appDir' | 'resourcesDir' | 'executablePath'>
> & {
  /** Whether another instance holds the lock. */
  isSecondInstance?: boolean;
  /** Resolves when the user unlocks the system's key store. By default, the store is unlocked. */
  keyStoreOpens?: Promise<unknown>;
  /** Answers a message box in place of the user. By default, the box is dismissed. */
  answerMessage?(box: MessageBox): MessageBoxAnswer | Promise<MessageBoxAnswer>;
  /** Chooses a folder in place of the user. By default, the picker is dismissed. */
  answerFolder?(picker: FolderPicker): string | null | Promise<string | null>;
};

export function createMemoryShell(options: MemoryShellOptions = {}): MemoryShell {
  const { isSecondInstance = false, keyStoreOpens, answerMessage, answerFolder, ...identity } = options;
  const router = createIpcRouter();
  const theme = createTheme(() => false);
  const opened: string[] = [];
  const persons: (string | null)[] = [];
  const openedMenus: MemoryShell['menu']['opened'] = [];
  const updates = new EventEmitter();
  let menus: readonly AppMenu[] = [];
  let loginArguments: readonly string[] | undefined;
  let checkCount = 0;
  let isInstalling = false;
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
      executablePath: '/app/test',
      launchArguments: [],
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
      setPerson: async (person) => void persons.push(person),
    },
    ipc: router.ipc,
    outside: { openUrl: open, openFolder: open, showInFolder: open },
    theme,
    dialogs: {
      showMessage: async (box) =>
        (await answerMessage?.(box)) ?? { button: box.cancelButton ?? null, isChecked: false },
      pickFolder: async (picker) => (await answerFolder?.(picker)) ?? null,
    },
    menu: {
      hasMenuBar: false,
      set(given) {
        menus = given;
      },
      popup(id, x, y) {
        if (menus.some((menu) => menu.id === id)) openedMenus.push({ id, x, y });
      },
      current: () => menus,
      opened: openedMenus,
    },
    secrets: createSecrets('', async () => {
      await keyStoreOpens;
      return new Uint8Array(KEY_BYTES);
    }),
    loginItem: {
      isOn: () => loginArguments !== undefined,
      set(isOn, args) {
        loginArguments = isOn ? args : undefined;
      },
    },
    updater: {
      async check() {
        checkCount += 1;
      },
      on: (listener) => subscribe(updates, 'event', listener),
      installAndRestart() {
        isInstalling = true;
      },
      raise: (event) => void updates.emit('event', event),
      checkCount: () => checkCount,
      isInstalling: () => isInstalling,
    },
    loginArguments: () => loginArguments,
    raise,
    exitCode: () => exitCode,
    opened,
    persons,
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
