import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readlinkSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import type { WindowOptions } from '../shell';
import { type BrowserEvent, type DevToolsPipe, openDevToolsPipe } from './devtools-pipe';

export interface BrowserProcess {
  readonly devTools: DevToolsPipe;
  /** Resolves when the browser process has exited, or could not be started. */
  readonly ended: Promise<BrowserEnd>;
  close(): void;
}

export interface BrowserEnd {
  /** Whether the app closed the browser, or the browser exited with code 0. */
  isCleanExit: boolean;
  /** Exit code, signal or start error, such as "code 1" or "SIGKILL". */
  reason: string;
  /** The end of what the browser wrote to `stderr`. */
  lastLines: string;
}

export interface BrowserProgram {
  executable: string;
  /** The browser's profile. Only one browser can use it at a time. */
  profileDir: string;
  headless: boolean;
  /** Language that pages see as the user's. Defaults to the language of the browser's own menus. */
  locale?: string;
  /** Port on which other programs can attach to the window. By default, no port is open. */
  debuggingPort?: string;
  /** Text for a window that still has no page after 20 seconds. */
  emptyNote?: string;
}

const CLOSE_LIMIT_MS = 2_000;
/** Enough for an error message and the stack trace that the browser adds to it. */
const LAST_LINES_LENGTH = 4_000;
const LAST_LINES_LIMIT_MS = 500;
const RELEASE_LIMIT_MS = 5_000;
const RELEASE_POLL_MS = 50;

export function startBrowser(
  { executable, profileDir, headless, locale, debuggingPort, emptyNote = '' }: BrowserProgram,
  { width, height, title, backgroundColor }: WindowOptions,
  onEvent: (event: BrowserEvent) => void,
): BrowserProcess {
  // If an administrator has disabled remote debugging, the shell cannot replace this page. After 20 seconds, the page
  // then shows `emptyNote`.
  const blankPage = `<title>${title}</title><style>
    p { margin: 30vh 15vw; color: #808080; font: 24px/1.5 system-ui; word-break: keep-all; animation: 20s step-end wait }
    @keyframes wait { from { visibility: hidden } }
  </style><body bgcolor="${backgroundColor}"><p>${emptyNote}`;
  const flags = [
    // On Linux, the URL becomes the window's name. The question mark keeps the HTML out of the name.
    `--app=data:text/html;charset=utf-8;?,${encodeURIComponent(blankPage)}`,
    `--window-size=${width},${height}`,
    `--user-data-dir=${profileDir}`,
    '--remote-debugging-pipe',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-extensions',
    '--disable-sync',
    '--disable-features=Translate',
    // Without the first feature, the browser starts a process for the page, and then another one when the page's
    // `Origin-Agent-Cluster` header arrives. The second feature keeps frames from taking the focus before the user
    // interacts with them.
    '--enable-features=OriginKeyedProcessesByDefault,BlockingFocusWithoutUserActivation',
    // Renders 3D graphics in software if there is no graphics card. Headless browsers do so by default.
    '--enable-unsafe-swiftshader',
    '--hide-crash-restore-bubble',
    // Without these flags, the browser may ask the user to unlock the key ring, which this profile does not need.
    '--password-store=basic',
    '--use-mock-keychain',
  ];
  // A browser started as administrator would restart itself, and lose the pipes to this process.
  if (process.platform === 'win32') flags.push('--do-not-de-elevate');
  if (headless) flags.push('--headless');
  if (locale) flags.push(`--accept-lang=${locale},en`);
  if (debuggingPort) flags.push(`--remote-debugging-port=${debuggingPort}`);
  // As root, the browser runs only without its sandbox. `--test-type` hides the warning about that.
  if (process.getuid?.() === 0) flags.push('--no-sandbox', '--test-type');

  removeOutdatedLock(profileDir);
  const child = spawn(executable, flags, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Keeps crash reports apart from those of the user's own browser.
    env: { ...process.env, BREAKPAD_DUMP_LOCATION: join(profileDir, 'crashes') },
    // Keeps Control+C in the terminal from ending the browser: the app closes it.
    detached: process.platform !== 'win32',
  });
  const [, , errorOutput, output, input] = child.stdio as [null, null, Readable, Writable, Readable];
  const devTools = openDevToolsPipe(output, input, onEvent);
  let lastLines = '';
  errorOutput.setEncoding('utf8').on('data', (text) => {
    lastLines = (lastLines + text).slice(-LAST_LINES_LENGTH);
  });
  let isClosing = false;

  return {
    devTools,
    ended: new Promise((resolve) => {
      child.on('error', ({ message }) => resolve({ isCleanExit: false, reason: message, lastLines }));
      child.on('exit', (code, signal) => {
        const isCleanExit = isClosing || code === 0;
        const settle = () => resolve({ isCleanExit, reason: signal ?? `code ${code}`, lastLines });
        if (isClosing) return settle();
        // On Linux, the last lines can arrive after the exit, because a helper process of Chrome passes them on. The
        // time limit is for other child processes, which may keep `stderr` open.
        child.on('close', settle);
        setTimeout(settle, LAST_LINES_LIMIT_MS);
      });
    }),
    close() {
      if (isClosing) return;
      isClosing = true;
      devTools.send('Browser.close').catch(() => {}); // the browser may have exited already
      setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS).unref();
    },
  };
}

/**
 * Waits until no browser uses the profile, for up to 5 seconds. After the app was killed, its browser takes a moment to
 * exit. Until then, a new browser would hand its window over to the old one and exit.
 */
export async function profileReleased(profileDir: string): Promise<void> {
  const deadline = performance.now() + RELEASE_LIMIT_MS;
  while ((await isInUse(profileDir)) && performance.now() < deadline) await delay(RELEASE_POLL_MS);
}

async function isInUse(profileDir: string): Promise<boolean> {
  if (process.platform === 'win32') {
    try {
      rmSync(join(profileDir, 'lockfile'), { force: true });
      return false;
    } catch {
      return true; // the file cannot be deleted while the browser runs
    }
  }
  try {
    const socket = connect(readlinkSync(join(profileDir, 'SingletonSocket')));
    await once(socket, 'connect');
    socket.destroy();
    return true;
  } catch {
    return false; // there is no socket, or its browser has crashed
  }
}

/**
 * Removes the browser's lock if it names another computer. Such a lock is left over if this computer was renamed after
 * a power failure, and the browser would refuse to start. The app relies on `lockFolder` instead.
 */
function removeOutdatedLock(profileDir: string): void {
  const lock = join(profileDir, 'SingletonLock');
  try {
    const holder = readlinkSync(lock); // such as "computer-1234"
    if (!holder.startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {
    // there is no lock
  }
}
