import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { build } from 'esbuild';
import { chromium } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';

// A small app that prints the events it receives.
const APP = `
  import { createBrowserShell } from './browser-shell';
  const look = { textOf: (key) => key };
  const shell = createBrowserShell({ name: 'Test', version: '1.0.0', appDir: import.meta.dirname, look });
  const { app } = shell;
  if (!(await app.requestSingleInstanceLock())) {
    console.log('refused');
    app.exit(3);
  } else {
    let isQuitting = false;
    app.on('second-instance', () => console.log('second-instance'));
    app.on('window-all-closed', () => {
      console.log('window-all-closed');
      app.quit();
    });
    app.on('before-quit', (request) => {
      console.log('before-quit');
      if (isQuitting) return;
      isQuitting = true;
      request.preventDefault();
      setTimeout(() => app.quit(), process.argv.includes('--slow-to-quit') ? 1000 : 50);
    });
    process.on('SIGTERM', () => app.quit());
    const window = shell.windows.create({
      width: 800, height: 600, minWidth: 400, minHeight: 300,
      title: 'Test', backgroundColor: '#ffffff', bridgeScript: '',
    });
    const outcome = await window.loadPage(process.env.PAGE).then(() => 'loaded', () => 'not loaded');
    if (process.argv.includes('--locked-key-store')) void shell.secrets.seal('token');
    console.log(outcome);
  }`;

/** Simulates a key store that waits to be unlocked. Like the real one, it blocks a thread of the process. */
const LOCKED_KEY_STORE = `
  const { pbkdf2 } = require('node:crypto');
  exports.AsyncEntry = class {
    getSecret = () => new Promise((resolve) => pbkdf2('', '', 3e8, 64, 'sha512', () => resolve()));
  };`;

interface App {
  process: ChildProcess;
  output(): string;
  /** Resolves with the exit code. */
  ended: Promise<number>;
}

let folder: string;
const apps: App[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shell-'));
  await build({
    stdin: { contents: APP, resolveDir: import.meta.dirname, loader: 'ts' },
    outfile: join(folder, 'app.mjs'),
    bundle: true,
    platform: 'node',
    format: 'esm',
    external: ['@napi-rs/keyring'],
  });
  const keyStore = join(folder, 'node_modules/@napi-rs/keyring');
  await mkdir(keyStore, { recursive: true });
  await writeFile(join(keyStore, 'index.js'), LOCKED_KEY_STORE);
  await writeFile(
    join(folder, 'index.html'),
    `<!doctype html><script>
    localStorage.visits = Number(localStorage.visits ?? 0) + 1;
    document.title = 'Visit ' + localStorage.visits;
  </script>`,
  );
});

afterEach(async () => {
  for (const app of apps.splice(0)) {
    app.process.kill();
    await app.ended;
  }
});

afterAll(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));

function start(userData: string, ...flags: string[]): App {
  const args = [join(folder, 'app.mjs'), `--user-data-dir=${join(folder, userData)}`, ...flags];
  const child = spawn(process.execPath, args, { env: { ...process.env, PAGE: join(folder, 'index.html') } });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (part) => {
      output += part;
    });
  }
  const ended = once(child, 'close').then(([code]) => code);
  const app = { process: child, output: () => output, ended };
  apps.push(app);
  return app;
}

async function startLoaded(userData: string, ...flags: string[]): Promise<App> {
  const app = start(userData, ...flags);
  await expect.poll(app.output).toBe('loaded\n');
  return app;
}

function browserOf(userData: string): number[] {
  const list = execFileSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' });
  const own = list.split('\n').filter((line) => line.includes(join(folder, userData, 'browser')));
  return own
    .filter((line) => !line.includes('--type=') && !line.includes('crashpad'))
    .map((line) => Number.parseInt(line, 10));
}

it('runs only one instance per user-data folder, and can start again after a crash', async () => {
  const [first] = await Promise.all([startLoaded('one'), startLoaded('other')]);
  const second = start('one');
  expect(await second.ended).toBe(3);
  expect(second.output()).toBe('refused\n');
  await expect.poll(first.output).toBe('loaded\nsecond-instance\n');

  first.process.kill('SIGKILL');
  await first.ended;
  await expect.poll(() => browserOf('one')).toEqual([]);
  await startLoaded('one');
});

