import { once } from 'node:events';
import { readdir, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Dialog } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import type { ShellView, ViewEvent, ViewOptions } from '../../shell';
import type { BrowserWindow } from '../browser-window';
import { createPageTarget } from '../page-target';
import { attachPerson, openTestWindow, type TestWindow } from '../testing/test-window';

vi.mock('../page-target', { spy: true });

const FOCUS_MOVES_MS = 300;
const QUESTION_OPENS_MS = 500;
/** Longer than the interval at which a loading page is checked. */
const WATCH_ROUND_MS = 2_500;
/** 800 × 600 pixels. */
const LARGE_PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAyAAAAJYAQAAAACyDb/dAAAAUUlEQVR42u3BAQ0AAADCoPdPbQ8HFAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAD8G+y4AAFJyw/RAAAAAElFTkSuQmCC';
/** Each message blocks this page for the number of milliseconds that it contains. */
const WINDOW_PAGE = `<title>Own</title><body bgcolor="#ff0000"><script>
  addEventListener('message', ({ data }) => { for (const end = performance.now() + data; performance.now() < end; ); });
</script>`;
const BOUNDS = { x: 100, y: 50, width: 400, height: 300 };
const PAGES: Record<string, string> = {
  '/': '<title>One</title><h1>One</h1><a href="/two">on</a>',
  '/two': '<title>Two</title><body bgcolor="#00ff00">',
  '/talk': '<script>console.log("hi")</script>',
  '/loop': '<script>while (true);</script>',
  '/busy': '<img src="/silent"><script>for (const end = Date.now() + 8e3; Date.now() < end; );</script>',
  '/ready': '<script>alert("Ready?"); while (true);</script>',
  '/slow': '<title>Slow</title>',
  '/top': '<a href="/two" target="_top">on</a><form action="/" target="_parent"><button>go</button></form>',
  '/gone': '<script>location = "/two"</script>',
  '/over': '<script>alert("Game over"); location.reload()</script>',
  '/restless': '<script>name += "x"; if (name.length < 30) location.reload()</script><img src="/silent">',
  '/greedy':
    '<input id="field"><script>setTimeout(() => field.focus(), 100); onclick = () => field.focus()</script>',
};

/** Makes the browser treat a local page as if it came from the internet. */
const RULES: Record<string, string> = { '/public': 'treat-as-public-address' };

/** Service worker that answers each navigation with an old page. */
const WORKER = `
  addEventListener('install', () => skipWaiting());
  addEventListener('activate', (event) => event.waitUntil(clients.claim()));
  addEventListener('fetch', (event) => {
    const framing = event.request.url.endsWith('/slow') ? { 'X-Frame-Options': 'DENY' } : {};
    const page = new Response('<title>Old</title>', { headers: { 'Content-Type': 'text/html', ...framing } });
    if (event.request.mode === 'navigate') event.respondWith(page);
  });`;

let opened: TestWindow;
let folder: string;
let server: Server;
let origin: string;
let window: BrowserWindow;
const views: ShellView[] = [];
const cookies: (string | undefined)[] = [];
const forms: (string | undefined)[] = [];
const runs = new Map<number, (value: unknown) => void>();

beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url === '/two') cookies.push(request.headers.cookie);
    if (request.method === 'POST') forms.push(request.url);
    if (request.url === '/silent') return;
    if (request.url === '/worker.js') {
      return void response.writeHead(200, { 'Content-Type': 'text/javascript' }).end(WORKER);
    }
    if (request.url === '/code.js') {
      const headers = { 'Content-Type': 'text/javascript', 'Cache-Control': 'max-age=60' };
      return void response.writeHead(200, headers).end(PAGES['/code.js']);
    }
    const framing = {
      'X-Frame-Options': 'DENY',
      'Content-Security-Policy': `frame-ancestors 'none'; ${RULES[request.url ?? ''] ?? 'img-src *'}`,
    };
    if (request.url === '/login') return void response.writeHead(302, { Location: '/two', ...framing }).end();
    const isFormOnly = request.url === '/add' && request.method !== 'POST';
    const status = request.url?.startsWith('/level') ? 404 : isFormOnly ? 405 : 200;
    response.writeHead(status, { 'Content-Type': 'text/html', 'Set-Cookie': 'login=yes', ...framing });
    const isSlow = request.url === '/slow';
    setTimeout(
      () => response.end(`<!doctype html>${PAGES[request.url?.split('?')[0] ?? ''] ?? ''}`),
      isSlow ? 500 : 0,
    );
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  opened = await openTestWindow({
    html: WINDOW_PAGE,
    bridgeScript: `bridge.on('run', async ([id, code]) => bridge.send('outcome', id, await (0, eval)(code)))`,
  });
  ({ window, folder } = opened);
  opened.router.ipc.on('outcome', (_window, id, value) => runs.get(id as number)?.(value));
});

