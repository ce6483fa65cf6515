import type { BackgroundShellSummary } from '@zolt/agent-runtime/protocol/app';
import { beforeEach, expect, test, vi } from 'vitest';
import { page as browserPage } from 'vitest/browser';
import { happen, install } from '../testing/test-page';
import { createTestWorkbench } from '../testing/test-workbench';

beforeEach(() => localStorage.clear());

const server = (id: string, previewUrl?: string): BackgroundShellSummary => ({
  id,
  command: `run ${id}`,
  status: 'running',
  startedAt: 0,
  workspaceRoot: '/p/one',
  ...(previewUrl && { previewUrl }),
});

test('a narrow workbench shows the chat, and the pane on request; a wide one gets back what the student chose', async () => {
  const { page, resize } = createTestWorkbench({});
  const { previewPane, chatColumn, paneToggle } = page.el;
  const shown = () => [!chatColumn.hidden, !previewPane.hidden];
  await vi.waitFor(() => expect(shown()).toEqual([true, true]));

  resize(859);
  await vi.waitFor(() => expect(shown()).toEqual([true, false]));
  paneToggle.click();
  expect([...shown(), paneToggle.title]).toEqual([false, true, 'Back to the chat']);
  paneToggle.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true })); // half of a double click
  expect(shown()).toEqual([false, true]);
  paneToggle.click();
  expect(shown()).toEqual([true, false]);
  expect(localStorage.getItem('zolt-preview-pane-open')).toBeNull();

  resize(860);
  await vi.waitFor(() => expect(shown()).toEqual([true, true]));
  page.el.paneClose.click();
  expect([...shown(), document.activeElement]).toEqual([true, false, paneToggle]);
  resize(700);
  resize(1400);
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  expect(shown()).toEqual([true, false]);
});

test('whoever goes to a chat or another project, or is told there what has failed, sees it, also where the pane had taken its room', async () => {
  const row = { clientId: 'c', serverId: 'c', title: 'Maze', lastSeenAt: new Date().toISOString() };
  const { page, place } = createTestWorkbench({ listConversations: async () => [row] }, 800);
  Object.assign(page.conversation, { activeClientId: 'c' });
  install(page, 'sidebar');
  install(page, 'column');
  await page.sidebar.loadConversationList();
  page.el.sidebar.hidden = false;
  const { chatColumn, paneToggle, newConversationBtn, conversationList } = page.el;
  const ways = [
    () => newConversationBtn.click(),
    () => conversationList.querySelector<HTMLElement>('.list-row')?.click(), // the one that is open
    () => page.column.appendErrorMessage('Publish failed'),
    () => {
      Object.assign(place, { folder: '/p/two' });
      page.tell('placeChanged');
    },
  ];
  page.tell('placeChanged');
  for (const go of ways) {
    paneToggle.click();
    expect(chatColumn.hidden).toBe(true);
    go();
    expect(chatColumn.hidden).toBe(false);
  }
});

test('the first server opens the pane, but not for good when the student has closed it', async () => {
  localStorage.setItem('zolt-preview-pane-open', '0');
  const { page, resize } = createTestWorkbench({});
  const { chatColumn } = page.el;
  const widthIsSeen = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  await widthIsSeen();
  expect(page.pane.isOpen).toBe(false);
  happen(page, 'onBackgroundShellsChanged', [server('a')]);
  expect([page.pane.isOpen, page.el.previewPill.textContent.trim()]).toEqual([true, 'Running']);
  resize(700);
  await widthIsSeen();
  expect([page.pane.isSinglePaneWidth(), chatColumn.hidden]).toEqual([true, false]);
  resize(1400);
  await widthIsSeen();
  expect(page.pane.isOpen).toBe(false);
  page.el.paneToggle.click();
  page.el.paneClose.click();
  happen(page, 'onBackgroundShellsChanged', []);
  happen(page, 'onBackgroundShellsChanged', [server('b')]);
  expect(page.pane.isOpen).toBe(false);
});

