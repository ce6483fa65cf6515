import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { type Browser, chromium, type Page } from 'playwright';

/** The built app with its window open, signed in to stand-in services of its own. */
export interface RunningApp {
  /** The window's own page. */
  page: Page;
  services: LocalServices;
  /** The browser's DevTools port, for `attachToWindow`. */
  debuggingPort: number;
  /** The student's temporary home folder, which also holds the app's data. */
  home: string;
  /** The id of the main process. */
  pid: number;
  /** When the main process was started, in epoch milliseconds. */
  startedAt: number;
  /** Returns what the app has printed so far. */
  output(): string;
  /** Closes the window, which quits the app. Then closes the services and deletes the home folder. */
  stop(): Promise<void>;
  /** Quits the app, but keeps the home folder and the services for `launchApp({ after })`. */
  quit(): Promise<void>;
  /** Kills the main process, or sends it another signal. Keeps the home folder and the services, as `quit` does. */
  kill(signal?: NodeJS.Signals): Promise<void>;
}

export interface LaunchOptions {
  /** The services to sign in to, which `stop` closes. By default, new ones are started. */
  services?: LocalServices;
  /** Reuses the home folder and the services of an app that was quit or killed. */
  after?: RunningApp;
  env?: Record<string, string>;
  /** Whether to stay in the lobby. By default, the page goes on to the chat, even after a reload. */
  inLobby?: true;
}

/** Tests and benchmarks run in the repository's root, so the path starts there. */
const MAIN_SCRIPT = resolve('dist/app/main.js');
/** Long enough for a busy machine, so that only an app that hangs exceeds these limits. */
const WINDOW_TIMEOUT_MS = 60_000;
const QUIT_TIMEOUT_MS = 30_000;
const POLL_INTERVAL_MS = 20;

/** Apps to kill when the test process exits, because a failed or interrupted test may not stop its app. */
const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const main of running) main.kill('SIGKILL');
});

export async function launchApp({
  after,
  env = {},
  inLobby,
  ...given
}: LaunchOptions = {}): Promise<RunningApp> {
  const services = after?.services ?? given.services ?? (await startLocalServices());
  const home = after?.home ?? (await mkdtemp(join(tmpdir(), 'zolt-home-')));
  const dataDir = join(home, 'app-data');
  const portFile = join(dataDir, 'browser/DevToolsActivePort');
  await rm(portFile, { force: true }); // left by the previous app

  // With port 0, the browser picks a free port itself. A port picked here could be taken before the browser starts.
  const flags = [`--user-data-dir=${dataDir}`, '--remote-debugging-port=0'];
  const startedAt = Date.now();
  const main = spawn(process.execPath, [MAIN_SCRIPT, ...flags], {
    env: {
      MALLOC_MMAP_THRESHOLD_: '131072', // as `scripts/start.mjs` does
      ...process.env,
      HOME: home,
      USERPROFILE: home,
      DISPLAY: '', // without a display, the window stays invisible
      WAYLAND_DISPLAY: '',
      ZOLT_CLOUD_URL: services.cloudUrl,
      ZOLT_WEB_URL: services.webUrl,
      ZOLT_SIGN_IN_URL: services.signInUrl,
      ZOLT_APPS_HOST: services.appsHost,
      ZOLT_TOKEN: services.token,
      ZOLT_OFFICE_PORT: '0', // a free port: a developer's own app may use the default one
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  running.add(main);
  const exited = once(main, 'exit').finally(() => running.delete(main));
  let output = '';
  for (const stream of [main.stdout, main.stderr]) {
    stream.setEncoding('utf8').on('data', (part: string) => {
      output += part;
    });
  }

  async function cleanUp(): Promise<void> {
    await services.close();
    await rm(home, { recursive: true, force: true, maxRetries: 10 }); // the browser may still be writing its last file
  }

  async function fail(what: string, cause?: unknown): Promise<never> {
    main.kill('SIGKILL');
    await exited;
    await cleanUp();
    throw new Error(`${what} The app printed:\n${output}`, { cause });
  }

  const isRunning = () => main.exitCode === null;
  const port = await retry(() => readPort(portFile), isRunning).catch((error) =>
    fail('The window did not open.', error),
  );
  const attached = await attachToWindow(port, isRunning).catch((error) =>
    fail('The window did not load.', error),
  );

  if (!inLobby) {
    await attached.page.addInitScript(leaveLobby);
    await attached.page.evaluate(leaveLobby);
  }

  async function quit(): Promise<void> {
    await attached.page.close();
    const hasQuit = await Promise.race([exited, delay(QUIT_TIMEOUT_MS, null, { ref: false })]);
    if (!hasQuit) await fail('The app did not quit.');
  }

  return {
    page: attached.page,
    services,
    debuggingPort: port,
    home,
    pid: main.pid ?? 0,
    startedAt,
    output: () => output,
    async stop() {
      await quit();
      await cleanUp();
    },
    quit,
    async kill(signal = 'SIGKILL') {
      main.kill(signal);
      await exited;
      await attached.browser.close();
    },
  };
}

/** Script for the page: whenever the lobby shows, it resumes the current mission or enters free mode. */
const leaveLobby = `
  const doors = '[data-learning-action="resume-mission"], [data-learning-action="enter-free"]';
  const leave = () => document.querySelector('#lobby-screen:not([hidden]) > :not(.is-busy) > .hub:not([aria-busy])')?.querySelector(doors)?.click();
  new MutationObserver(leave).observe(document, { subtree: true, childList: true, attributeFilter: ['hidden'] });
  leave(); // the lobby may have been drawn already`;

/** Returns a port that should stay free: it lies below the range from which the system assigns ports. */
export async function findFreePort(): Promise<number> {
  const port = 20_000 + Math.floor(Math.random() * 12_000);
  const server = createServer().listen(port, '127.0.0.1');
  try {
    await once(server, 'listening');
  } catch {
    return findFreePort(); // the port is in use
  }
  server.close();
  await once(server, 'close');
  return port;
}

/** Waits until a browser listens on the port and its window has loaded the page. */
export async function attachToWindow(
  port: number,
  isRunning: () => boolean,
): Promise<{ browser: Browser; page: Page }> {
  const browser = await retry(() => chromium.connectOverCDP(`http://127.0.0.1:${port}`), isRunning);
  const page = await retry(async () => {
    const found = browser
      .contexts()[0]
      ?.pages()
      .find((candidate) => candidate.url().endsWith('/index.html')); // the window starts with a blank page
    if (!found) throw new Error('no page');
    return found;
  }, isRunning);
  await page.waitForLoadState();
  return { browser, page };
}

/** Reads the DevTools port from the first line of the file that the browser writes. */
export async function readPort(file: string): Promise<number> {
  const port = Number.parseInt(await readFile(file, 'utf8'), 10);
  if (Number.isNaN(port)) throw new Error('no port');
  return port;
}

async function retry<T>(attempt: () => Promise<T>, isRunning: () => boolean): Promise<T> {
  const deadline = Date.now() + WINDOW_TIMEOUT_MS;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (!isRunning() || Date.now() > deadline) throw error;
      await delay(POLL_INTERVAL_MS);
    }
  }
}
