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
  /** What the window shows. */
  page: Page;
  services: LocalServices;
  /** Where `attachToWindow` finds the window. */
  debuggingPort: number;
  /** The person's home folder; the app's own data lies in it too. */
  home: string;
  /** The main process, and when it was started in epoch milliseconds. */
  pid: number;
  startedAt: number;
  /** What the app printed so far. */
  output(): string;
  /** Closes the window, which quits the app, and clears up after it. */
  stop(): Promise<void>;
  /** Closes the window as `stop` does. The home folder and the services stay, for `launchApp({ after })`. */
  quit(): Promise<void>;
  /** Ends the app as a crash would, or by another signal. The home folder and the services stay, as after `quit`. */
  kill(signal?: NodeJS.Signals): Promise<void>;
}

export interface LaunchOptions {
  /** Signs in to these services, which the app closes with itself; to new ones otherwise. */
  services?: LocalServices;
  /** Goes on with the home folder and the services of an app that was quit or killed. */
  after?: RunningApp;
  env?: Record<string, string>;
  /** Stays in the lobby, where the app begins; otherwise it goes on to the chat, also when the page is loaded again. */
  inLobby?: true;
}

/** Tests and benchmarks run in the project folder. */
const MAIN_SCRIPT = resolve('dist/app/main.js');
/** Limits that end an app which hangs, not one on a busy machine. */
const WINDOW_TIMEOUT_MS = 60_000;
const QUIT_TIMEOUT_MS = 30_000;
const POLL_INTERVAL_MS = 20;

/** A test that fails or is broken off leaves its app behind; it ends with the tests at the latest. */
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
  await rm(portFile, { force: true }); // of the app before

  // The browser takes a free port itself: one that was looked for here could be another app's by then.
  const flags = [`--user-data-dir=${dataDir}`, '--remote-debugging-port=0'];
  const startedAt = Date.now();
  const main = spawn(process.execPath, [MAIN_SCRIPT, ...flags], {
    env: {
      MALLOC_MMAP_THRESHOLD_: '131072', // as `scripts/start.mjs` does
      ...process.env,
      HOME: home,
      USERPROFILE: home,
      DISPLAY: '', // keeps the window out of a developer's way
      WAYLAND_DISPLAY: '',
      ZOLT_CLOUD_URL: services.cloudUrl,
      ZOLT_WEB_URL: services.webUrl,
      ZOLT_SIGN_IN_URL: services.signInUrl,
      ZOLT_APPS_HOST: services.appsHost,
      ZOLT_TOKEN: services.token,
      ZOLT_OFFICE_PORT: '0', // a free one: the usual port may be a developer's own app's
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

  async function clearUp(): Promise<void> {
    await services.close();
    await rm(home, { recursive: true, force: true, maxRetries: 10 }); // the browser may still be writing its last file
  }

  async function fail(what: string, cause?: unknown): Promise<never> {
    main.kill('SIGKILL');
    await exited;
    await clearUp();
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
      await clearUp();
    },
    quit,
    async kill(signal = 'SIGKILL') {
      main.kill(signal);
      await exited;
      await attached.browser.close();
    },
  };
}

/** Runs in the page: whenever the lobby shows, goes back to the mission that runs, or through the door to free mode. */
const leaveLobby = `
  const doors = '[data-learning-action="resume-mission"], [data-learning-action="enter-free"]';
  const leave = () => document.querySelector('#lobby-screen:not([hidden]) > :not(.is-busy) > .hub:not([aria-busy])')?.querySelector(doors)?.click();
  new MutationObserver(leave).observe(document, { subtree: true, childList: true, attributeFilter: ['hidden'] });
  leave(); // the lobby may have been drawn already`;

/**
 * The port is free again when this settles, and still is when an app takes it a moment later: it lies below those that
 * the system gives to whoever wants any.
 */
export async function findFreePort(): Promise<number> {
  const port = 20_000 + Math.floor(Math.random() * 12_000);
  const server = createServer().listen(port, '127.0.0.1');
  try {
    await once(server, 'listening');
  } catch {
    return findFreePort(); // somebody has it
  }
  server.close();
  await once(server, 'close');
  return port;
}

/** Waits for the browser that listens on the port, and for its window's page to load. */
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

/** The browser writes its port there, followed by a line for other programs. */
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
