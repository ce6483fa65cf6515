import { setTimeout as wait } from 'node:timers/promises';
import { getPreviewConsole, pushPreviewConsole } from '@zolt/agent-runtime/preview/preview-console';
import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createPreviewView, type PreviewView } from './preview-view';

const WORK = 'http://127.0.0.1:4000/';
const LESSON = `${WORK}__zolt/lessons/one.html`;
const BOUNDS = { x: 700, y: 50, width: 500, height: 600 };
const ACTION = { kind: 'click', selector: 'h1' } as const;

let shell: ReturnType<typeof createMemoryShell>;
let preview: PreviewView;
let turn: AbortController;
let openedOutside: string[];
/** URLs that the project itself serves. */
let ownServers: string[];
let sinceFilesChanged: number;
/** What `tellPage` has sent to the window's page. `held` has the events of `sendToRenderer`. */
let told: unknown[];
let held: string[];
const view = () => {
  const shown = shell.windows.current()?.views.findLast((candidate) => !candidate.isClosed());
  if (!shown) throw new Error('There is no view.');
  return shown;
};

afterEach(() => void vi.useRealTimers());
beforeEach(() => {
  shell = createMemoryShell();
  shell.windows.create({
    width: 1200,
    height: 800,
    minWidth: 1,
    minHeight: 1,
    title: '',
    backgroundColor: '#000000',
    bridgeScript: '',
  });
  turn = new AbortController();
  openedOutside = [];
  ownServers = [WORK];
  sinceFilesChanged = Number.POSITIVE_INFINITY;
  told = [];
  held = [];
  preview = createPreviewView({
    getWindow: shell.windows.current,
    sinceFilesChanged: () => sinceFilesChanged,
    isOfProject: async (url) => ownServers.some((server) => url.startsWith(server)),
    readBridgeScript: () => '',
    tellPage: (_key, ...payload) => void told.push(...payload),
    sendToRenderer: (key, ..._payload) => void held.push(key),
    openOutside: (url) => void openedOutside.push(url),
  });
});

it('loads a repeated URL only once, unless the start page is requested', () => {
  preview.showPreviewView(WORK, BOUNDS);
  view().finishLoading();
  view().navigate(`${WORK}about.html`);
  preview.hidePreviewView();
  preview.showPreviewView(WORK, { ...BOUNDS, width: 300.4 });
  expect([view().loads, view().isVisible(), view().bounds()?.width]).toEqual([[WORK], true, 300]);
  preview.showPreviewView(WORK, BOUNDS, { home: true });
  expect(view().loads).toEqual([WORK, WORK]);
});

it('blocks outside URLs in the preview, and opens only a few of them in the student’s browser', () => {
  preview.showPreviewView('https://example.com/', BOUNDS);
  expect([told, shell.windows.current()?.views]).toEqual([['failed'], []]);

  preview.showPreviewView(WORK, BOUNDS);
  for (let round = 0; round < 50; round++)
    expect(view().navigate(`https://example.com/${round}`, true)).toBe(false);
  expect(openedOutside).toEqual([0, 1, 2].map((round) => `https://example.com/${round}`));
  expect(view().navigate('file:///etc/passwd', true)).toBe(false);
  expect(getPreviewConsole().at(-1)?.text).toContain('file:///etc/passwd');
});

it('tells the window’s page about a crash, and reloads the crashed page when it is shown again', () => {
  preview.showPreviewView(WORK, BOUNDS);
  const work = view();
  work.raise({ kind: 'crashed', reason: 'It asked questions without end.' });
  expect(told).toContain('stopped');
  preview.showPreviewView(LESSON, BOUNDS);
  preview.showPreviewView(WORK, BOUNDS);
  expect(work.loads).toEqual([WORK, WORK]);
});

it('keeps a picked element until the window’s page has loaded, and ends pick mode in all views', () => {
  preview.showPreviewView(WORK, BOUNDS);
  const work = view();
  preview.showPreviewView(LESSON, BOUNDS);
  preview.setPreviewPickMode(true);
  view().raise({
    kind: 'message',
    channel: IPC_CHANNELS.PREVIEW_PICKED,
    args: [{ selector: 'h1', tag: 'h1' }],
  });
  expect(held).toEqual(['PREVIEW_ELEMENT_PICKED']);
  expect(work.received.map(({ payload }) => payload)).toEqual([true, false]);
});

it('opens the student’s browser only after a click', () => {
  preview.showPreviewView(WORK, BOUNDS);
  const url = 'https://example.com/pay?to=somebody';
  expect(view().navigate(url)).toBe(false);
  view().raise({ kind: 'open-request', url, byPerson: false });
  expect(openedOutside).toEqual([]);
  expect(getPreviewConsole().filter(({ text }) => text.includes(`막았습니다: ${url}`))).toHaveLength(2);
  view().raise({ kind: 'open-request', url, byPerson: true });
  expect(openedOutside).toEqual([url]);
});

