import { accessSync, constants, mkdirSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { createAppEvents } from './app-events';
import { profileReleased } from './browser/browser-process';
import { type BrowserWindow, openBrowserWindow } from './browser/browser-window';
import { lockFolder } from './browser/instance-lock';
import { createDialogs } from './browser/panels/dialogs';
import { createBrowserMenu, type OfferedRole } from './browser/panels/menu';
import { createPanelQueue } from './browser/panels/panel-queue';
import { findBrowser } from './find-browser';
import { createIpcRouter } from './ipc-router';
import type { ShellLook } from './look';
import { type DesktopShell, type ShellWindows, StartError } from './shell';
import { createLoginItem } from './system/login-item';
import { createOutside } from './system/outside';
import { createSecrets } from './system/secrets';
import { isKeyStoreBusy, readSystemKey } from './system/system-key';
import { createTheme, readSystemIsDark } from './theme';

export interface BrowserShellOptions {
  name: string;
  version: string;
  /** The folder of the app's own files. */
  appDir: string;
  look: ShellLook;
  /** The folder of the extra files of a packaged app, such as skills. Undefined while the app runs from its sources. */
  resourcesDir?: string;
  /** Whether to hide the window. Without a display, it is always hidden. */
  headless?: boolean;
}

/**
 * Creates a desktop shell that uses an installed browser for its window. It reads two command-line options:
 * `--user-data-dir=FOLDER` sets the folder for the app's data, and `--remote-debugging-port=N` lets other programs
 * attach to the window.
 */
export function createBrowserShell(options: BrowserShellOptions): DesktopShell {
  const userDataDir = resolve(commandLineValue('user-data-dir') || defaultUserDataDir(options.name));
  prepareFolder(userDataDir);
  // Without a listener, writing to a closed output would crash the app.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  const router = createIpcRouter();
  const theme = createTheme(readSystemIsDark);
  const events = createAppEvents(end);
  let window: BrowserWindow | undefined;
  /** Undefined until the app calls `setPerson`. */
  let personArgs: Parameters<ShellWindows['setPerson']> | undefined;
  let isEnding = false;
  const ownProfile = join(userDataDir, 'browser');
  /** Profile for the window that asks whether to end another instance: that instance still uses `ownProfile`. */
  const temporaryProfile = join(userDataDir, 'browser-beside');
  let isAskingToEndOther = false;
  const { locale } = new Intl.PluralRules().resolvedOptions(); // the fastest `Intl` class to create
  const isPackaged = options.resourcesDir !== undefined;
  const launchArguments = isPackaged ? [] : process.argv.slice(1, 2);
  events.on('before-quit', () => {
    isEnding = true;
  });

  const headless = options.headless || !hasDisplay();
  const panels = createPanelQueue(() => window);
  const dialogs = createDialogs({
    panels,
    look: options.look,
    hasWindow: () => window !== undefined,
    hasScreen: !headless,
  });
  const menu = createBrowserMenu({ panels, look: options.look, perform });

  function perform(role: OfferedRole): void {
    if (role === 'quit') events.quit();
    else if (role === 'closeWindow') window?.close();
    else if (role !== 'about') window?.perform(role);
    else {
      const buttons = [options.look.textOf('close')];
      const message = `${options.name} ${options.version}`;
      void dialogs.showMessage({ kind: 'question', message, buttons, defaultButton: 0, cancelButton: 0 });
    }
  }

  async function lockUserData(
    mayEndOther: Parameters<DesktopShell['app']['requestSingleInstanceLock']>[0],
  ): Promise<boolean> {
    const isHeld = await lockFolder(userDataDir, {
      onSecondInstance() {
        events.raise('second-instance');
        if (process.platform === 'darwin') events.raise('activate');
      },
      isEnding: () => isEnding,
      async mayEndSilent(signal) {
        isAskingToEndOther = true;
        const mayEnd = await mayEndOther(signal);
        isAskingToEndOther = false;
        rmSync(temporaryProfile, { recursive: true, force: true, maxRetries: 10 });
        return mayEnd;
      },
    });
    if (isHeld) await profileReleased(ownProfile);
    return isHeld;
  }

  async function applyPerson(): Promise<void> {
    if (personArgs === undefined) return;
    await window?.setPerson(...personArgs).catch(() => {}); // the window has just closed; `create` tries again
  }

  /** Closes the browser before the process exits, so that the next start can use the browser profile. */
  function end(code: number): void {
    isEnding = true;
    if (!window) exitProcess(code);
    window.on('closed', () => exitProcess(code));
    window.close();
  }

  return {
    app: {
      name: options.name,
      version: options.version,
      isPackaged,
      executablePath: process.execPath,
      launchArguments,
      locale,
      userDataDir,
      appDir: options.appDir,
      resourcesDir: options.resourcesDir ?? null,
      requestSingleInstanceLock: lockUserData,
      on: events.on,
      quit: events.quit,
      exit: events.exit,
    },
    windows: {
      create(windowOptions) {
        if (window) throw new Error('The window is already open.');
        const executable = findBrowser();
        if (!executable) {
          throw new StartError(
            'No Chrome, Chromium or Edge was found. Install one, or name it in CHROME_PATH.',
          );
        }
        const debuggingPort = commandLineValue('remote-debugging-port');
        const program = {
          executable,
          profileDir: isAskingToEndOther ? temporaryProfile : ownProfile,
          headless,
          emptyNote: options.look.textOf('window.stillEmpty'),
          // On Linux, the browser may lack the user's language, and would report another language to pages.
          ...(process.platform === 'linux' && { locale }),
          ...(debuggingPort && { debuggingPort }),
        };
        window = openBrowserWindow(windowOptions, {
          program,
          router,
          theme,
          onKey: menu.press,
        });
        window.on('closed', () => {
          window = undefined;
          if (isAskingToEndOther) return;
          events.raise('window-all-closed');
          // macOS apps usually keep running without a window, but this one has no Dock icon to open it again.
          if (process.platform === 'darwin' && !isEnding) events.quit();
        });
        void applyPerson();
        return window;
      },
      current: () => window ?? null,
      setPerson(...given) {
        personArgs = given;
        return applyPerson();
      },
    },
    ipc: router.ipc,
    outside: createOutside(),
    theme,
    dialogs,
    menu,
    secrets: createSecrets(userDataDir, () => readSystemKey(options.name)),
    loginItem: createLoginItem({
      appName: options.name,
      command: [process.execPath, ...launchArguments],
    }),
    // An app that runs from its sources gets no updates.
    updater: { check: async () => {}, on: () => () => {}, installAndRestart() {} },
  };
}

/** Exits even while a locked key store blocks a thread. Node alone would wait until the user unlocks the store. */
function exitProcess(code: number): never {
  // Registered last, so that all other exit handlers run before the kill.
  if (isKeyStoreBusy()) process.on('exit', () => process.kill(process.pid, 'SIGKILL'));
  process.exit(code || process.exitCode);
}

function prepareFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch (error) {
    throw new StartError(`The app's data folder cannot be written: ${(error as Error).message}`);
  }
}

function commandLineValue(name: string): string | undefined {
  const start = `--${name}=`;
  return process.argv.find((argument) => argument.startsWith(start))?.slice(start.length);
}

function defaultUserDataDir(name: string): string {
  switch (process.platform) {
    case 'darwin':
      return join(homedir(), 'Library', 'Application Support', name);
    case 'win32':
      return join(process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'), name);
    default:
      return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), name);
  }
}

function hasDisplay(): boolean {
  if (process.platform !== 'linux') return true;
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}
