/*
 * Runs the tab strip in a real page with stubbed conversation data. The stubs stand in for the
 * sidebar: opening a conversation sets activeClientId and redraws the strip, which is how a tab
 * gets added. The first test drives the keyboard shortcut, the second checks scrolling after a
 * resize.
 */
import { expect, test, vi } from 'vitest';
import '../styles/index.css';
import { createTestPage, install } from '../testing/test-page';

test('Ctrl+Tab cycles through the tabs, but not behind a dialog or the lobby', () => {
  const conversation = { activeClientId: 'a' };
  const cachedConversations = ['a', 'b', 'c'].map((id) => ({
    clientId: id,
    serverId: id,
    title: id,
    lastSeenAt: '',
  }));
  // The body has no await, so the new activeClientId is set before the call returns. That lets
  // press() read it straight after the key event.
  const openConversationWhereItLives = vi.fn(async ({ clientId }: { clientId: string }) => {
    conversation.activeClientId = clientId;
    tabs.renderConversationTabs();
    return true;
  });
  const page = createTestPage({
    conversation,
    sidebar: { cachedConversations, openConversationWhereItLives, titleOf: (row) => row?.title ?? '' },
  });
  const tabs = install(page, 'tabs');
  const press = (shiftKey = false) => {
    const init = { key: 'Tab', ctrlKey: true, shiftKey, cancelable: true };
    // dispatchEvent returns false once a listener has called preventDefault, so true means that
    // the shortcut ignored the key.
    return dispatchEvent(new KeyboardEvent('keydown', init)) ? 'left alone' : conversation.activeClientId;
  };

  tabs.renderConversationTabs();
  expect(press()).toBe('left alone');
  for (const clientId of ['b', 'c']) void openConversationWhereItLives({ clientId });
  document.querySelector('dialog')?.showModal();
  expect(press()).toBe('left alone');
  document.querySelector('dialog')?.close();
  page.el.lobbyScreen.hidden = false;
  expect(press()).toBe('left alone');
  page.el.lobbyScreen.hidden = true;
  // The open tab is c, the last of three: forward wraps to a, and the two backward steps give c
  // and then b.
  expect([press(), press(true), press(true)]).toEqual(['a', 'c', 'b']);
});

test('the open tab stays visible when the window gets narrower', async () => {
  const ids = Array.from({ length: 12 }, (_, index) => `conversation ${index}`);
  const conversation = { activeClientId: '' };
  const cachedConversations = ids.map((id) => ({ clientId: id, serverId: id, title: id, lastSeenAt: '' }));
  const sidebar = { cachedConversations, titleOf: () => 'A conversation about mazes' };
  const page = createTestPage({ conversation, sidebar });
  page.el.chatScreen.hidden = false;
  page.el.chatColumn.style.cssText = 'flex: none; width: 900px';
  const tabs = install(page, 'tabs');
  // Opens all twelve and then the sixth again, so that the open tab lies in the middle of the
  // strip.
  for (const id of [...ids, ids[5] ?? '']) {
    conversation.activeClientId = id;
    tabs.renderConversationTabs();
  }
  page.el.chatColumn.style.width = '400px';
  // A ResizeObserver reports after layout, so the scroll position has to be polled.
  await vi.waitFor(() => {
    const strip = page.el.convTabs.getBoundingClientRect();
    const open = page.el.convTabs.querySelector('.conv-tab:has([aria-current])')?.getBoundingClientRect();
    const isInSight = open && open.left >= strip.left && open.right <= strip.right;
    expect([strip.width, isInSight]).toEqual([400, true]);
  });
});