it('opens a web page for the agent only while the preview is visible', async () => {
  const url = 'https://example.com/';
  preview.showPreviewView(WORK, BOUNDS);
  preview.hidePreviewView();
  expect(await preview.showWebPage(url, turn.signal)).toMatchObject({ ok: false });
  const opened = preview.showWebPage(url, turn.signal);
  preview.showPreviewView(WORK, BOUNDS); // a menu had only covered the preview
  expect(await opened).toEqual({ ok: true });
  expect([view().loads, view().bounds()]).toEqual([[url], BOUNDS]);
  view().finishLoading();
  expect(await preview.interactWithPreview(ACTION, turn.signal)).toMatchObject({ ok: false });
  told = [];
  await preview.showWebPage('https://gone.example/', turn.signal);
  view().failLoading('ERR_NAME_NOT_RESOLVED');
  expect(told).not.toContain('failed'); // otherwise the student's work would be blamed for the web page

  await preview.showWebPage(url, turn.signal);
  view().finishLoading();
  told = [];
  preview.showPreviewView(WORK, BOUNDS); // only the layout of the window's page has changed
  expect(view().loads).toEqual([url, 'https://gone.example/', url]);
  expect(told).toEqual([expect.objectContaining({ url })]);
  preview.reloadPreviewView();
  expect(view().loads).toEqual([WORK]);
});

it('replaces the agent’s web page with the student’s work only if a file has changed since', async () => {
  const url = 'https://example.com/';
  preview.showPreviewView(WORK, BOUNDS);
  await preview.showWebPage(url, turn.signal);
  sinceFilesChanged = 0; // the system reports an earlier change only now
  preview.reloadPreviewView('work');
  await wait(200);
  sinceFilesChanged = 1_000;
  preview.reloadPreviewView('work'); // the turn has ended
  expect(view().loads).toEqual([url]);
  sinceFilesChanged = 0;
  preview.reloadPreviewView('work');
  expect(view().loads).toEqual([WORK]);
});

it('reloads a URL after the preview was empty', () => {
  preview.showPreviewView(WORK, BOUNDS);
  preview.setPreviewViewBounds(BOUNDS);
  expect(view).toThrow('no view');
  preview.showPreviewView(WORK, BOUNDS);
  expect(view().loads).toEqual([WORK]);
});

it('waits for the page that the agent has opened before it clicks, reads or captures', async () => {
  preview.showPreviewView(WORK, BOUNDS);
  view().answerScripts(() => ({ detail: 'h1' }));
  const clicked = preview.interactWithPreview(ACTION, turn.signal);
  await wait(200);
  expect(view().scripts).toEqual([]);
  view().finishLoading();
  expect(await clicked).toEqual({ ok: true, detail: 'h1' });

  view().answerScripts(() => {
    expect(view().ask('Saved!')).toBe(true);
    return { detail: 'h1' };
  });
  expect(await preview.interactWithPreview(ACTION, turn.signal)).toMatchObject({
    detail: expect.stringMatching(/^h1 .*Saved!/),
  });
  expect(view().ask('Again?')).toBe(false); // now the student answers dialogs

  preview.hidePreviewView();
  pushPreviewConsole({ level: 'error', text: 'of the page before' });
  preview.openWork(`${WORK}next.html`);
  const said = preview.readPreviewConsole(turn.signal);
  const picture = preview.capturePreview(turn.signal);
  preview.showPreviewView(WORK, BOUNDS); // the window's page does not know the new URL yet
  view().raise({ kind: 'console', level: 'log', text: 'next' });
  view().setPicture(Buffer.from('next'));
  view().finishLoading();
  preview.showPreviewView(`${WORK}next.html`, BOUNDS);
  expect(view().loads).toEqual([WORK, `${WORK}next.html`]);
  expect(await said).toEqual({ attached: true, entries: [{ level: 'log', text: 'next' }] });
  expect(Buffer.from((await picture)?.data ?? '', 'base64').toString()).toBe('next');
});

it('tells the agent when unsaved changes keep the page from reloading, and keeps the console of that page', async () => {
  preview.showPreviewView(WORK, BOUNDS);
  view().finishLoading();
  view().setPicture(Buffer.from('old'));
  view().raise({ kind: 'console', level: 'error', text: 'old' });
  view().setOutdated(true);
  preview.reloadPreviewView('work');
  const note = expect.stringContaining('새로 고치지 않았습니다');
  expect(await preview.capturePreview(turn.signal)).toMatchObject({ note });
  const entries = [{ level: 'error', text: 'old' }];
  expect(await preview.readPreviewConsole(turn.signal)).toEqual({ attached: true, entries, note });

  preview.reloadPreviewView(); // the page asks the student first
  expect(await preview.readPreviewConsole(turn.signal)).toMatchObject({ entries: [] });
  view().setOutdated(false);
  expect(await preview.capturePreview(turn.signal)).not.toHaveProperty('note');
  expect(await preview.readPreviewConsole(turn.signal)).toEqual({ attached: true, entries: [] });
  preview.openWork(`${WORK}index.html`); // the agent opens the page that is there
  expect(view().loads).toEqual([WORK]);
});