afterEach(() => {
  for (const view of views.splice(0)) view.close();
});

afterAll(async () => {
  await opened.close();
  server.close();
});

function open(options?: ViewOptions): { view: ShellView; log: ViewEvent[] } {
  const view = window.createView(options);
  const log: ViewEvent[] = [];
  view.on((event) => log.push(event));
  view.setBounds(BOUNDS);
  view.setVisible(true);
  views.push(view);
  return { view, log };
}

/** Presses a key as the user, in the page of the view that was opened last. */
async function pressKey(key = 'a'): Promise<void> {
  const { value: page } = vi.mocked(createPageTarget).mock.results.at(-1) ?? {};
  await page?.ask('Input.dispatchKeyEvent', { type: 'keyDown', key });
}

/** Evaluates code in the window's page, which also proves that this page is not blocked. */
function runInWindow(code: string): Promise<unknown> {
  return new Promise((resolve) => {
    const id = runs.size;
    runs.set(id, resolve);
    window.send('run', [id, code]);
  });
}

it('applies the theme of the app to its pages', async () => {
  const { view } = open();
  const isDark = () => view.run("matchMedia('(prefers-color-scheme: dark)').matches");
  opened.theme.source = 'dark';
  await view.load(`${origin}/`);
  expect(await isDark()).toBe(true);
  opened.theme.source = 'system';
  await expect.poll(isDark).toBe(false);
});

it('loads a local server with its cookies, and reports the URL that was given', async () => {
  const { view, log } = open();
  await view.load(`${origin}/`);
  expect(await view.run('document.title')).toBe('One');
  await view.run('document.querySelector("a").click()');
  await expect
    .poll(() => log.map(({ kind }) => kind))
    .toEqual(['navigated', 'loaded', 'navigated', 'loaded']);
  expect(view.navigation()).toEqual({ url: `${origin}/two`, canGoBack: true, canGoForward: false });
  expect(cookies).toEqual(['login=yes']);

  view.goBack();
  const loaded = () => log.filter(({ kind }) => kind === 'loaded').length;
  await expect.poll(loaded).toBe(3); // reported only once, although the page is reloaded while it is loading
  expect(view.navigation()).toEqual({ url: `${origin}/`, canGoBack: false, canGoForward: true });
  view.reload();
  await expect.poll(loaded).toBe(4);
  expect(await view.run('performance.getEntriesByType("navigation")[0].type')).toBe('reload');
});

it('blocks navigation that the app refuses, and reports requested windows', async () => {
  const asked: string[] = [];
  const { view, log } = open({
    mayNavigate(url) {
      asked.push(url);
      return url.startsWith(origin);
    },
  });
  await view.load(`${origin}/`);
  await view.run('location = "https://example.com/away"; 0');
  await expect.poll(() => asked).toEqual(['https://example.com/away']);
  expect(await view.run('open("https://example.com/new")')).toBe(null);
  await expect
    .poll(() => log.at(-1))
    .toEqual({ kind: 'open-request', url: 'https://example.com/new', byPerson: false });
  expect([await view.run('document.title'), view.navigation().url]).toEqual(['One', `${origin}/`]);

  await view.load(`${origin}/gone`);
  await expect.poll(() => view.navigation().url).toBe(`${origin}/two`);
  await view.run('location = "/slow"; 0');
  await expect.poll(() => asked.at(-1)).toBe(`${origin}/slow`);
  await view.settled();
  expect(await view.run('document.title')).toBe('Slow');
  expect(asked.slice(1)).toEqual([`${origin}/two`, `${origin}/slow`]);
});

