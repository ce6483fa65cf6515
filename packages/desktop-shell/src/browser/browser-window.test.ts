import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { findBrowser } from '../find-browser';
import { createIpcRouter } from '../ipc-router';
import { createTheme } from '../theme';
import { type BrowserWindow, openBrowserWindow } from './browser-window';

// The page evaluates the code that the test sends, and returns the result.
const bridgeScript = `
  bridge.expose('desk', { invoke: bridge.invoke, send: bridge.send, on: bridge.on });`;
const pageScript = `
  desk.on('run', async ([id, code]) => {
    try {
      desk.send('outcome', id, true, await (0, eval)(code));
    } catch (error) {
      desk.send('outcome', id, false, error.message);
    }
  });`;

let folder: string;
let pageFile: string;
let window: BrowserWindow;
const router = createIpcRouter();
const theme = createTheme(() => true);
const log: string[] = [];
const runs: { resolve(value: unknown): void; reject(error: Error): void }[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'window-'));
  const pageDir = join(folder, "it's 한글 #1 [a]");
  pageFile = join(pageDir, 'index.html');
  await mkdir(pageDir);
  await writeFile(pageFile, '<!doctype html><title>Own</title><p>안녕<script src="page.js"></script>');
  await writeFile(join(pageDir, 'page.js'), pageScript);

  router.ipc.on('outcome', (_sender, id, isDone, value) => {
    const run = runs[id as number];
    if (isDone) run?.resolve(value);
    else run?.reject(new Error(String(value)));
  });
  window = openBrowserWindow(
    {
      width: 900,
      height: 700,
      minWidth: 600,
      minHeight: 400,
      title: 'Test',
      backgroundColor: '#171717',
      bridgeScript,
    },
    {
      program: {
        executable: findBrowser() ?? '',
        profileDir: join(folder, 'profile'),
        headless: true,
        locale: 'ko-KR',
      },
      router,
      theme,
      onKey() {},
    },
  );
  for (const event of ['loading', 'loaded'] as const) window.on(event, () => log.push(event));
  window.onNavigate((url) => log.push(`navigate ${url}`));
  window.onOpenRequest((url) => log.push(`open ${url}`));
  await window.loadPage(pageFile);
});

