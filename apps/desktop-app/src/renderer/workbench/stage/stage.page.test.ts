import type { DevPreviewReply, StaticPreviewReply } from '@zolt/agent-runtime/protocol/preview';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { happen } from '../../testing/test-page';
import { createTestWorkbench } from '../../testing/test-workbench';

beforeEach(() => localStorage.clear());

const shell = {
  id: 'a',
  command: '',
  status: 'running',
  startedAt: 0,
  workspaceRoot: '/p/one',
  previewUrl: 'http://localhost:5/',
} as const;

const nextFrames = () =>
  new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(resolve))));

test('the stage prefers an opened page to a server, and a server to the folder’s own page', async () => {
  const { page } = createTestWorkbench({});
  const { stage } = page;
  await vi.waitFor(() => expect(stage.currentStageUrl()).toBe('http://127.0.0.1:9/'));
  const elsewhere = { ...shell, id: 'b', previewUrl: 'http://localhost:6/', workspaceRoot: '/p/two' };
  happen(page, 'onBackgroundShellsChanged', [elsewhere, { ...shell, serves: 'data' }]);
  page.tell('signInChanged');
  await vi.waitFor(() => expect(stage.currentStageUrl()).toBe('http://127.0.0.1:9/'));
  happen(page, 'onBackgroundShellsChanged', [elsewhere, shell]);
  expect(stage.currentStageUrl()).toBe('http://localhost:5/');
  await stage.openHtmlInPreview('my games/a#1.html');
  expect(stage.currentStageUrl()).toBe('http://127.0.0.1:9/my%20games/a%231.html');
  document.getElementById('pane-tab-work')?.click();
  expect(stage.currentStageUrl()).toBe('http://localhost:5/');

  await stage.showLessonPage('__zolt/lessons/1.html');
  expect([stage.currentStageUrl(), page.pane.activeTab]).toEqual([
    'http://127.0.0.1:9/__zolt/lessons/1.html?lang=en',
    'lesson',
  ]);
  stage.resetForFolder();
  expect([page.pane.activeTab, stage.hasLesson]).toEqual(['work', false]);
});

test('a page that the agent opens does not replace the note that the student is writing', () => {
  const { page } = createTestWorkbench({});
  page.pane.setPaneTab('notes', true);
  page.el.notesTextarea.focus();
  happen(page, 'onPreviewOpen', { url: 'http://localhost:5/' });
  expect([page.pane.activeTab, page.stage.currentStageUrl()]).toEqual(['notes', 'http://localhost:5/']);
  page.el.notesTextarea.blur();
  happen(page, 'onPreviewOpen', { url: 'http://localhost:5/' });
  expect(page.pane.activeTab).toBe('work');
});

test('a page that the agent opens during a lesson waits in the background, and still reloads after changes', async () => {
  const { page } = createTestWorkbench({});
  await page.stage.showLessonPage('__zolt/lessons/1.html', true);
  happen(page, 'onPreviewOpen', { url: 'http://127.0.0.1:9/a.html' });
  expect(page.pane.activeTab).toBe('lesson');
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(page.zolt.previewViewReload).toHaveBeenCalledWith('work'));
  document.getElementById('pane-tab-work')?.click();
  expect(page.stage.currentStageUrl()).toBe('http://127.0.0.1:9/a.html');
});

test('a page that the agent opens covers the chat only when the student is not writing there', () => {
  const { page } = createTestWorkbench({}, 700);
  const { input, paneToggle } = page.el;
  const open = () => happen(page, 'onPreviewOpen', { url: 'http://localhost:5/' });
  input.value = 'And now';
  input.focus();
  open();
  expect([page.pane.isOpen, document.activeElement]).toEqual([false, input]);
  input.value = '';
  open();
  expect([page.pane.isOpen, document.activeElement]).toEqual([true, paneToggle]);
});

test('a page that the student opens shows even if a half-written message has the focus', () => {
  const { page } = createTestWorkbench({}, 700);
  page.el.input.value = 'And now';
  page.el.input.focus(); // as when the student comes from the lobby
  page.stage.openInPreview('http://localhost:5/');
  expect(page.pane.isOpen).toBe(true);
});

