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
import { isKeyStoreAwaited, readSystemKey } from './system/system-key';
import { createTheme, readSystemIsDark } from './theme';

export interface BrowserShellOptions {
  name: string;
  version: string;
  /** Where the app's own files lie. */
  appDir: string;
  look: ShellLook;
  /** Given by a packaged app: the folder of the files shipped beside it. */
  resourcesDir?: string;
  /** Runs without a visible window, as it does anyway where there is no display. */
  headless?: boolean;
}

/**
 * A desktop shell whose window is an installed browser's. Two settings on the command line are its own:
 * `--user-data-dir=FOLDER` moves the app's folder for this user, and `--remote-debugging-port=N` lets other
 * programs attach to the window.
 */
export function createBrowserShell(options: BrowserShellOptions): DesktopShell {
  const userDataDir = resolve(commandLineValue('user-data-dir') || defaultUserDataDir(options.name));
  prepareFolder(userDataDir);
  // The app goes on when nobody reads what it prints any more.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  const router = createIpcRouter();
  const theme = createTheme(readSystemIsDark);
  const events = createAppEvents(end);
  let window: BrowserWindow | undefined;
  /** Nobody has been named yet. */
  let person: Parameters<ShellWindows['setPerson']> | undefined;
  let isEnding = false;
  const ownProfile = join(userDataDir, 'browser');
  /** Of a window beside another instance, which uses the app's own. */
  const profileBeside = join(userDataDir, 'browser-beside');
  let isBeside = false;
  const { locale } = new Intl.PluralRules().resolvedOptions(); // the quickest of those that know it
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
        isBeside = true;
        const mayEnd = await mayEndOther(signal);
        isBeside = false;
        rmSync(profileBeside, { recursive: true, force: true, maxRetries: 10 });
        return mayEnd;
      },
    });
    if (isHeld) await profileReleased(ownProfile);
    return isHeld;
  }

  async function tellPerson(): Promise<void> {
    if (person === undefined) return;
    await window?.setPerson(...person).catch(() => {}); // it has just closed, and the next one is told
  }

  /** The browser goes first, so that the next start finds its profile free. */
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
          profileDir: isBeside ? profileBeside : ownProfile,
          headless,
          emptyNote: options.look.textOf('window.stillEmpty'),
          // Elsewhere browsers speak every language; there most of them come in packages of their own.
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
          if (isBeside) return;
          events.raise('window-all-closed');
          // Apps stay there without a window, but this one has no icon that would open it again.
          if (process.platform === 'darwin' && !isEnding) events.quit();
        });
        void tellPerson();
        return window;
      },
      current: () => window ?? null,
      setPerson(...given) {
        person = given;
        return tellPerson();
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
    // An app that runs from its sources has no feed of releases.
    updater: { check: async () => {}, on: () => () => {}, installAndRestart() {} },
  };
}

/** Node waits for all its threads, and a locked key store holds one for as long as it asks the person. */
function exitProcess(code: number): never {
  // Comes after all that others do at the end.
  if (isKeyStoreAwaited()) process.on('exit', () => process.kill(process.pid, 'SIGKILL'));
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
