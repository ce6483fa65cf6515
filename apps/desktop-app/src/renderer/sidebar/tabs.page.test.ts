import { expect, test, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

test('Ctrl+Tab goes round the tabs, but not behind a dialog', () => {
  const conversation = { activeClientId: 'a' };
  const cachedConversations = ['a', 'b', 'c'].map((id) => ({
    clientId: id,
    serverId: id,
    title: id,
    lastSeenAt: '',
  }));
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
    return dispatchEvent(new KeyboardEvent('keydown', init)) ? 'left alone' : conversation.activeClientId;
  };

  tabs.renderConversationTabs();
  expect(press()).toBe('left alone');
  for (const clientId of ['b', 'c']) void openConversationWhereItLives({ clientId });
  document.querySelector('dialog')?.showModal();
  expect(press()).toBe('left alone');
  document.querySelector('dialog')?.close();
  expect([press(), press(true), press(true)]).toEqual(['a', 'c', 'b']);
});