test('opens local links on the stage, and treats a link without a host as a project file', async () => {
  const { page } = createTestWorkbench({});
  const click = (href: string) => {
    page.el.messages.innerHTML = `<a href="${href}">link</a>`;
    page.el.messages.querySelector('a')?.click();
  };
  click('http://localhost:5/a');
  expect(page.stage.currentStageUrl()).toBe('http://localhost:5/a');
  click('my%20games/100%.html');
  await vi.waitFor(() =>
    expect(page.stage.currentStageUrl()).toBe('http://127.0.0.1:9/my%20games/100%.html'),
  );
});

test('loads a URL from scratch when the student opens it, but not when the agent does', async () => {
  const { page } = createTestWorkbench({});
  const { zolt } = page;
  const wishes = () => vi.mocked(zolt.previewViewShow).mock.calls.map(([{ url, home }]) => [url, home]);
  const isChosen = () => vi.mocked(zolt.previewViewShow).mock.lastCall?.[0].isChosen;
  await vi.waitFor(() => expect(wishes()[0]).toEqual(['http://127.0.0.1:9/', true]));
  happen(page, 'onPreviewNavState', { url: 'http://[::1]:9/', canGoBack: true, canGoForward: false });
  expect([page.el.paneAddress.value, page.el.paneBack.disabled]).toEqual(['http://[::1]:9/', false]);
  happen(page, 'onPreviewViewStatus', 'loaded');
  expect(wishes().at(-1)).toEqual(['http://127.0.0.1:9/', undefined]);
  page.el.paneRefresh.click();
  expect(zolt.previewViewReload).toHaveBeenCalledTimes(1);
  page.stage.openInPreview('http://127.0.0.1:9/'); // the view may have navigated away from this URL
  expect([wishes().at(-1), isChosen()]).toEqual([['http://127.0.0.1:9/', true], true]);
  happen(page, 'onPreviewOpen', { url: 'http://127.0.0.1:9/a.html' }); // the agent has already loaded this page
  expect([wishes().at(-1), isChosen()]).toEqual([['http://127.0.0.1:9/a.html', undefined], false]);
});

test('shows the URL of a page only if it is not from this computer, even in a folder without pages', async () => {
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => ({ url: null, hasIndex: false }) });
  const { paneAddress } = page.el;
  const go = (url: string) =>
    happen(page, 'onPreviewNavState', { url, canGoBack: false, canGoForward: false });
  for (const url of [
    'https://zolt.example/sign-in',
    'blob:https://zolt.example/1',
    'http://localhost.example/',
  ]) {
    go(url);
    expect([paneAddress.hidden, paneAddress.value]).toEqual([false, url]);
  }
  for (const url of ['http://localhost:3000/', 'file:///p/one/cat.png', '']) {
    go(url);
    expect([paneAddress.hidden, paneAddress.value]).toEqual([true, url]);
  }
});

test('focuses the work or a lesson only if the student has opened it', async () => {
  const { page } = createTestWorkbench({});
  const shown = vi.mocked(page.zolt.previewViewShow);
  await vi.waitFor(() => expect(shown).toHaveBeenCalled());
  const entered = () => shown.mock.calls.flatMap(([{ isEntered, name }]) => (isEntered ? [name] : []));
  await page.stage.showLessonPage('lesson.html');
  await nextFrames();
  expect(entered()).toEqual([]);
  expect(page.announcer.say).toHaveBeenCalledOnce();
  page.stage.enterWork();
  await nextFrames();
  await page.stage.showLessonPage('lesson.html', true);
  await nextFrames();
  expect(entered()).toEqual(['My work', 'Lesson']);
});

test('announces why there is nothing to show when the student opens their work', async () => {
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => ({ url: null, hasIndex: false }) });
  await nextFrames();
  page.stage.enterWork();
  await nextFrames();
  expect(page.announcer.say).toHaveBeenCalledWith('Your work will show up here once it is ready.');
});