it('lets the agent use another program’s page only if the student has opened it', async () => {
  const other = 'http://localhost:8888/';
  preview.showPreviewView(WORK, BOUNDS);
  view().finishLoading();
  view().answerScripts(() => ({ detail: 'h1' }));
  expect(view().navigate(other)).toBe(true);
  expect(await preview.interactWithPreview(ACTION, turn.signal)).toMatchObject({ ok: false });
  preview.showPreviewView(other, BOUNDS); // the URL comes from a command's output, not from the student
  view().finishLoading();
  expect(await preview.interactWithPreview(ACTION, turn.signal)).toMatchObject({ ok: false });
  expect(view().scripts).toEqual([]);
  preview.showPreviewView(other, BOUNDS, { isChosen: true });
  expect(await preview.interactWithPreview(ACTION, turn.signal)).toMatchObject({ ok: true });
  preview.leaveFolder();
  preview.showPreviewView(other, BOUNDS);
  view().finishLoading();
  expect(await preview.interactWithPreview(ACTION, turn.signal)).toMatchObject({ ok: false });
});

it('lets the agent use the project’s page even if it first opened that page as a web page', async () => {
  preview.showPreviewView('http://localhost:5000/', BOUNDS);
  await preview.showWebPage(WORK, turn.signal); // the project's server was not known yet
  view().finishLoading();
  preview.openWork(WORK);
  view().finishLoading();
  view().answerScripts(() => ({ detail: 'h1' }));
  expect(await preview.interactWithPreview(ACTION, turn.signal)).toMatchObject({ ok: true });
});

it('does not click after the turn was cancelled', async () => {
  preview.showPreviewView(WORK, BOUNDS);
  const clicked = preview.interactWithPreview(ACTION, turn.signal);
  turn.abort();
  view().finishLoading();
  expect(await clicked).toMatchObject({ ok: false });
  expect(view().scripts).toEqual([]);
});

it('closes the page when the student leaves the folder, and does not click in the next one', async () => {
  preview.showPreviewView(WORK, BOUNDS);
  const first = view();
  const late = preview.interactWithPreview(ACTION, turn.signal);
  preview.leaveFolder();
  expect(first.isClosed()).toBe(true);
  preview.showPreviewView(WORK, BOUNDS);
  view().finishLoading();
  expect(await late).toMatchObject({ ok: false });
  expect(view().scripts).toEqual([]);
});

it('leaves the lesson alone while the agent uses and captures the work behind it', async () => {
  preview.showPreviewView(WORK, BOUNDS);
  view().finishLoading();
  const work = view();
  preview.showPreviewView(LESSON, BOUNDS);
  view().finishLoading();
  const lesson = view();
  preview.openWork(`${WORK}next.html`);
  work.finishLoading();
  work.answerScripts(() => ({ detail: 'h1' }));
  expect(await preview.interactWithPreview(ACTION, turn.signal)).toMatchObject({ ok: true });
  expect([work.isVisible(), lesson.isVisible(), lesson.scripts]).toEqual([false, true, []]);

  work.setPicture(Buffer.from('work'));
  const picture = await preview.capturePreview(turn.signal);
  expect(Buffer.from(picture?.data ?? '', 'base64').toString()).toBe('work');
  expect([work.isVisible(), lesson.isVisible()]).toEqual([false, true]); // the lesson keeps the keyboard focus

  preview.reloadPreviewView('work'); // the project's files have changed
  preview.showPreviewView(`${WORK}next.html`, BOUNDS);
  preview.showPreviewView(LESSON, BOUNDS);
  preview.reloadPreviewView(); // the student clicks Reload
  expect([work.loads, work.reloads]).toEqual([[WORK, `${WORK}next.html`], [true]]);
  expect([lesson.loads, lesson.reloads]).toEqual([[LESSON], [false]]);
});

it('hides errors of the work behind a lesson from the window’s page, and reloads it when it is shown again', () => {
  preview.showPreviewView(WORK, BOUNDS);
  const work = view();
  preview.showPreviewView(LESSON, BOUNDS);
  work.failLoading('ERR_CONNECTION_REFUSED');
  expect(told).not.toContain('failed');
  expect(getPreviewConsole().at(-1)?.text).toBe('페이지 로드 실패: ERR_CONNECTION_REFUSED (-102)');
  preview.showPreviewView(WORK, BOUNDS);
  expect(work.loads).toEqual([WORK, WORK]);
});

it('captures a game’s cover only from its start page, even behind a lesson', async () => {
  preview.showPreviewView(WORK, BOUNDS);
  const work = view();
  work.finishLoading();
  work.setPicture(Buffer.from('game'));
  expect(await preview.captureGameCover(640)).not.toBe(null);
  preview.showPreviewView(LESSON, BOUNDS);
  expect(await preview.captureGameCover(640)).not.toBe(null);
  work.navigate(`${WORK}about.html`);
  expect(await preview.captureGameCover(640)).toBe(null);
});