it.each([
  ['history.pushState(0, "", "?" + "x".repeat(1e6))', 'http://localhost'],
  ['location.hash = "x".repeat(1e6)', 'http://localhost'],
  ['link.href = "https://example.com/?" + "x".repeat(1e6); link.click()', 'https://example.com/'],
  ['link.href = "data:text/html,Two"; link.click()', 'data:text/html,Two'],
])('blocks URLs that are too long, and `data:` URLs: %s', async (script, refused) => {
  const { view, log } = open({ mayNavigate: () => true });
  await view.load(`${origin}/`);
  await view.run(
    `{ const link = document.querySelector('a'); ${script}; history.pushState(0, '', '/short') }`,
  );
  await expect.poll(() => view.navigation().url).toBe(`${origin}/short`);
  expect(await view.run('document.title')).toBe('One');
  expect(log).toContainEqual(
    expect.objectContaining({ kind: 'console', level: 'error', text: expect.stringContaining(refused) }),
  );
});

it('exchanges messages with a bridge script that the page cannot see', async () => {
  const bridgeScript = `bridge.on('ask', (text) => bridge.send('tell', text, document.title, typeof bridge))`;
  const { view, log } = open({ bridgeScript });
  await view.load(`${origin}/`);
  expect(await view.run('typeof bridge')).toBe('undefined');
  for (const title of ['One', 'Two']) {
    view.send('ask', '안녕');
    const args = ['안녕', title, 'object'];
    await expect
      .poll(() => log.filter(({ kind }) => kind === 'message').at(-1))
      .toEqual({
        kind: 'message',
        channel: 'tell',
        args,
      });
    await view.load(`${origin}/two`);
  }
});

it('keeps the focus in a text field of the window when a page tries to take it', async () => {
  const { view } = open();
  await runInWindow(`document.body.append(document.createElement('textarea'));
    document.querySelector('textarea').focus()`);
  const holder = () => runInWindow('document.activeElement.localName');
  await view.load(`${origin}/greedy`);
  await delay(FOCUS_MOVES_MS);
  await expect.poll(holder).toBe('textarea'); // the focus may still be on its way back
  await view.run('document.body.click()');
  await delay(FOCUS_MOVES_MS);
  await expect.poll(holder).toBe('textarea'); // the focus may still be on its way back
  await runInWindow('document.querySelector("textarea").remove()');
});

it('passes the focus on to its page, and labels the frame with its name', async () => {
  const { view } = open();
  view.setName('Game');
  view.focus();
  await view.load(`${origin}/`);
  const holder = () =>
    runInWindow('[document.activeElement.ariaLabel, document.activeElement.parentElement.ariaLabel]');
  await expect.poll(holder).toEqual(['Game', 'Game']);
  await expect.poll(() => view.run('document.hasFocus()')).toBe(true);
  await runInWindow('document.activeElement.blur()');
  const loaded = view.load(`${origin.replace('127.0.0.1', 'game.localhost')}/slow`);
  view.focus(); // while the frame still shows the old page
  await loaded;
  await expect.poll(() => view.run('document.hasFocus()')).toBe(true);
});

it('captures its page, even a hidden one, without intercepting clicks', async () => {
  const { view } = open();
  await view.load(`${origin}/two`);
  const picture = await view.capture(100);
  const size = Buffer.from(picture ?? []).subarray(16, 24);
  expect([size.readUInt32BE(0), size.readUInt32BE(4)]).toEqual([100, 75]);
  view.setVisible(false);
  await runInWindow(
    'document.body.innerHTML = "<dialog>Settings</dialog>"; document.querySelector("dialog").showModal()',
  );
  const clicked = runInWindow(`(async () => {
    const places = new Set();
    for (const end = performance.now() + 500; performance.now() < end; await new Promise(requestAnimationFrame))
      places.add(document.elementFromPoint(300, 200).localName);
    return [...places];
  })()`);
  expect(await view.capture(100)).toEqual(picture);
  expect(await clicked).toEqual(['dialog']);
  view.setVisible(true);
  void view.run('for (const end = performance.now() + 300; performance.now() < end; );');
  const taken = view.capture(100);
  await delay(100);
  view.setVisible(false); // while the page is still busy
  expect(await taken).toEqual(picture);
  await runInWindow('document.body.replaceChildren()');
});