test('an empty stage reserves its space for the view, and loads the first page from scratch', async () => {
  const answer: StaticPreviewReply = { url: 'http://127.0.0.1:9/', hasIndex: false };
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => answer });
  const { zolt, el } = page;
  await vi.waitFor(() => expect(page.pane.isOpen).toBe(false));
  el.paneToggle.click();
  expect(zolt.previewViewBounds).toHaveBeenCalled();
  vi.mocked(zolt.previewViewHide).mockClear();
  happen(page, 'onPreviewViewStatus', 'loaded');
  expect(zolt.previewViewHide).not.toHaveBeenCalled();
  answer.hasIndex = true;
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(zolt.previewViewShow).toHaveBeenCalled());
  expect(zolt.previewViewShow).toHaveBeenCalledWith(expect.objectContaining({ home: true }));
});

test('hides the view while a menu, a dialog or a resize needs its space, and then stops updating it', async () => {
  const { page } = createTestWorkbench({});
  const { zolt, el } = page;
  await vi.waitFor(() => expect(zolt.previewViewShow).toHaveBeenCalled());
  const isShown = async () => {
    await nextFrames();
    const [hidden = 0] = vi.mocked(zolt.previewViewHide).mock.invocationCallOrder.slice(-1);
    const [shown = 0] = vi.mocked(zolt.previewViewShow).mock.invocationCallOrder.slice(-1);
    return shown > hidden;
  };
  el.paneMore.click();
  expect(await isShown()).toBe(false);
  el.paneMore.click();
  expect(await isShown()).toBe(true);
  const dialog = document.querySelector('dialog');
  dialog?.showModal();
  expect(await isShown()).toBe(false);
  dialog?.close();
  expect(await isShown()).toBe(true);
  document.body.classList.add('resizing-columns');
  expect(await isShown()).toBe(false);
  document.body.classList.remove('resizing-columns');
  expect(await isShown()).toBe(true);

  vi.mocked(zolt.previewViewBounds).mockClear();
  for (let frame = 0; frame < 5; frame++) await nextFrames();
  expect(zolt.previewViewBounds).not.toHaveBeenCalled();
});

test('says that a page cannot be reached, until the student tries again', async () => {
  const { page } = createTestWorkbench({});
  const { previewPaneEmpty, previewEmptyText, previewPaneHint, paneRefresh, paneAddress } = page.el;
  await vi.waitFor(() => expect(previewPaneEmpty.hidden).toBe(true));
  happen(page, 'onPreviewNavState', { url: 'https://before.example/', canGoBack: true, canGoForward: false });
  happen(page, 'onPreviewViewStatus', 'failed');
  expect(paneAddress.value).toBe('http://127.0.0.1:9/');
  expect(previewEmptyText.textContent).toMatch(/^Can't connect to 127\.0\.0\.1:9\./);
  expect([previewPaneEmpty.hidden, previewPaneHint.hidden]).toEqual([false, false]);
  paneRefresh.click();
  expect([previewPaneEmpty.hidden, previewPaneHint.hidden]).toEqual([true, true]);
  happen(page, 'onPreviewViewStatus', 'stopped');
  expect(previewEmptyText.textContent).toBe('This page has stopped working. Ask the AI to fix it.');
  // In a browser, the page would stop as well.
  expect([previewPaneEmpty.hidden, previewPaneHint.hidden]).toEqual([false, true]);
  happen(page, 'onPreviewViewStatus', 'loaded');
  expect(previewPaneEmpty.hidden).toBe(true);

  page.stage.openInPreview('file:///p/one/cat.png');
  happen(page, 'onPreviewViewStatus', 'failed'); // the picture has been moved
  expect([page.stage.currentStageUrl(), previewPaneEmpty.hidden]).toEqual(['http://127.0.0.1:9/', true]);
});

test('disables the pane’s bar for a moment after the page has stopped', async () => {
  const { page } = createTestWorkbench({});
  await vi.waitFor(() => expect(page.el.previewPaneEmpty.hidden).toBe(true));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  happen(page, 'onPreviewViewStatus', 'stopped');
  expect(page.el.paneBar.inert).toBe(true);
  vi.advanceTimersByTime(2_000);
  expect(page.el.paneBar.inert).toBe(false);
});

test('reloads a server’s page after a change if the page has stopped', async () => {
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => ({ url: null, hasIndex: false }) });
  const { zolt } = page;
  page.stage.openInPreview('http://localhost:5/');
  happen(page, 'onPreviewViewStatus', 'stopped');
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(zolt.previewViewReload).toHaveBeenCalledWith('work'));
});