it('waits for an instance that is quitting, and then starts', async () => {
  const first = await startLoaded('again', '--slow-to-quit');
  first.process.kill('SIGTERM');
  await expect.poll(first.output).toContain('before-quit');
  await startLoaded('again');
  await first.ended;
  expect(first.output()).toBe('loaded\nbefore-quit\nbefore-quit\n');
});

it('reports that the browser was killed, and quits with the usual events', async () => {
  const app = await startLoaded('killed');
  const [browser = 0] = browserOf('killed');
  process.kill(browser, 'SIGKILL');
  expect(await app.ended).toBe(1);
  expect(app.output()).toContain('The browser that shows the window ended unexpectedly (SIGKILL).\n');
  expect(app.output()).toMatch(/window-all-closed\nbefore-quit\nbefore-quit\n$/);
});

it.each([0, 127])(
  'prints the errors of a browser that exits with code %i before it opens a window',
  async (code) => {
    const browser = join(folder, 'browser.sh');
    const script = `#!/bin/sh
    yes noise | head -n 200000 >&2
    (sleep 0.1; echo 'libnss3.so: cannot open shared object file' >&2) &
    exit ${code}`;
    await writeFile(browser, script, { mode: 0o700 });
    vi.stubEnv('CHROME_PATH', browser);
    const app = start(`broken-${code}`);
    vi.unstubAllEnvs();
    expect(await app.ended).toBe(1);
    expect(app.output()).toContain(`ended unexpectedly (code ${code}).\n`);
    expect(app.output()).toContain('libnss3.so: cannot open shared object file\nwindow-all-closed\n');
    expect(app.output().length).toBeLessThan(10_000);
  },
);

it('closes the browser before it exits', async () => {
  const app = await startLoaded('quit');
  app.process.kill('SIGTERM');
  expect(await app.ended).toBe(0);
  expect(app.output()).toBe('loaded\nbefore-quit\nbefore-quit\n');
  expect(browserOf('quit')).toEqual([]);
});

it('can quit while the key store waits to be unlocked', async () => {
  const app = await startLoaded('locked', '--locked-key-store');
  app.process.kill('SIGTERM');
  const hasEnded = app.ended.then(() => true);
  expect(await Promise.race([hasEnded, delay(20_000, false, { ref: false })])).toBe(true);
  expect(app.output()).toBe('loaded\nbefore-quit\nbefore-quit\n');
});

it('starts after a power cut and a hostname change, and works with a long path and a closed output', async () => {
  const userData = `${'long-'.repeat(30)}path`;
  const first = await startLoaded(userData);
  first.process.kill('SIGKILL');
  await first.ended;
  await expect.poll(() => browserOf(userData)).toEqual([]);
  const lock = join(folder, userData, 'browser/SingletonLock');
  await rm(lock, { force: true });
  await symlink('former-name-1', lock);

  const app = await startLoaded(userData);
  app.process.stdout?.destroy();
  expect(await start(userData).ended).toBe(3);
  app.process.kill('SIGTERM');
  expect(await app.ended).toBe(0);
});

it('reports that its data folder cannot be written', async () => {
  await writeFile(join(folder, 'file'), '');
  const app = start('file/data');
  expect(await app.ended).toBe(1);
  expect(app.output()).toMatch(/StartError: The app's data folder cannot be written: ENOTDIR/);
});

it('lets other programs attach, keeps the page’s storage, and opens no new window for a dropped file', async () => {
  const former = await startLoaded('attached');
  former.process.kill('SIGTERM');
  await former.ended;

  const app = await startLoaded('attached', '--remote-debugging-port=0');
  const portFile = await readFile(join(folder, 'attached/browser/DevToolsActivePort'), 'utf8');
  const port = Number.parseInt(portFile, 10);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const context = browser.contexts()[0];
  const page = context?.pages()[0];
  if (!context || !page) throw new Error('The window is not there.');
  let newPages = 0;
  context.on('page', () => newPages++);

  const session = await context.newCDPSession(page);
  const data = { items: [], files: [join(folder, 'app.mjs')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: 100, y: 100, data });
  }
  await new Promise((resolve) => setTimeout(resolve, 300)); // enough time for a window to open by mistake
  expect([newPages, await page.title()]).toEqual([0, 'Visit 2']);

  await page.close();
  expect(await app.ended).toBe(0);
  expect(app.output()).toBe('loaded\nwindow-all-closed\nbefore-quit\nbefore-quit\n');
});