it('reports the console messages and uncaught errors of its page', async () => {
  const { view, log } = open();
  await view.load(`${origin}/`);
  await view.run(`console.log('text', 1, [1, 'a'], { a: true }, null); console.warn('careful'); console.error('bad');
    setTimeout(() => { throw new Error('thrown') })`);
  const lines = () => log.filter((event) => event.kind === 'console').map(({ level, text }) => [level, text]);
  await expect.poll(lines).toHaveLength(4);
  expect(lines()).toEqual([
    ['log', 'text 1 [1, a] {a: true} null'],
    ['warning', 'careful'],
    ['error', 'bad'],
    ['error', expect.stringMatching(/^Uncaught Error: thrown/)],
  ]);
  await view.run('new Image().src = "http://localhost:1/missing.png"; 0'); // the browser itself logs this error
  await expect.poll(lines).toHaveLength(5);
  await view.load(`${origin}/talk`);
  const source = `${origin}/talk:1`;
  await expect.poll(() => log).toContainEqual({ kind: 'console', level: 'log', text: 'hi', source });
  expect(lines()).toHaveLength(6);
  await expect(view.run('document.querySelector("a[")')).rejects.toThrow(/SyntaxError.*not a valid selector/);
  expect(await view.run('new Promise((done) => setTimeout(done, 1, { later: 1 }))')).toEqual({ later: 1 });
});

it('reports why a page failed to load, and loads it once the server is running', async () => {
  const { view, log } = open();
  const late = createServer((_request, response) => response.end('late')).listen(0, '127.0.0.1');
  await once(late, 'listening');
  const { port } = late.address() as AddressInfo;
  late.close();
  const url = `http://127.0.0.1:${port}/`;
  await expect(view.load(url)).rejects.toThrow(/^ERR_CONNECTION_REFUSED$/);
  await view.settled();
  expect(log).toEqual([{ kind: 'failed', url, error: 'ERR_CONNECTION_REFUSED' }]);
  late.listen(port, '127.0.0.1');
  view.reload();
  await expect.poll(() => view.navigation().url).toBe(url);
  late.close();
  late.closeAllConnections();
});

it('reports only the failed load when the browser’s error page is slow', async () => {
  const { view, log } = open();
  const ended = new Promise((resolve) => {
    view.on(({ kind }) => {
      if (kind === 'failed') resolve(view.run('for (const end = Date.now() + 5e3; Date.now() < end; );'));
    });
  });
  await expect(view.load('http://127.0.0.1:1/')).rejects.toThrow();
  await ended;
  expect(log.map(({ kind }) => kind)).toEqual(['failed']);
});

it('follows redirects, and opens links and forms that target the whole window', async () => {
  const { view } = open();
  await view.load(`${origin}/login`);
  expect(view.navigation().url).toBe(`${origin}/two`);
  for (const [element, url] of Object.entries({ a: `${origin}/two`, button: `${origin}/?` })) {
    await view.load(`${origin}/top`);
    await view.run(`document.querySelector('${element}').click()`);
    await expect.poll(() => view.navigation().url).toBe(url);
  }
});

it('does not reload a page that is about to be replaced, or its successor', async () => {
  const { view, log } = open();
  await view.load(`${origin}/two`);
  // The event fires for an automatic reload, but not when the app loads another page.
  await view.run('navigation.onnavigate = () => console.log("reloaded"); 0');
  view.reload(true);
  await view.load(`${origin}/`);
  expect(await view.run('performance.getEntriesByType("navigation")[0].type')).toBe('navigate');
  expect([view.navigation().url, log.filter(({ kind }) => kind === 'console')]).toEqual([`${origin}/`, []]);
});

it('shows the page of the server instead of an old one from a service worker', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  await view.run(`navigator.serviceWorker.register('/worker.js')
    .then(() => navigator.serviceWorker.ready).then(() => 0)`);
  const titles: unknown[] = [];
  const noteTitle = async () => titles.push(await view.run('document.title'));
  await view.load(`${origin}/two`);
  await noteTitle();
  view.reload();
  await view.settled();
  await noteTitle();
  for (const path of ['/slow', '/talk?']) {
    await view.run(`location = '${path}'; 0`);
    await expect.poll(() => view.navigation().url).toBe(origin + path);
    await view.settled();
    await noteTitle();
  }
  const { view: next } = open();
  await next.load(`${origin}/two`);
  titles.push(await next.run('document.title'));
  expect(titles).toEqual(['Two', 'Two', 'Slow', '', 'Two']);
  await view.run(`navigator.serviceWorker.getRegistrations()
    .then(([registration]) => registration.unregister())`);
});