test('does not reload a game when its server saves a score, but does after a change by the agent', async () => {
  const answer: StaticPreviewReply = { url: 'http://127.0.0.1:9/', hasIndex: true };
  const { page } = createTestWorkbench({ ensureStaticPreview: vi.fn(async () => answer) });
  const { zolt, stage } = page;
  happen(page, 'onBackgroundShellsChanged', [shell]);
  stage.resetForFolder(); // the server was already running
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(zolt.previewViewReload).toHaveBeenCalledWith('work'));
  vi.mocked(zolt.ensureStaticPreview).mockClear();
  happen(page, 'onWorkspaceFilesChanged', 'data');
  await vi.waitFor(() => expect(zolt.ensureStaticPreview).toHaveBeenCalled());
  expect(zolt.previewViewReload).toHaveBeenCalledTimes(1);
  stage.followNextChange();
  happen(page, 'onWorkspaceFilesChanged', 'data');
  await vi.waitFor(() => expect(zolt.previewViewReload).toHaveBeenCalledTimes(2));
});

test('reloads a server’s page after a change by the agent, unless the server updates the page itself', async () => {
  const answer: StaticPreviewReply = { url: 'http://127.0.0.1:9/', hasIndex: false };
  const { page } = createTestWorkbench({ ensureStaticPreview: vi.fn(async () => answer) });
  const { zolt, stage } = page;
  happen(page, 'onBackgroundShellsChanged', [shell]);
  const reloadsAfterChange = async () => {
    vi.mocked(zolt.ensureStaticPreview).mockClear();
    happen(page, 'onWorkspaceFilesChanged', undefined);
    await vi.waitFor(() => expect(zolt.ensureStaticPreview).toHaveBeenCalled());
    return vi.mocked(zolt.previewViewReload).mock.calls.length;
  };
  stage.followNextChange();
  expect(await reloadsAfterChange()).toBe(1);
  stage.refreshPreviewAfterTurn(); // the server may have restarted only after the first reload
  await vi.waitFor(() => expect(zolt.previewViewReload).toHaveBeenCalledTimes(2));
  answer.isServerLive = true; // applies from the next change on
  expect(await reloadsAfterChange()).toBe(2); // the server may have written the file itself
  stage.followNextChange();
  expect(await reloadsAfterChange()).toBe(2);
});

test('shows a failed page again with the next server, and retries if a server prints no URL', async () => {
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => ({ url: null, hasIndex: false }) });
  const { previewUrl: _, ...silent } = shell;
  happen(page, 'onBackgroundShellsChanged', [shell]);
  happen(page, 'onPreviewViewStatus', 'failed');
  happen(page, 'onBackgroundShellsChanged', []);
  happen(page, 'onBackgroundShellsChanged', [shell]);
  expect(page.el.previewPaneEmpty.hidden).toBe(true);
  happen(page, 'onBackgroundShellsChanged', [silent]);
  happen(page, 'onPreviewOpen', { url: 'http://localhost:6/' });
  happen(page, 'onPreviewViewStatus', 'failed');
  await vi.waitFor(() => expect(page.zolt.previewViewReload).toHaveBeenCalledWith('work'));
});

test('retries a page whose server restarts, and stops that server and not the one for data', async () => {
  const devUrl = 'http://127.0.0.1:7/';
  const { page } = createTestWorkbench({
    ensureStaticPreview: async () => ({ url: null, hasIndex: false, isServerLive: true, devUrl }),
  });
  const { zolt, el } = page;
  happen(page, 'onBackgroundShellsChanged', [{ ...shell, serves: 'data' }]);
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe(devUrl));
  happen(page, 'onPreviewViewStatus', 'failed');
  await vi.waitFor(() => expect(zolt.previewViewReload).toHaveBeenCalledWith('work'));
  happen(page, 'onPreviewViewStatus', 'loaded');
  el.paneStopServer.click();
  expect(zolt.stopDevPreview).toHaveBeenCalled();
  expect(zolt.killBackgroundShell).not.toHaveBeenCalled();
  expect(el.previewPaneEmpty.hidden).toBe(false);
});

