import { beforeEach, expect, test } from 'vitest';
import { page as browserPage, userEvent } from 'vitest/browser';
import { install } from './testing/test-page';
import { createTestWorkbench } from './testing/test-workbench';

beforeEach(() => localStorage.clear());

test('each press of Escape closes what is nearest, and the last one stops the turn', async () => {
  await browserPage.viewport(600, 480);
  const { page } = createTestWorkbench({}, 600);
  const { el } = page;
  el.sidebar.hidden = false;
  Object.assign(page.screen, { shown: el.chatScreen });
  Object.assign(page.conversation, { inflight: true });
  for (const name of ['composer', 'sidebarLayout', 'userMenu', 'escapeKey'] as const) install(page, name);

  el.paneToggle.click();
  el.sidebarToggle.click();
  page.picker.togglePickMode();
  el.userTrigger.click();
  el.settingsDialog.showModal();
  const open = () =>
    Object.entries({
      dialog: el.settingsDialog.open,
      menu: !el.userPopover.hidden,
      picking: page.picker.isPicking,
      sidebar: page.sidebarLayout.coversChat,
      pane: page.pane.isOpen,
    }).flatMap(([name, isOpen]) => (isOpen ? [name] : []));
  const all = ['dialog', 'menu', 'picking', 'sidebar', 'pane'];
  for (const left of all.keys()) {
    expect(open()).toEqual(all.slice(left));
    await userEvent.keyboard('{Escape}');
  }
  expect(open()).toEqual([]);
  expect(page.queue.stopTurn).not.toHaveBeenCalled();

  const press = (type: string, init: KeyboardEventInit) =>
    el.input.dispatchEvent(new KeyboardEvent(type, { key: 'Escape', bubbles: true, ...init }));
  press('keydown', { isComposing: true });
  press('keydown', {}); // some systems send the key again after the composition
  press('keyup', {});
  expect(page.queue.stopTurn).not.toHaveBeenCalled();
  el.headerMore.focus();
  await userEvent.keyboard('{Escape}');
  expect(page.queue.stopTurn).toHaveBeenCalledOnce();
});

test('while the sidebar covers the chat, the Tab key stays in the sidebar', async () => {
  await browserPage.viewport(600, 480);
  const { page } = createTestWorkbench({}, 600);
  const { el } = page;
  el.sidebar.hidden = false;
  install(page, 'sidebarLayout');
  el.sidebarToggle.click();
  el.sidebarToggle.focus();
  const stops = new Set<Element | null>();
  for (let step = 0; step < 6; step++) {
    await userEvent.keyboard('{Tab}');
    stops.add(document.activeElement);
  }
  expect([...stops].some((stop) => el.chatMain.contains(stop))).toBe(false);
  expect(stops).toContain(el.userTrigger);
  el.chatMain.parentElement?.click();
  expect([page.sidebarLayout.coversChat, el.chatMain.inert]).toEqual([false, false]);
});