it('returns to the last page that the server found when a reload fails because a script made up the URL', async () => {
  const { view } = open();
  await view.load(`${origin}/two`);
  for (const place of ['/level/2', '/two?level=2']) {
    await view.run(`history.pushState(0, '', '${place}')`);
    await expect.poll(() => view.navigation().url).toBe(origin + place);
    view.reload();
    await view.settled();
    expect(await view.run('document.title')).toBe('Two');
  }
  expect(view.navigation().url).toBe(`${origin}/two?level=2`);
  await view.run('location = "/level/2"; 0');
  // A broken link does not lead back to the last page.
  await expect.poll(() => view.navigation().url).toBe(`${origin}/level/2`);
});

it('does not send a form again when its result is reloaded automatically', async () => {
  const { view } = open();
  for (const [action, reloaded] of Object.entries({ '/two': '/two', '/add': '/' })) {
    await view.load(`${origin}/`);
    await view.run(
      `document.body.innerHTML = '<form method="post" action="${action}">'; document.forms[0].submit()`,
    );
    await expect.poll(() => view.navigation().url).toBe(origin + action);
    for (let round = 0; round < 2; round++) {
      await view.run('function history() {} 0'); // the page's own code replaces `history`
      view.reload(true);
      await view.settled();
    }
    expect(view.navigation().url).toBe(origin + reloaded);
  }
  expect(forms).toEqual(['/two', '/add']);
});

it('keeps a page with unsaved changes of the user from being reloaded automatically', async () => {
  const { view } = open();
  await view.load(`${origin}/two`);
  const isReloaded = async (isAutomatic: boolean) => {
    await Promise.all([view.reload(isAutomatic), view.reload(isAutomatic)]); // several files may change at once
    await view.settled();
    const isNew = (await view.run('document.title')) === 'Two';
    expect(view.isOutdated()).toBe(!isNew);
    return isNew;
  };
  for (const editor of [
    'window',
    'document.body.appendChild(document.createElement("iframe")).contentWindow',
  ]) {
    const edit = `dialogs = 0; document.title = 'Draft';
      ${editor}.onbeforeunload = ({ isTrusted }) => { dialogs += isTrusted; return 'unsaved' }`;
    await view.run(edit);
    expect(await isReloaded(true)).toBe(true); // the app has typed, not the user
    await view.run(edit);
    await pressKey();
    expect(await isReloaded(true)).toBe(false);
    expect(await view.run('dialogs')).toBe(0); // each dialog takes the keyboard from the user
    await view.run('onbeforeunload = null; document.body.replaceChildren()'); // the user has saved
    await view.reload(true);
    expect(view.isOutdated()).toBe(false); // even before the new page begins
    await view.settled();
  }
  await view.run('onbeforeunload = () => "unsaved"; 0');
  await pressKey();
  await view.reload(true);
  await view.run('location = "/level/2"; 0'); // the user leaves the page
  await expect.poll(() => view.navigation().url).toBe(`${origin}/level/2`);
});

