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
  /** Settles when the process is gone. */
  readonly ended: Promise<BrowserEnd>;
  close(): void;
}

export interface BrowserEnd {
  /** It was closed, or ended by itself and without a failure. */
  isInOrder: boolean;
  /** Such as "code 1" or "SIGKILL". */
  reason: string;
  /** What it has complained of at the end. */
  lastLines: string;
}

export interface BrowserProgram {
  executable: string;
  /** Holds the browser's files; no second browser can use it at the same time. */
  profileDir: string;
  /** Runs without a visible window. */
  headless: boolean;
  /** What pages take for the person's language. Without it they see one that the browser itself speaks. */
  locale?: string;
  /** For other programs to attach to the window; no port is open without it. */
  debuggingPort?: string;
  /** Shown when the window is still without a page after 20 seconds. */
  emptyNote?: string;
}

const CLOSE_LIMIT_MS = 2_000;
/** Enough for a complaint and the list of calls that the browser adds to it. */
const LAST_LINES_LENGTH = 4_000;
const LAST_LINES_LIMIT_MS = 500;
const RELEASE_LIMIT_MS = 5_000;
const RELEASE_POLL_MS = 50;

export function startBrowser(
  { executable, profileDir, headless, locale, debuggingPort, emptyNote = '' }: BrowserProgram,
  { width, height, title, backgroundColor }: WindowOptions,
  onEvent: (event: BrowserEvent) => void,
): BrowserProcess {
  // Where an administrator lets no program send commands to the browser, this page stays, and tells why after a while.
  const blankPage = `<title>${title}</title><style>
    p { margin: 30vh 15vw; color: #808080; font: 24px/1.5 system-ui; word-break: keep-all; animation: 20s step-end wait }
    @keyframes wait { from { visibility: hidden } }
  </style><body bgcolor="${backgroundColor}"><p>${emptyNote}`;
  const flags = [
    // Linux is given all up to the question mark as the window's name.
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
    // The page asks for a process of its own anyway; so its first one is already the right one. And its frames take
    // the keys from whoever is writing only when the person turns to them.
    '--enable-features=OriginKeyedProcessesByDefault,BlockingFocusWithoutUserActivation',
    // Without a graphics card, 3D is drawn in software. Headless browsers do so by themselves.
    '--enable-unsafe-swiftshader',
    '--hide-crash-restore-bubble',
    // Nothing in this profile is worth a question for the person's key ring.
    '--password-store=basic',
    '--use-mock-keychain',
  ];
  // Started by an administrator, it would begin anew without our pipes.
  if (process.platform === 'win32') flags.push('--do-not-de-elevate');
  if (headless) flags.push('--headless');
  if (locale) flags.push(`--accept-lang=${locale},en`);
  if (debuggingPort) flags.push(`--remote-debugging-port=${debuggingPort}`);
  // The browser refuses to run as root with its sandbox, and fills the top of the window with a warning without it.
  if (process.getuid?.() === 0) flags.push('--no-sandbox', '--test-type');

  removeForeignLock(profileDir);
  const child = spawn(executable, flags, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Reports of pages that broke down do not belong among those of the person's own browser.
    env: { ...process.env, BREAKPAD_DUMP_LOCATION: join(profileDir, 'crashes') },
    // Control+C in the terminal is for the app, which closes the browser in its own time.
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
      child.on('error', ({ message }) => resolve({ isInOrder: false, reason: message, lastLines }));
      child.on('exit', (code, signal) => {
        const isInOrder = isClosing || code === 0;
        const settle = () => resolve({ isInOrder, reason: signal ?? `code ${code}`, lastLines });
        if (isClosing) return settle();
        // The lines can come late: on Linux, Chrome has a helper that passes them on. What else it has started may
        // keep them open for long.
        child.on('close', settle);
        setTimeout(settle, LAST_LINES_LIMIT_MS);
      });
    }),
    close() {
      if (isClosing) return;
      isClosing = true;
      devTools.send('Browser.close').catch(() => {}); // it may be gone already
      setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS).unref();
    },
  };
}

/** A browser whose app was killed takes a moment to end. Until then, a new one would leave its window to it and go. */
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
      return true; // nobody can remove it while the browser runs
    }
  }
  try {
    const socket = connect(readlinkSync(join(profileDir, 'SingletonSocket')));
    await once(socket, 'connect');
    socket.destroy();
    return true;
  } catch {
    return false; // there is none, or its browser has died
  }
}

/**
 * After a power cut the browser's own lock stays behind. It takes one that names another computer for real, also when
 * this one has only changed its name; but the app's folder is held by this process alone.
 */
function removeForeignLock(profileDir: string): void {
  const lock = join(profileDir, 'SingletonLock');
  try {
    const holder = readlinkSync(lock); // such as "computer-1234"
    if (!holder.startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {
    // there is none
  }
}