test('the server that the student has started can be stopped while another page shows', async () => {
  const devUrl = 'http://127.0.0.1:7/';
  const { page } = createTestWorkbench({
    ensureStaticPreview: async () => ({ url: null, hasIndex: false, devUrl }),
  });
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe(devUrl));
  page.stage.openInPreview('http://127.0.0.1:9/maze.html');
  expect(page.el.paneStopServer.hidden).toBe(false);
  page.el.paneStopServer.click();
  expect(page.zolt.stopDevPreview).toHaveBeenCalled();
});

test('does not interrupt a game at the end of a turn if the page is up to date', async () => {
  const { page } = createTestWorkbench({});
  const reload = page.zolt.previewViewReload;
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe('http://127.0.0.1:9/'));
  page.stage.refreshPreviewAfterTurn(); // no change was reported yet
  await vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(1));
  happen(page, 'onWorkspaceFilesChanged', 'data');
  await vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(2));
  page.stage.refreshPreviewAfterTurn();
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(reload).toHaveBeenCalledTimes(2);
  // The page may have loaded before its server was ready.
  happen(page, 'onBackgroundShellsChanged', [{ ...shell, serves: 'data' }]);
  page.stage.refreshPreviewAfterTurn();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(3));
});

test('closes the pane for a folder without a page, and opens it for the first page', async () => {
  const answer: StaticPreviewReply = { url: 'http://127.0.0.1:9/', hasIndex: false };
  const { page } = createTestWorkbench({ ensureStaticPreview: vi.fn(async () => answer) });
  await vi.waitFor(() => expect(page.pane.isOpen).toBe(false));
  answer.hasIndex = true;
  happen(page, 'onWorkspaceFilesChanged', undefined);
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(page.pane.isOpen).toBe(true));
  expect(page.zolt.ensureStaticPreview).toHaveBeenCalledTimes(2);
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(page.zolt.previewViewReload).toHaveBeenCalledTimes(1));
});

test('shows an empty stage when the opened page was deleted, and the page when it returns', async () => {
  const noStartPage: StaticPreviewReply = { url: 'http://127.0.0.1:9/', hasIndex: false };
  let answer = noStartPage;
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => answer });
  const { previewPaneEmpty, previewEmptyText } = page.el;
  await vi.waitFor(() => expect(page.pane.isOpen).toBe(false));
  await page.stage.openHtmlInPreview('maze.html');
  expect(previewPaneEmpty.hidden).toBe(true);
  answer = { ...noStartPage, isGone: true };
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(previewPaneEmpty.hidden).toBe(false));
  expect(previewEmptyText.textContent).toMatch(/^Your work will show up here/);
  answer = noStartPage;
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe('http://127.0.0.1:9/maze.html'));
});

test('keeps an empty pane open beside a mission', async () => {
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => ({ url: null, hasIndex: false }) });
  Object.assign(page.learning, { isMissionShown: true });
  await vi.waitFor(() => expect(page.el.previewEmptyText.textContent).toMatch(/^Your work/));
  await nextFrames();
  expect(page.pane.isOpen).toBe(true);
});

test('keeps the preview up to date while the student has closed the pane', async () => {
  const answer: StaticPreviewReply = { url: 'http://127.0.0.1:9/', hasIndex: false };
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => answer });
  await vi.waitFor(() => expect(page.pane.isOpen).toBe(false));
  page.el.paneToggle.click();
  page.el.paneClose.click();
  answer.hasIndex = true;
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe(answer.url));
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(page.zolt.previewViewReload).toHaveBeenCalled());
  expect(page.pane.isOpen).toBe(false);
});

