import { once } from 'node:events';
import { readdir, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import type { ShellView, ViewEvent, ViewOptions } from '../../shell';
import type { BrowserWindow } from '../browser-window';
import { createPageTarget } from '../page-target';
import { attachPerson, openTestWindow, type TestWindow } from '../testing/test-window';

vi.mock('../page-target', { spy: true });

const FOCUS_MOVES_MS = 300;
const QUESTION_OPENS_MS = 500;
/** Longer than the time between two looks at a page that is loading. */
const WATCH_ROUND_MS = 2_500;
/** 800 pixels wide and 600 high. */
const LARGE_PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAyAAAAJYAQAAAACyDb/dAAAAUUlEQVR42u3BAQ0AAADCoPdPbQ8HFAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAD8G+y4AAFJyw/RAAAAAElFTkSuQmCC';
/** A message keeps it busy for as many milliseconds as it says. */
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

/** As if it came from the web. */
const RULES: Record<string, string> = { '/public': 'treat-as-public-address' };

/** Answers every page with an old one. */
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

/** Runs a script in the window's page, which shows that it still answers. */
function runInWindow(code: string): Promise<unknown> {
  return new Promise((resolve) => {
    const id = runs.size;
    runs.set(id, resolve);
    window.send('run', [id, code]);
  });
}

it('shows pages the theme that the person has chosen for the app', async () => {
  const { view } = open();
  const isDark = () => view.run("matchMedia('(prefers-color-scheme: dark)').matches");
  opened.theme.source = 'dark';
  await view.load(`${origin}/`);
  expect(await isDark()).toBe(true);
  opened.theme.source = 'system';
  await expect.poll(isDark).toBe(false);
});

it('shows a server of this computer, with its cookies, under the address that was given', async () => {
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
  await expect.poll(loaded).toBe(3); // a page that is loaded anew before it is there tells of it once
  expect(view.navigation()).toEqual({ url: `${origin}/`, canGoBack: false, canGoForward: true });
  view.reload();
  await expect.poll(loaded).toBe(4);
  expect(await view.run('performance.getEntriesByType("navigation")[0].type')).toBe('reload');
});

it('keeps a page in its place where the app says so, and reports what it wants to open', async () => {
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
])(
  'refuses an address that the browser would be busy with, or would not show in a window: %s',
  async (script, refused) => {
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
  },
);

it('talks with a bridge script of which the page sees nothing', async () => {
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

it('leaves the keys to whoever writes in the window', async () => {
  const { view } = open();
  await runInWindow(`document.body.append(document.createElement('textarea'));
    document.querySelector('textarea').focus()`);
  const holder = () => runInWindow('document.activeElement.localName');
  await view.load(`${origin}/greedy`);
  await delay(FOCUS_MOVES_MS);
  await expect.poll(holder).toBe('textarea'); // it may just be on its way back
  await view.run('document.body.click()');
  await delay(FOCUS_MOVES_MS);
  await expect.poll(holder).toBe('textarea'); // it may just be on its way back
  await runInWindow('document.querySelector("textarea").remove()');
});

it('gives the keys to its page for whoever goes there, under its name', async () => {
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
  view.focus(); // while the page before is still there
  await loaded;
  await expect.poll(() => view.run('document.hasFocus()')).toBe(true);
});

it('gives a picture of its page, also of a hidden one, while clicks go on to what the person sees', async () => {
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

it('tells what the page writes, and which error a script met', async () => {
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
  await view.run('new Image().src = "http://localhost:1/missing.png"; 0'); // the browser itself writes of this one
  await expect.poll(lines).toHaveLength(5);
  await view.load(`${origin}/talk`);
  const source = `${origin}/talk:1`;
  await expect.poll(() => log).toContainEqual({ kind: 'console', level: 'log', text: 'hi', source });
  expect(lines()).toHaveLength(6);
  await expect(view.run('document.querySelector("a[")')).rejects.toThrow(/SyntaxError.*not a valid selector/);
  expect(await view.run('new Promise((done) => setTimeout(done, 1, { later: 1 }))')).toEqual({ later: 1 });
});

it('says why a page did not load, and loads it once it is there', async () => {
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

it('tells of no other trouble when the page of the browser that says so is slow', async () => {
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

it('follows a login that leads on, and links that ask for the whole window', async () => {
  const { view } = open();
  await view.load(`${origin}/login`);
  expect(view.navigation().url).toBe(`${origin}/two`);
  for (const [element, url] of Object.entries({ a: `${origin}/two`, button: `${origin}/?` })) {
    await view.load(`${origin}/top`);
    await view.run(`document.querySelector('${element}').click()`);
    await expect.poll(() => view.navigation().url).toBe(url);
  }
});

it('does not reload the page that another one is about to replace', async () => {
  const { view } = open();
  await view.load(`${origin}/two`);
  await view.run('navigation.onnavigate = () => navigator.sendBeacon("/two"); 0'); // a reload is told, another page is not
  const requests = cookies.length;
  view.reload();
  await view.load(`${origin}/`);
  expect([view.navigation().url, cookies.length]).toEqual([`${origin}/`, requests]);
});

it('shows what a service worker would keep back', async () => {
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

it('goes back to the page itself when a reload finds nothing at the place that the page has named', async () => {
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
  await expect.poll(() => view.navigation().url).toBe(`${origin}/level/2`); // a link that leads nowhere says so
});

it('sends a form once, however often its answer is reloaded automatically', async () => {
  const { view } = open();
  for (const [action, reloaded] of Object.entries({ '/two': '/two', '/add': '/' })) {
    await view.load(`${origin}/`);
    await view.run(
      `document.body.innerHTML = '<form method="post" action="${action}">'; document.forms[0].submit()`,
    );
    await expect.poll(() => view.navigation().url).toBe(origin + action);
    for (let round = 0; round < 2; round++) {
      await view.run('function history() {} 0'); // the page's own
      view.reload(true);
      await view.settled();
    }
    expect(view.navigation().url).toBe(origin + reloaded);
  }
  expect(forms).toEqual(['/two', '/add']);
});

it('reloads a page with unsaved changes only when the person asks for it', async () => {
  const { view } = open();
  await view.load(`${origin}/two`);
  for (const editor of [
    'window',
    'document.body.appendChild(document.createElement("iframe")).contentWindow',
  ]) {
    await view.run(`${editor}.onbeforeunload = () => 'unsaved'; document.title = 'Draft'`);
    await view.run('0'); // counts as use: browsers ignore `beforeunload` in a frame that nobody has used
    view.reload(true);
    view.reload(true); // the page may be too busy to answer the first one
    await view.settled();
    expect(await view.run('location.hash = "#draft"; document.title')).toBe('Draft');
    await view.settled(); // the page goes on as before
    view.reload();
    await view.settled();
    expect(await view.run('document.title')).toBe('Two');
  }
  for (const script of ['0', 'onbeforeunload = () => "unsaved"; 0']) {
    await view.run(script);
    view.reload(true);
    await view.settled();
  }
  await view.run('location = "/level/2"; 0'); // the person leaves the page
  await expect.poll(() => view.navigation().url).toBe(`${origin}/level/2`);
});

it('leaves pages with unsaved changes for others while an automatic reload waits for a busy page', async () => {
  const [{ view: busy }, { view }] = [open(), open()];
  await busy.load(`${origin.replace('127.0.0.1', 'busy.localhost')}/`); // another site gets a process of its own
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

it('has one step back for each page, also when one has changed while it was loading', async () => {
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

it('shows what has changed while the page was still loading', async () => {
  const { view } = open();
  PAGES['/changing'] = '<title>Before</title><img src="/silent">';
  const loaded = view.load(`${origin}/changing`);
  await expect.poll(() => view.navigation().url).toBe(`${origin}/changing`);
  PAGES['/changing'] = '<title>After</title>';
  view.reload();
  await loaded;
  expect(await view.run('document.title')).toBe('After');
});

it('lets a game use the game pad', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  expect(await view.run('navigator.getGamepads().length')).toBeGreaterThan(0);
});

it.each([
  [{ mayAskLocalServers: true }, 'answered'],
  [{}, 'refused'],
])('asks programs of this computer only for pages that may: %j', async (options, outcome) => {
  const other = createServer((_request, response) => response.end()).listen(0, '127.0.0.1');
  await once(other, 'listening');
  onTestFinished(() => void other.close());
  const { view } = open(options);
  await view.load(`${origin}/public`);
  const address = `http://127.0.0.1:${(other.address() as AddressInfo).port}`;
  const ask = `fetch('${address}', { mode: 'no-cors' }).then(() => 'answered', () => 'refused')`;
  expect(await view.run(ask)).toBe(outcome);
});

it('closes the questions of a page for whoever acts in place of the person', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  const questions: string[] = [];
  const stop = view.answerQuestions((question) => questions.push(question));
  expect(await view.run('alert("Saved"); confirm("Delete?")')).toBe(false);
  expect(questions).toEqual(['Saved', 'Delete?']);
  stop();
});

it('shows a file that the app names, and no other', async () => {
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

it('comes back with its page when the page of the window starts anew', async () => {
  const { view, log } = open();
  await view.load(`${origin}/`);
  log.length = 0;
  void runInWindow('location.reload()');
  await expect.poll(() => log.map(({ kind }) => kind)).toEqual(['navigated', 'loaded']);
  expect(await view.run('document.title')).toBe('One');
});

it.each([
  ['asks without end', 'while (true) alert("again")', 'It asked questions without end.'],
  ['asks whenever it begins anew', 'location = "/over"; 0', 'It asked questions without end.'],
  ['writes without end', 'while (true) console.log("again")', 'It wrote to the console without end.'],
  [
    'changes its address without end',
    `const long = "x".repeat(9e4);
     setInterval(() => { for (let round = 0; round < 1e3; round++) history.pushState(0, "", long + round) }); 0`,
    'It changed its address without end.',
  ],
  [
    'prints without end', // without a screen, the browser prints nothing
    'setInterval(() => ["beforeprint", "afterprint"].map((type) => dispatchEvent(new Event(type)))); 0',
    'It printed without end.',
  ],
  ['opens windows without end', 'while (true) open("/")', 'It opened windows without end.'],
  [
    'sends without end',
    'setInterval(() => { for (let round = 0; round < 1e4; round++) parent.postMessage(0, "*") }); 0',
    'It sent messages without end.',
  ],
  [
    'sends what the window cannot bear',
    'setInterval(() => parent.postMessage(2_000, "*"), 2_500); 0',
    'It sent messages without end.',
  ],
  ['loops without end', 'setInterval(() => { while (true); }); 0', undefined],
])('goes on beside a page that %s, and shows the next one', async (_name, script, reason) => {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now()); // a busy machine gets less done in a second
  onTestFinished(() => clock.mockRestore());
  const { view, log } = open();
  await view.load(`${origin}/`);
  view.run(script).catch(() => {});
  if (reason) await expect.poll(() => log.at(-1), { timeout: 90_000 }).toEqual({ kind: 'crashed', reason });
  expect(await runInWindow('new Promise(requestAnimationFrame).then(() => "painted")')).toBe('painted');
  await view.load(`${origin}/two`);
  expect(await view.run('document.title')).toBe('Two');
});

it('takes a question away together with the page that asks it again and again', async () => {
  const asked = await openTestWindow({ html: '', debuggingPort: '0' }); // without a port, questions close by themselves
  onTestFinished(asked.close);
  const view = asked.window.createView();
  await view.load(`${origin}/`);
  await view.run('setInterval(() => alert("again"), 16); 0');
  await delay(QUESTION_OPENS_MS);
  await view.load(`${origin}/two`);
  expect(await view.run('document.title')).toBe('Two');
});

it('counts no question to which the person has typed an answer', async () => {
  const asked = await openTestWindow({ html: '', debuggingPort: '0' });
  onTestFinished(asked.close);
  const person = await attachPerson(asked);
  person.on('dialog', (dialog) => dialog.accept('7').catch(() => {})); // the last one goes with its page
  const view = asked.window.createView();
  const log: ViewEvent[] = [];
  view.on((event) => log.push(event));
  await view.load(`${origin}/`);
  const ask = (field: string) =>
    view.run(`Array.from({ length: 40 }, () => prompt("3 + 4", "${field}")).pop()`);
  expect(await ask('')).toBe('7');
  ask('7').catch(() => {}); // whoever only presses OK types nothing
  await expect.poll(() => log.at(-1)).toEqual({ kind: 'crashed', reason: 'It asked questions without end.' });
});

it('gives up waiting for a page that loops while it loads or while the next one is on its way', async () => {
  const { view, log } = open();
  await expect(view.load(`${origin}/loop`)).rejects.toThrow('ERR_TIMED_OUT');
  expect(log).toContainEqual({ kind: 'crashed', reason: 'It gave no answer while it was loading.' });
  await view.load(`${origin}/`);
  await view.run('setTimeout(() => { while (true); }, 200); 0');
  await view.load(`${origin}/slow`);
  expect(await view.run('document.title')).toBe('Slow');
});

it('takes back that a page has stopped once it answers, though a picture of it never comes', async () => {
  const { view, log } = open();
  await expect(view.load(`${origin}/busy`)).rejects.toThrow('ERR_TIMED_OUT');
  await expect.poll(() => log.map(({ kind }) => kind)).toEqual(['navigated', 'crashed', 'loaded']);
});

it('tells that a page has stopped after a question over which the person has thought for long', async () => {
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

it('watches over one page at a time while each begins the next', async () => {
  const { view } = open();
  await view.load(`${origin}/`);
  view.load(`${origin}/restless`).catch(() => {});
  await expect.poll(() => view.run('name.length')).toBe(30);
  await delay(WATCH_ROUND_MS);
  const ask = vi.spyOn(vi.mocked(createPageTarget).mock.results.at(-1)?.value, 'ask');
  await delay(WATCH_ROUND_MS);
  expect(ask.mock.calls.length).toBeLessThan(5);
});

it('lets a hostile page neither out of its place nor to the files', async () => {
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