test('the arrow keys choose the next tab that shows, and the drawer makes room or takes it all', async () => {
  const { page, resize } = createTestWorkbench({}, 1800);
  const tab = (name: string) => document.getElementById(`pane-tab-${name}`) as HTMLElement;
  const press = (key: string) => {
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    return document.activeElement;
  };
  tab('work').focus();
  expect(press('ArrowLeft')).toBe(tab('notes'));
  expect(press('ArrowRight')).toBe(tab('work'));
  expect(press('ArrowRight')).toBe(tab('files')); // past the lesson, which there is none of
  await vi.waitFor(() => expect(page.zolt.previewViewShow).toHaveBeenCalled());
  expect(page.el.paneStage.hidden).toBe(false);
  resize(1300);
  await vi.waitFor(() => expect(page.el.paneStage.hidden).toBe(true));
  resize(1800);
  await vi.waitFor(() => expect(page.el.paneStage.hidden).toBe(false));
  expect(localStorage.getItem('zolt-pane-tab')).toBe('files');
});

test('the arrow keys move the lines between the columns', async () => {
  await browserPage.viewport(1400, 800);
  const { page } = createTestWorkbench({}, 1400);
  install(page, 'sidebarLayout');
  page.el.sidebar.hidden = false;
  page.el.sidebarSplitter.hidden = false;
  for (const splitter of [page.el.sidebarSplitter, page.el.previewSplitter]) {
    const place = () => Math.round(splitter.getBoundingClientRect().left);
    const before = place();
    splitter.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft' }));
    expect(place()).toBe(before - 16);
  }
  expect(localStorage.getItem('zolt-preview-pane-frac')).not.toBeNull();
});

test('dragging the line keeps the wish within its limits', () => {
  const { page } = createTestWorkbench({}, 1000);
  const splitter = page.el.previewSplitter;
  vi.spyOn(splitter, 'setPointerCapture').mockReturnValue();
  vi.spyOn(splitter, 'hasPointerCapture').mockReturnValue(true);
  const point = (type: string, clientX: number) =>
    splitter.dispatchEvent(new PointerEvent(type, { clientX, button: 0, pointerId: 1 }));
  point('pointerdown', 0);
  point('pointermove', page.el.workbench.getBoundingClientRect().left);
  point('lostpointercapture', 0);
  expect(page.el.previewPane.style.flex).toBe('0 0 57.5%');
  expect(localStorage.getItem('zolt-preview-pane-frac')).toBe('0.7200');
});

test('the menu offers the servers of the project to choose from, and stops the one on the stage', async () => {
  const { page } = createTestWorkbench({});
  const elsewhere = { ...server('d', 'http://localhost:4/'), workspaceRoot: '/p/two' };
  happen(page, 'onBackgroundShellsChanged', [elsewhere]);
  page.el.paneStopServer.click();
  expect(page.zolt.killBackgroundShell).not.toHaveBeenCalled();
  expect(page.el.previewMenu.hidden).toBe(true);
  happen(page, 'onBackgroundShellsChanged', [
    elsewhere,
    server('a'),
    server('c', 'http://localhost:3/'),
    { ...server('b', 'http://0.0.0.0:2/'), serves: 'page' },
  ]);
  expect([page.stage.currentStageUrl(), page.el.previewPill.textContent.trim()]).toEqual([
    'http://127.0.0.1:2/',
    'Previews 3',
  ]);
  page.el.paneMore.click();
  const items = [...page.el.paneServers.querySelectorAll('button')];
  expect(items.map(({ textContent, ariaChecked }) => [textContent, ariaChecked])).toEqual([
    ['run a', 'false'],
    ['localhost:3', 'false'],
    ['0.0.0.0:2', 'true'],
  ]);
  items[1]?.click();
  expect([page.stage.currentStageUrl(), page.el.paneMenu.hidden]).toEqual(['http://localhost:3/', true]);
  page.el.paneStopServer.click();
  expect(page.zolt.killBackgroundShell).toHaveBeenCalledWith('c');

  page.el.paneMore.click();
  happen(page, 'onBackgroundShellsChanged', []); // takes the chosen item away, and the focus with it
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect([page.el.paneMenu.hidden, document.activeElement]).toEqual([true, page.el.paneMore]);
});