test('explains why a project’s server did not start, and lets the student start it again', async () => {
  const answer: DevPreviewReply = { url: null, error: 'npm ERR!', failure: { code: 'packagesMissing' } };
  const pages: StaticPreviewReply = { url: null, hasIndex: false };
  const { page } = createTestWorkbench({
    ensureStaticPreview: async () => pages,
    ensureDevPreview: async () => answer,
    isDevPreviewConfined: async () => false,
  });
  await vi.waitFor(() => expect(page.pane.isOpen).toBe(false));
  page.el.paneToggle.click();
  expect([page.el.previewStart.hidden, page.el.previewEmptyText.textContent]).toEqual([
    true,
    'Your work will show up here once it is ready.',
  ]);
  pages.hasServerScript = true;
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(page.el.previewStartNote.hidden).toBe(false));
  expect(page.el.previewStart.textContent).toBe('Start dev server');
  page.el.previewStart.click();
  expect(page.el.previewEmptyText.textContent).toMatch(/^Starting/);
  expect(page.el.previewStartNote.hidden).toBe(true);
  await vi.waitFor(() =>
    expect(page.el.previewEmptyText.textContent).toMatch(/^Something this project needs/),
  );
  expect(page.el.previewStart.textContent).toBe('Restart dev server');

  answer.url = 'http://127.0.0.1:7/';
  page.el.previewStart.click();
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe(answer.url));
  happen(page, 'onPreviewViewStatus', 'failed'); // the server has exited by itself
  expect([page.el.previewStart.hidden, page.el.previewStart.textContent]).toEqual([
    false,
    'Restart dev server',
  ]);
  page.el.previewStart.click();
  await vi.waitFor(() => expect(page.el.previewPaneEmpty.hidden).toBe(true));

  page.stage.resetForFolder();
  expect(page.stage.currentStageUrl()).toBe(undefined);
  pages.devUrl = answer.url;
  page.stage.resetForFolder();
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe(answer.url)); // the server has kept running
  happen(page, 'onPreviewOpen', { url: `${answer.url}level2` });
  happen(page, 'onBackgroundShellsChanged', [shell]); // this server may provide only data
  expect(page.stage.currentStageUrl()).toBe(`${answer.url}level2`);
  delete pages.devUrl;
  happen(page, 'onBackgroundShellsChanged', []);
  // The dev server was stopped for the agent's server.
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe(undefined));
});

test('ignores a late answer about the previous folder, and does not wait for it', async () => {
  const answers: ((reply: StaticPreviewReply) => void)[] = [];
  const { page } = createTestWorkbench({
    ensureStaticPreview: () => new Promise((resolve) => answers.push(resolve)),
  });
  expect(answers).toHaveLength(1);
  page.stage.resetForFolder();
  answers[1]?.({ url: 'http://127.0.0.1:2/', hasIndex: true });
  await vi.waitFor(() => expect(page.stage.currentStageUrl()).toBe('http://127.0.0.1:2/'));
  answers[0]?.({ url: 'http://127.0.0.1:1/', hasIndex: true });
  await nextFrames();
  expect(page.stage.currentStageUrl()).toBe('http://127.0.0.1:2/');
});

test('a file that the app writes itself does not reload the page, but the next change does', async () => {
  const { page } = createTestWorkbench({});
  await vi.waitFor(() => expect(page.zolt.previewViewShow).toHaveBeenCalled());
  vi.useFakeTimers();
  try {
    page.stage.ignoreNextChange();
    vi.setSystemTime(0); // the system may correct its clock
    happen(page, 'onWorkspaceFilesChanged', undefined);
    vi.advanceTimersByTime(1_499);
    expect(page.zolt.previewViewReload).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    happen(page, 'onWorkspaceFilesChanged', undefined);
    vi.advanceTimersByTime(300);
    expect(page.zolt.previewViewReload).toHaveBeenCalledTimes(1);

    page.stage.ignoreNextChange();
    for (const reloads of [1, 2]) {
      happen(page, 'onWorkspaceFilesChanged', undefined);
      vi.advanceTimersByTime(300);
      expect(page.zolt.previewViewReload).toHaveBeenCalledTimes(reloads);
    }
  } finally {
    vi.useRealTimers();
  }
});

test('shows the picked element in the composer', () => {
  const { page } = createTestWorkbench({});
  const { el, zolt } = page;
  document.getElementById('pane-tab-files')?.click();
  el.panePick.click();
  expect([page.pane.activeTab, el.panePickHint.hidden]).toEqual(['work', false]);
  expect(vi.mocked(zolt.previewPickToggle).mock.calls).toEqual([[true]]);

  happen(page, 'onPreviewElementPicked', { selector: '#start', tag: 'button' });
  expect([el.pickedChip.hidden, el.pickedChipLabel.textContent]).toEqual([false, '#start']);
  expect(document.activeElement).toBe(el.input);
  el.pickedChipClear.click();
  expect([el.pickedChip.hidden, page.picker.pickedElement]).toEqual([true, undefined]);
});