afterAll(async () => {
  const closed = new Promise<void>((resolve) => window.on('closed', resolve));
  window.close();
  await closed;
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

beforeEach(() => {
  log.length = 0;
});

/** Evaluates code in the page and returns the result. */
function run(code: string): Promise<unknown> {
  return new Promise((resolve, reject) => {
    window.send('run', [runs.push({ resolve, reject }) - 1, code]);
  });
}

it('transfers plain data unchanged in both directions', async () => {
  const sent = [
    undefined,
    null,
    { text: '안녕\u0001', list: [undefined, 1] },
    new Uint8Array([0, 255]),
    '\u0001',
  ];
  let received: unknown[] = [];
  router.ipc.handle('echo', (_sender, ...args) => {
    received = args;
    return args;
  });
  const answer = await run(`desk.invoke('echo', undefined, null,
    { text: '안녕\\u0001', list: [undefined, 1], absent: undefined }, new Uint8Array([0, 255]), '\\u0001')`);
  expect(received).toStrictEqual(sent);
  expect(answer).toStrictEqual(sent);
});

it('reports the user’s language to the page, even if the browser is not translated into it', async () => {
  expect(await run('navigator.languages')).toEqual(['ko-KR', 'en']);
});

it('transfers values that are too large for one message', async () => {
  router.ipc.handle('large', (_sender, text) => text);
  const length = 9 * 1024 * 1024;
  expect(await run(`desk.invoke('large', 'x'.repeat(${length})).then((text) => text.length)`)).toBe(length);
});

it('rejects a call with the message and the properties of the handler’s error', async () => {
  router.ipc.handle('refuse', async () => {
    throw Object.assign(new Error('too_large'), { details: { max: 30 } });
  });
  await expect(run(`desk.invoke('refuse')`)).rejects.toThrow(/^too_large$/);
  expect(await run(`desk.invoke('refuse').catch((error) => ({ ...error }))`)).toEqual({
    details: { max: 30 },
  });
  await expect(run(`desk.invoke('nobody')`)).rejects.toThrow('Nothing answers "nobody".');
});

it('drops events until the page has loaded, then sends them in order', async () => {
  const reloaded = new Promise<void>((resolve) => {
    const stop = window.on('loaded', () => {
      stop();
      window.send('run', [-1, 'globalThis.seen = []; desk.on("count", (count) => seen.push(count))']);
      for (let count = 0; count < 50; count++) window.send('count', count);
      resolve();
    });
  });
  window.on('loading', () => window.send('run', [-1, 'globalThis.early = true']));
  run('location.reload()');
  await reloaded;
  expect(await run('[seen, globalThis.early]')).toEqual([Array.from({ length: 50 }, (_, n) => n), undefined]);
  expect(log).toEqual(['loading', 'loaded']);
});

it('lets the page finish handling one message before the next arrives', async () => {
  router.ipc.handle('ask', (sender) => {
    sender.send('step', 'busy'); // the next messages queue up meanwhile and are sent together
    setImmediate(() => sender.send('step', 'started'));
    return 'answer';
  });
  const seen = await run(`new Promise((resolve) => {
    const seen = [];
    const react = async (message) => {
      for (let step = 0; step < 5; step++) await undefined;
      seen.push(message);
    };
    desk.invoke('ask').then(react);
    desk.on('step', (step) => {
      seen.push('before ' + step);
      react(step).then(() => step === 'started' && resolve(seen));
    });
  })`);
  expect(seen).toEqual(['before busy', 'busy', 'answer', 'before started', 'started']);
});

it('does not deliver an answer to the page that has replaced the asking one', async () => {
  const answers = new Map<string, (value: string) => void>();
  router.ipc.handle(
    'slow',
    (_sender, name) => new Promise((resolve) => answers.set(name as string, resolve)),
  );
  run('location.reload(); desk.invoke("slow", "old")');
  await new Promise<void>((resolve) => window.on('loaded', resolve));
  const answer = run('desk.invoke("slow", "new")');
  await expect.poll(() => answers.size).toBe(2);
  answers.get('old')?.('for the old page');
  answers.get('new')?.('for the new page');
  expect(await answer).toBe('for the new page');
});

it('exposes only a frozen bridge to the page, and nothing to its frames', async () => {
  const [inPage, inFrame, isFrozen] = (await run(`(() => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    const names = (scope) => Object.getOwnPropertyNames(scope).filter((name) => !/^\\d+$/.test(name));
    const found = [names(window), names(frame.contentWindow), Object.isFrozen(desk)];
    frame.remove();
    return found;
  })()`)) as [string[], string[], boolean];
  expect(inPage.filter((name) => !inFrame.includes(name) && !['seen', 'early'].includes(name))).toEqual([
    'desk',
  ]);
  expect(inFrame.filter((name) => !/^\w+$/.test(name))).toEqual([]); // the relay's own global has hyphens in its name
  expect(isFrozen).toBe(true);
});

it.each(['https://example.com/', 'data:text/html,x', 'about:blank'])(
  'stays on its page when a script navigates to %s',
  async (url) => {
    await run(`globalThis.stays = true; location.href = ${JSON.stringify(url)}; 0`);
    await expect.poll(() => log).toContain(`navigate ${url}`);
    expect(await run('stays')).toBe(true);
  },
);

it.each([
  ['a script', `window.open(url)`],
  ['a link', `Object.assign(document.createElement('a'), { href: url, target: '_blank' }).click()`],
  [
    'a link clicked with Control',
    `(() => {
      const link = document.body.appendChild(Object.assign(document.createElement('a'), { href: url }));
      link.dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true, cancelable: true }));
    })()`,
  ],
])('reports the new window that %s requests, but does not open it', async (_name, code) => {
  const url = 'https://example.com/new';
  expect(await run(`globalThis.url = '${url}'; ${code} ?? null`)).toBe(null);
  await expect.poll(() => log).toEqual([`open ${url}`]);
});

it('prevents the browser’s shortcut for a new window', async () => {
  const press = `dispatchEvent(new KeyboardEvent('keydown', { key: 'n', ctrlKey: true, cancelable: true }))`;
  expect(await run(press)).toBe(false);
});

it('dismisses the dialogs of a page without a visible window', async () => {
  expect(await run('confirm("Sure?")')).toBe(false);
});

it('zooms the page in the same steps as the browser', async () => {
  for (const [role, ratio] of [
    ['zoomIn', 1.1],
    ['zoomIn', 1.25],
    ['zoomOut', 1.1],
    ['actualSize', 1],
  ] as const) {
    window.perform(role);
    await expect.poll(() => run('devicePixelRatio')).toBeCloseTo(ratio);
  }
});

it('returns to its minimum size when it is made smaller', async () => {
  await run('resizeTo(300, 300)');
  await expect.poll(() => run('[outerWidth, outerHeight]')).toEqual([600, 400]);
});

it('reports the theme and colours of the system', () => {
  const { isDark, forcedColors, systemColor } = theme;
  const colors = [systemColor('window'), systemColor('window-text')];
  expect([isDark, forcedColors, ...colors]).toEqual([false, false, '#ffffffff', '#000000ff']);
});

it('rejects if the file of the page does not exist', async () => {
  await expect(window.loadPage(join(folder, 'missing.html'))).rejects.toThrow('missing.html');
});
