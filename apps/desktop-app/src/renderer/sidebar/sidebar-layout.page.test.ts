import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page as browserPage } from 'vitest/browser';
import '../styles/index.css';
import { createTestPage, happen, install } from '../testing/test-page';
import { createTestWorkbench } from '../testing/test-workbench';

beforeEach(() => localStorage.clear());
afterEach(() => vi.unstubAllGlobals());

const isCollapsed = () => document.body.classList.contains('sidebar-collapsed');

function resizeTo(width: number) {
  vi.stubGlobal('innerWidth', width);
  dispatchEvent(new Event('resize'));
}

test('a narrow window closes the sidebar and a wide one opens it, until the student chooses', () => {
  vi.stubGlobal('innerWidth', 999);
  const page = createTestPage();
  install(page, 'sidebarLayout');
  expect(isCollapsed()).toBe(true);
  resizeTo(1000);
  expect(isCollapsed()).toBe(false);
  expect(localStorage.getItem('zolt-sidebar-collapsed')).toBeNull();

  page.el.sidebarToggle.click();
  expect([isCollapsed(), page.el.sidebarToggle.ariaExpanded]).toEqual([true, 'false']);
  resizeTo(1200);
  expect(isCollapsed()).toBe(true);
  page.el.sidebarToggle.click();
  resizeTo(700);
  expect(isCollapsed()).toBe(false);
  expect(localStorage.getItem('zolt-sidebar-collapsed')).toBe('0');
});

test('the sidebar closes for a mission, and opens again afterwards if there is room', () => {
  vi.stubGlobal('innerWidth', 1200);
  const learning = { isMissionShown: true };
  const page = createTestPage({ learning });
  install(page, 'sidebarLayout');
  page.tell('missionShownChanged');
  expect(isCollapsed()).toBe(true);
  resizeTo(900);
  Object.assign(learning, { isMissionShown: false });
  page.tell('missionShownChanged');
  expect(isCollapsed()).toBe(true);
  resizeTo(1200);
  expect(isCollapsed()).toBe(false);
});

test('the sidebar closes for a page beside the chat and opens again afterwards, unless the student opens it', async () => {
  await browserPage.viewport(1100, 760);
  const { page } = createTestWorkbench({ ensureStaticPreview: async () => ({ url: null, hasIndex: false }) });
  const { chatScreen, sidebar, sidebarSplitter, sidebarToggle, newConversationBtn } = page.el;
  const { paneToggle, chatColumn, previewPane } = page.el;
  chatScreen.style.width = '100%';
  sidebar.hidden = sidebarSplitter.hidden = false;
  for (const name of ['sidebarLayout', 'sidebar'] as const) install(page, name);
  const shows = async (...expected: HTMLElement[]) => {
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))); // lets the resize observer run
    const columns = [sidebar, chatColumn, previewPane];
    expect(columns.filter((column) => column.checkVisibility())).toEqual(expected);
  };
  await shows(sidebar, chatColumn);
  page.el.userTrigger.focus();
  happen(page, 'onPreviewOpen', { url: 'http://localhost:5/' });
  await shows(chatColumn, previewPane);
  expect(document.activeElement).toBe(sidebarToggle);
  await browserPage.viewport(1125, 760);
  await shows(sidebar, chatColumn, previewPane);
  await browserPage.viewport(1124, 760);
  await shows(chatColumn, previewPane);
  paneToggle.click();
  await shows(sidebar, chatColumn);
  paneToggle.click();
  await shows(chatColumn, previewPane);
  sidebarToggle.click();
  await shows(sidebar, chatColumn);
  paneToggle.click();
  await shows(sidebar, previewPane);
  newConversationBtn.click();
  await shows(chatColumn, previewPane);
  paneToggle.click();
  await shows(sidebar, chatColumn);
});

test('the sidebar overlays the chat at a large zoom, and a long project name does not squeeze the header', async () => {
  await browserPage.viewport(550, 380);
  const page = createTestPage();
  const { chatScreen, sidebar, chatColumn, activeProject, sidebarToggle } = page.el;
  chatScreen.hidden = false;
  install(page, 'sidebarLayout');
  if (isCollapsed()) sidebarToggle.click();
  expect(sidebar.getBoundingClientRect().width).toBe(264);
  expect(chatColumn.getBoundingClientRect().width).toBe(550);

  await browserPage.viewport(720, 480);
  activeProject.innerHTML = `<span class="row-title">${'The Number Trap Notebook '.repeat(3)}</span>`;
  const wayBack = document.getElementById('lobby-trigger') as HTMLElement;
  wayBack.hidden = false;
  wayBack.textContent = 'Academy of makers';
  expect(wayBack.getBoundingClientRect().height).toBe(32);
});

test.each([
  [undefined, 1000, 264],
  ['150', 1000, 264],
  ['wide', 1000, 264],
  ['600', 1400, 520],
  ['600', 700, 350],
  ['300', 380, 200],
])('validates and limits a stored width of %s in a window of %i px', (stored, windowWidth, expected) => {
  if (stored) localStorage.setItem('zolt-sidebar-width', stored);
  vi.stubGlobal('innerWidth', windowWidth);
  const page = createTestPage();
  install(page, 'sidebarLayout');
  expect(page.el.sidebar.style.width).toBe(`${expected}px`);
});
