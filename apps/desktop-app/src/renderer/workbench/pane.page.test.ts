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

test('a narrow workbench shows the pane only on request, and a wide one restores the student’s choice', async () => {
  const { page, resize } = createTestWorkbench({});
  const { previewPane, chatColumn, paneToggle } = page.el;
  const shown = () => [!chatColumn.hidden, !previewPane.hidden];
  await vi.waitFor(() => expect(shown()).toEqual([true, true]));

  resize(859);
  await vi.waitFor(() => expect(shown()).toEqual([true, false]));
  paneToggle.click();
  expect([...shown(), paneToggle.title]).toEqual([false, true, 'Back to the chat']);
  paneToggle.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true })); // the second click of a double click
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

test('a narrow workbench shows the chat again for another conversation or project, and for an error message', async () => {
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
    () => conversationList.querySelector<HTMLElement>('.list-row')?.click(), // the open conversation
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

test('the first server opens the pane, unless the student has closed the pane since the page was loaded', async () => {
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

test('arrow keys select the next visible tab, and a drawer covers the stage only in a narrow pane', async () => {
  const { page, resize } = createTestWorkbench({}, 1800);
  const tab = (name: string) => document.getElementById(`pane-tab-${name}`) as HTMLElement;
  const press = (key: string) => {
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    return document.activeElement;
  };
  tab('work').focus();
  expect(press('ArrowLeft')).toBe(tab('notes'));
  expect(press('ArrowRight')).toBe(tab('work'));
  expect(press('ArrowRight')).toBe(tab('files')); // skips the lesson, which is hidden
  await vi.waitFor(() => expect(page.zolt.previewViewShow).toHaveBeenCalled());
  expect(page.el.paneStage.hidden).toBe(false);
  resize(1300);
  await vi.waitFor(() => expect(page.el.paneStage.hidden).toBe(true));
  resize(1800);
  await vi.waitFor(() => expect(page.el.paneStage.hidden).toBe(false));
  expect(localStorage.getItem('zolt-pane-tab')).toBe('files');
});

test('arrow keys move the splitters between the columns', async () => {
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

test('dragging the splitter keeps the pane’s width within its limits', () => {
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

test('the menu lists the servers of the open project, and stops the one on the stage', async () => {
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
  happen(page, 'onBackgroundShellsChanged', []); // removes the chosen item, which had the focus
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect([page.el.paneMenu.hidden, document.activeElement]).toEqual([true, page.el.paneMore]);
});