it('lets a page with unsaved changes ask the user who reloads it, but not when the app uses it', async () => {
  const asking = await openTestWindow({ html: '', debuggingPort: '0' });
  onTestFinished(asking.close);
  const person = await attachPerson(asking);
  const questions: Dialog[] = [];
  person.on('dialog', (dialog) => void questions.push(dialog));
  const view = asking.window.createView();
  view.setBounds(BOUNDS);
  view.setVisible(true);
  await view.load(`${origin}/`);
  await view.load(`${origin}/two`);
  await view.run(
    'onbeforeunload = () => "unsaved"; history.pushState(0, "", "/level/1"); document.title = "Draft"',
  );
  await view.capture(); // the browser ignores clicks until it has painted the page
  await person.mouse.click(BOUNDS.x + 10, BOUNDS.y + 10);
  await view.reload();
  await expect.poll(() => questions.length).toBe(1);
  await view.reload(true); // a file has changed before the user answers
  await questions[0]?.dismiss();
  await view.run('0'); // answers only once the question has closed
  const dismissed: string[] = [];
  const letUserAnswer = view.dismissDialogs((text) => dismissed.push(text));
  for (const leave of ['document.location = "/"', 'history.go(-2)', 'open("/", "_self")']) {
    questions.length = 0;
    await view.run(`${leave}; 0`);
    await expect.poll(() => questions.length).toBe(1);
  }
  await person.close({ runBeforeUnload: true });
  await expect.poll(() => questions.length).toBe(2);
  view.dismissDialogs((text) => dismissed.push(text)); // the app begins its next action
  await questions[1]?.dismiss(); // fails if the app has answered
  letUserAnswer();
  expect([await view.run('document.title'), dismissed]).toEqual(['Draft', Array(3).fill('beforeunload')]);
  await view.reload();
  await expect.poll(() => questions.length).toBe(3);
  expect(view.isOutdated()).toBe(true);
  await questions[2]?.accept();
  await expect.poll(() => view.run('document.title').catch(() => '')).toBe('Two');

  await view.run('onbeforeunload = () => "unsaved"; document.location = "/"; 0'); // the user has changed nothing
  await expect.poll(() => view.run('document.title').catch(() => '')).toBe('One');

  PAGES['/coded'] = '<script type="module">import "./code.js"; onbeforeunload = () => "unsaved"</script>';
  PAGES['/code.js'] = 'document.title = "Old"';
  await view.load(`${origin}/coded`);
  PAGES['/code.js'] = 'document.title = "New"';
  await view.capture();
  await person.mouse.click(BOUNDS.x + 10, BOUNDS.y + 10);
  questions.length = 0;
  await view.reload();
  await expect.poll(() => questions.length).toBe(1);
  await questions[0]?.accept();
  await expect.poll(() => view.run('document.title').catch(() => '')).toBe('New');
});

it('reloads a page as a browser tab does: on F5, and without its own router', async () => {
  const { view } = open();
  const pressInFrame = async () => {
    await view.run('document.body.appendChild(document.createElement("iframe")).focus()');
    await pressKey('F5');
  };
  for (const reload of [() => view.reload(true), () => view.reload(), () => pressKey('F5'), pressInFrame]) {
    PAGES['/changing'] =
      '<title>Before</title><script>navigation.onnavigate = (event) => event.intercept()</script>';
    await view.load(`${origin}/changing`);
    PAGES['/changing'] = '<title>After</title>';
    await reload();
    await expect.poll(() => view.run('document.title').catch(() => '')).toBe('After');
  }
});

it('loads another page despite unsaved changes, even while an automatic reload is pending', async () => {
  const [{ view: busy }, { view }] = [open(), open()];
  await busy.load(`${origin.replace('127.0.0.1', 'busy.localhost')}/`); // another site runs in its own process
  await pressKey();
  await view.load(`${origin}/`);
  await busy.run(
    'onbeforeunload = () => { for (const end = Date.now() + 1e3; Date.now() < end; ); return "unsaved"; }; 0',
  );
  await view.run('onbeforeunload = () => "unsaved"; 0');
  busy.reload(true);
  for (const left of [view, busy]) {
    await left.load(`${origin}/two`);
    expect(await left.run('document.title')).toBe('Two');
  }
});

it('adds one history entry per page, even if a page is reloaded while it is loading', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  PAGES['/changing'] = '<script>history.replaceState(0, "", "/changed")</script><img src="/silent">';
  const loaded = view.load(`${origin}/changing`);
  await expect.poll(() => view.navigation().url).toBe(`${origin}/changed`);
  view.reload();
  await loaded;
  view.goBack();
  await expect.poll(() => view.navigation()).toMatchObject({ url: `${origin}/`, canGoBack: false });
});

it('shows the new version of a page that is reloaded while it is loading', async () => {
  const { view } = open();
  PAGES['/changing'] = '<title>Before</title><img src="/silent">';
  const loaded = view.load(`${origin}/changing`);
  await expect.poll(() => view.navigation().url).toBe(`${origin}/changing`);
  PAGES['/changing'] = '<title>After</title>';
  view.reload();
  await loaded;
  expect(await view.run('document.title')).toBe('After');
});

it('lets a game use the gamepad', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  expect(await view.run('navigator.getGamepads().length')).toBeGreaterThan(0);
});

it.each([
  [{ mayAskLocalServers: true }, 'answered'],
  [{}, 'refused'],
])('lets a page send requests to local servers only with permission: %j', async (options, outcome) => {
  const other = createServer((_request, response) => response.end()).listen(0, '127.0.0.1');
  await once(other, 'listening');
  onTestFinished(() => void other.close());
  const { view } = open(options);
  await view.load(`${origin}/public`);
  const address = `http://127.0.0.1:${(other.address() as AddressInfo).port}`;
  const ask = `fetch('${address}', { mode: 'no-cors' }).then(() => 'answered', () => 'refused')`;
  expect(await view.run(ask)).toBe(outcome);
});

it('closes the dialogs of a page while the app answers them in place of the user', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  const questions: string[] = [];
  const stop = view.dismissDialogs((question) => questions.push(question));
  expect(await view.run('alert("Saved"); confirm("Delete?")')).toBe(false);
  expect(questions).toEqual(['Saved', 'Delete?']);
  stop();
});

it('shows only files that the app has requested', async () => {
  const { view } = open();
  const [picture, secret] = ['그림 1.svg', 'secret.txt'].map((name) => join(folder, name)) as [
    string,
    string,
  ];
  await writeFile(picture, '<svg xmlns="http://www.w3.org/2000/svg" width="7"/>');
  await writeFile(secret, 'secret');
  await view.load(pathToFileURL(picture).href);
  expect(view.navigation().url).toBe(pathToFileURL(picture).href);
  expect(await view.run('document.documentElement.getAttribute("width")')).toBe('7');
  const photo = join(folder, 'photo.png');
  await writeFile(photo, Buffer.from(LARGE_PNG, 'base64'));
  await view.load(pathToFileURL(photo).href);
  expect(await view.run('document.images[0].getBoundingClientRect().width')).toBe(BOUNDS.width);
  expect(await view.run('fetch("secret.txt").then((answer) => answer.text(), () => "refused")')).toBe(
    'refused',
  );
  for (const host of ['localhost', '127.0.0.1', '0.0.0.0', '[::1]']) {
    const address = `http://${host}:24317${pathToFileURL(secret).pathname}`;
    await expect(view.load(address)).rejects.toThrow('ERR_');
    view.reload();
    await view.settled();
    expect(view.navigation().url).toBe(pathToFileURL(photo).href);
  }
});

it('loads its page again when the page of the window is reloaded', async () => {
  const { view, log } = open();
  await view.load(`${origin}/`);
  log.length = 0;
  void runInWindow('location.reload()');
  await expect.poll(() => log.map(({ kind }) => kind)).toEqual(['navigated', 'loaded']);
  expect(await view.run('document.title')).toBe('One');
});

it.each([
  ['opens dialogs without end', 'while (true) alert("again")', 'It asked questions without end.'],
  ['opens a dialog after each reload', 'location = "/over"; 0', 'It asked questions without end.'],
  [
    'writes to the console without end',
    'while (true) console.log("again")',
    'It wrote to the console without end.',
  ],
  [
    'changes its URL without end',
    `const long = "x".repeat(9e4);
     setInterval(() => { for (let round = 0; round < 1e3; round++) history.pushState(0, "", long + round) }); 0`,
    'It changed its address without end.',
  ],
  [
    'prints without end', // headless browsers do not print, so the script simulates the events
    'setInterval(() => ["beforeprint", "afterprint"].map((type) => dispatchEvent(new Event(type)))); 0',
    'It printed without end.',
  ],
  ['opens windows without end', 'while (true) open("/")', 'It opened windows without end.'],
  [
    'sends messages without end',
    'setInterval(() => { for (let round = 0; round < 1e4; round++) parent.postMessage(0, "*") }); 0',
    'It sent messages without end.',
  ],
  [
    'sends messages that block the window',
    'setInterval(() => parent.postMessage(2_000, "*"), 2_500); 0',
    'It sent messages without end.',
  ],
  ['hangs in an endless loop', 'setInterval(() => { while (true); }); 0', undefined],
])('keeps the window responsive when a page %s, and loads the next page', async (_name, script, reason) => {
  // With a stopped clock, slow machines reach the limits too.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now());
  onTestFinished(() => clock.mockRestore());
  const { view, log } = open();
  await view.load(`${origin}/`);
  view.run(script).catch(() => {});
  if (reason) await expect.poll(() => log.at(-1), { timeout: 90_000 }).toEqual({ kind: 'crashed', reason });
  expect(await runInWindow('new Promise(requestAnimationFrame).then(() => "painted")')).toBe('painted');
  await view.load(`${origin}/two`);
  expect(await view.run('document.title')).toBe('Two');
});

it('closes the dialog of a page that opens one after another when the next page loads', async () => {
  // Without a port, the window would dismiss dialogs itself.
  const asked = await openTestWindow({ html: '', debuggingPort: '0' });
  onTestFinished(asked.close);
  const view = asked.window.createView();
  await view.load(`${origin}/`);
  await view.run('setInterval(() => alert("again"), 16); 0');
  await delay(QUESTION_OPENS_MS);
  await view.load(`${origin}/two`);
  expect(await view.run('document.title')).toBe('Two');
});

it('does not count dialogs into which the user types an answer as a flood', async () => {
  const asked = await openTestWindow({ html: '', debuggingPort: '0' });
  onTestFinished(asked.close);
  const person = await attachPerson(asked);
  person.on('dialog', (dialog) => dialog.accept('7').catch(() => {})); // the last dialog closes with its page
  const view = asked.window.createView();
  const log: ViewEvent[] = [];
  view.on((event) => log.push(event));
  await view.load(`${origin}/`);
  const ask = (field: string) =>
    view.run(`Array.from({ length: 40 }, () => prompt("3 + 4", "${field}")).pop()`);
  expect(await ask('')).toBe('7');
  ask('7').catch(() => {}); // accepting the default text does not count as typing
  await expect.poll(() => log.at(-1)).toEqual({ kind: 'crashed', reason: 'It asked questions without end.' });
});

it('stops waiting for a page that hangs while it loads, or while the next page loads', async () => {
  const { view, log } = open();
  await expect(view.load(`${origin}/loop`)).rejects.toThrow('ERR_TIMED_OUT');
  expect(log).toContainEqual({ kind: 'crashed', reason: 'It gave no answer while it was loading.' });
  await view.load(`${origin}/`);
  await view.run('setTimeout(() => { while (true); }, 200); 0');
  await view.load(`${origin}/slow`);
  expect(await view.run('document.title')).toBe('Slow');
});

it('reports a hanging page as loaded once it responds again, even if an image never arrives', async () => {
  const { view, log } = open();
  await expect(view.load(`${origin}/busy`)).rejects.toThrow('ERR_TIMED_OUT');
  await expect.poll(() => log.map(({ kind }) => kind)).toEqual(['navigated', 'crashed', 'loaded']);
});

it('reports a page as crashed if it hangs after a dialog that was open for long', async () => {
  const asked = await openTestWindow({ html: '', debuggingPort: '0' });
  onTestFinished(asked.close);
  const person = await attachPerson(asked);
  person.on('dialog', (dialog) => void delay(WATCH_ROUND_MS).then(() => dialog.accept()));
  const view = asked.window.createView();
  const log: ViewEvent[] = [];
  view.on((event) => log.push(event));
  await expect(view.load(`${origin}/ready`)).rejects.toThrow('ERR_TIMED_OUT');
  await expect.poll(() => log.at(-1)?.kind).toBe('crashed');
});

it('watches only the current page when a page reloads itself many times', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  view.load(`${origin}/restless`).catch(() => {});
  await expect.poll(() => view.run('name.length')).toBe(30);
  await delay(WATCH_ROUND_MS);
  const ask = vi.spyOn(vi.mocked(createPageTarget).mock.results.at(-1)?.value, 'ask');
  await delay(WATCH_ROUND_MS);
  expect(ask.mock.calls.length).toBeLessThan(5);
});

it('keeps a hostile page from navigating the window, reading the app’s page and saving files', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  const before = await readdir(folder);
  const outcomes = await view.run(`(async () => {
    const attempt = async (act) => { try { return String(await act()) } catch (error) { return error.name } };
    const link = Object.assign(document.createElement('a'), { href: 'data:text/plain,x', download: 'x.txt' });
    const frame = document.createElement('iframe');
    frame.src = 'http://localhost:24316/index.html';
    document.body.append(frame);
    link.click();
    return [
      await attempt(() => { top.location = 'https://example.com/' }),
      await attempt(() => top.document.title),
      await attempt(() => fetch('http://localhost:24316/index.html', { mode: 'no-cors' })),
      await attempt(() => document.documentElement.requestFullscreen()),
    ];
  })()`);
  expect(outcomes).toEqual(['SecurityError', 'SecurityError', 'TypeError', 'TypeError']);
  expect(await runInWindow('document.title')).toBe('Own');
  expect(await readdir(folder)).toEqual(before);
});
