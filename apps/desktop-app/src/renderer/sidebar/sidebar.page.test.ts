import { failureError } from '@zolt/agent-protocol/failures';
import type {
  ConversationRow,
  HydratedHistoryPayload,
  StreamEventPayload,
} from '@zolt/agent-runtime/protocol/chat';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createTestPage, happen, install } from '../testing/test-page';

const IDS = ['a', 'b', 'c'];

const historyOf = (conversationId: string): HydratedHistoryPayload => ({
  conversationId,
  title: conversationId.toUpperCase(),
  streamId: `s-${conversationId}`,
  messages: [{ role: 'user', text: `in ${conversationId}`, toolCalls: [] }],
});

const delta = (conversationId: string, sequence: number): StreamEventPayload => ({
  conversationId,
  streamId: `s-${conversationId}`,
  sequence,
  event: { type: 'assistant_text_delta', turnId: 't', text: `${sequence}` },
});

/**
 * Sets up a page with three conversations, of which "a" is open. The test answers switches and deletions through
 * `asked`.
 */
async function setUp() {
  const rows = IDS.map(
    (clientId): ConversationRow => ({
      clientId,
      serverId: clientId,
      title: clientId.toUpperCase(),
      lastSeenAt: new Date().toISOString(),
    }),
  );
  const asked = { switch: [] as Answer<HydratedHistoryPayload>[], delete: [] as Answer<Deletion>[] };
  const page = createTestPage({
    zolt: {
      getAuthState: async () => ({ signedIn: true, source: 'dev' }),
      getHydratedHistory: vi.fn(async () => historyOf('a')),
      listConversations: vi.fn(async () => [...rows]),
      switchConversation: vi.fn(() => ask(asked.switch)),
      newConversation: async () => ({ conversationId: 'new', title: '새 대화', messages: [] }),
      deleteConversation: () => ask(asked.delete),
    },
  });
  for (const name of ['column', 'history', 'header', 'navigation', 'sidebar', 'tabs', 'composer'] as const) {
    install(page, name);
  }
  const conversation = install(page, 'conversation');
  install(page, 'view');
  install(page, 'screen');
  await install(page, 'session').main();
  await vi.waitFor(() => expect(page.el.conversationList.querySelectorAll('li')).toHaveLength(3));

  const buttons = (selector: string) => [...document.querySelectorAll<HTMLButtonElement>(selector)];
  return {
    page,
    conversation,
    rows,
    asked,
    drawnEvents: () => vi.mocked(page.turn.handleStreamEvent).mock.calls.map(([event]) => event.sequence),
    open: (id: string) => buttons('.conversation-row .list-row')[IDS.indexOf(id)]?.click(),
    remove: (id: string) => buttons('.conversation-row .row-end')[IDS.indexOf(id)],
    column: () => [...page.el.messages.querySelectorAll('.message')].map(({ textContent }) => textContent),
    tabs: () => buttons('.conv-tab .tab').map((tab) => tab.textContent + (tab.ariaCurrent ? '*' : '')),
    closeTab: (title: string) =>
      buttons('.conv-tab .row-end')
        .find(({ ariaLabel }) => ariaLabel?.endsWith(title))
        ?.click(),
  };
}

interface Answer<T> {
  resolve(value: T): void;
  reject(error: Error): void;
}
type Deletion = { status: 'cancelled' | 'deleted'; history?: HydratedHistoryPayload };

const ask = <T>(list: Answer<T>[]) => new Promise<T>((resolve, reject) => list.push({ resolve, reject }));

test('a click opens a conversation, and of two clicks only the last one counts', async () => {
  const { page, conversation, asked, open, column, tabs } = await setUp();
  page.el.input.value = 'half a thought';
  open('b');
  open('c');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(1));
  expect(page.el.send.disabled).toBe(true);
  happen(page, 'onStreamEvent', delta('c', 1));
  asked.switch[0]?.resolve(historyOf('c'));
  await vi.waitFor(() => expect(column()).toEqual(['in c']));
  expect([conversation.activeClientId, page.el.convTitle.textContent, page.el.input.value]).toEqual([
    'c',
    'C',
    '',
  ]);
  expect(page.turn.handleStreamEvent).toHaveBeenCalledTimes(1); // the event was held until the history was there
  expect(tabs()).toEqual(['A', 'C*']);
});

test('after a failed switch, the page says why and shows the conversation that is really open', async () => {
  const { page, asked, open, column } = await setUp();
  const card = page.column.element?.appendChild(document.createElement('input'));
  open('b');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(1));
  open('c');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(2));
  asked.switch[1]?.reject(failureError('conversation_not_found', 'chatNotLoaded'));
  asked.switch[0]?.reject(new Error('conversation_switch_superseded'));
  const line = /^Failed to switch chat: This chat can't be loaded/;
  await vi.waitFor(() => expect(page.el.messages.querySelector('.error-line')?.textContent).toMatch(line));
  expect([column(), card?.isConnected]).toEqual([['in a'], true]);
  expect(page.view.initialHydrationReady).toBe(true);

  open('b');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(3));
  open('c');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(4));
  vi.mocked(page.zolt.getHydratedHistory).mockResolvedValue(historyOf('b'));
  asked.switch[3]?.reject(failureError('conversation_not_found', 'chatNotLoaded'));
  asked.switch[2]?.resolve(historyOf('b'));
  await vi.waitFor(() => expect(column()).toEqual(['in b']));
  expect(page.el.messages.querySelector('.error-line')?.textContent).toMatch(line);
});

test('a cancelled deletion changes nothing, and a running answer continues', async () => {
  const { page, asked, remove, drawnEvents } = await setUp();
  const card = page.el.messages.appendChild(document.createElement('input'));
  remove('a')?.click();
  await vi.waitFor(() => expect(asked.delete).toHaveLength(1));
  expect(remove('a')?.disabled).toBe(true);
  happen(page, 'onStreamEvent', delta('a', 1));
  expect(drawnEvents()).toEqual([]);
  asked.delete[0]?.resolve({ status: 'cancelled' });
  await vi.waitFor(() => expect(remove('a')?.disabled).toBe(false));
  expect(drawnEvents()).toEqual([1]);
  expect(card.isConnected).toBe(true);
  expect(page.zolt.getHydratedHistory).toHaveBeenCalledTimes(1);
});

test('the open conversation stays usable while another one is being deleted, even if that fails', async () => {
  const { page, asked, remove, drawnEvents, column } = await setUp();
  remove('b')?.click();
  await vi.waitFor(() => expect(asked.delete).toHaveLength(1));
  happen(page, 'onStreamEvent', delta('a', 1));
  expect([drawnEvents(), page.view.initialHydrationReady]).toEqual([[1], true]);
  asked.delete[0]?.reject(new Error('conversation_delete_failed'));
  await vi.waitFor(() => expect(page.el.messages.querySelector('.error-line')).toBeTruthy());
  expect([column(), remove('b')?.disabled]).toEqual([['in a'], false]);
});

test('the modules, such as a mission, are told when a conversation that is not open was deleted', async () => {
  const { page, asked, remove } = await setUp();
  const tell = vi.spyOn(page, 'tell');
  remove('b')?.click();
  await vi.waitFor(() => expect(asked.delete).toHaveLength(1));
  asked.delete[0]?.resolve({ status: 'deleted' });
  await vi.waitFor(() => expect(tell).toHaveBeenCalledWith('stayed'));
});

test('a loading conversation is marked, and a click on the open one cancels the switch', async () => {
  const { page, asked, open, column } = await setUp();
  const card = page.column.element?.appendChild(document.createElement('input'));
  const marked = () => page.el.conversationList.querySelector('[aria-busy]')?.textContent;
  open('b');
  expect(marked()).toBe('B');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(1));
  open('a');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(2));
  asked.switch[0]?.reject(new Error('conversation_switch_superseded'));
  asked.switch[1]?.resolve(historyOf('a'));
  await vi.waitFor(() => expect(marked()).toBeUndefined());
  expect([column(), card?.isConnected, page.view.initialHydrationReady]).toEqual([['in a'], true, true]);
});

test('the focus keeps its place when the list or the tabs are rendered again', async () => {
  const { page, rows, asked, open, remove, tabs } = await setUp();
  const titleInFocus = () => (document.activeElement as HTMLElement).title;
  remove('b')?.focus();
  remove('b')?.click();
  expect(titleInFocus()).toBe('B');
  await vi.waitFor(() => expect(asked.delete).toHaveLength(1));
  rows.splice(1, 1);
  asked.delete[0]?.resolve({ status: 'deleted' });
  await vi.waitFor(() => expect(remove('c')).toBeUndefined());
  expect(titleInFocus()).toBe('C');

  open('b'); // clicks the second row, which is now "C"
  await vi.waitFor(() => expect(asked.switch).toHaveLength(1));
  asked.switch[0]?.resolve(historyOf('c'));
  await vi.waitFor(() => expect(tabs()).toEqual(['A', 'C*']));
  page.el.convTabs.querySelector('button')?.focus();
  await page.sidebar.loadConversationList();
  expect(page.el.convTabs.contains(document.activeElement)).toBe(true);
  expect(titleInFocus()).toBe('A');
  page.el.convTabs.querySelector('button')?.click();
  expect(document.activeElement).toBe(page.el.input); // choosing a tab focuses the message box
});

test('a conversation that the main process has already opened is shown after a newer action was cancelled', async () => {
  const { page, asked, open, remove, column } = await setUp();
  open('b');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(1));
  remove('c')?.click();
  await vi.waitFor(() => expect(asked.delete).toHaveLength(1));
  vi.mocked(page.zolt.getHydratedHistory).mockResolvedValue(historyOf('b'));
  asked.switch[0]?.resolve(historyOf('b'));
  asked.delete[0]?.resolve({ status: 'cancelled' });
  await vi.waitFor(() => expect(column()).toEqual(['in b']));
  expect(page.el.conversationList.querySelector('[aria-current]')?.textContent).toBe('B');
});

test('deleting the open conversation shows the one that takes its place', async () => {
  const { page, rows, asked, remove, column } = await setUp();
  remove('a')?.click();
  await vi.waitFor(() => expect(asked.delete).toHaveLength(1));
  rows.shift();
  asked.delete[0]?.resolve({
    status: 'deleted',
    history: { conversationId: 'n', title: '새 대화', messages: [] },
  });
  await vi.waitFor(() => expect(page.el.conversationList.querySelectorAll('li')).toHaveLength(2));
  expect([column(), page.el.convTitle.textContent]).toEqual([[], 'New chat']);
});

test('closing the open conversation’s tab opens its neighbour, closing another tab opens nothing', async () => {
  const { page, asked, open, tabs, closeTab } = await setUp();
  for (const id of ['b', 'c']) {
    open(id);
    await vi.waitFor(() => expect(asked.switch).toHaveLength(1));
    asked.switch.pop()?.resolve(historyOf(id));
    await vi.waitFor(() => expect(page.conversation.activeClientId).toBe(id));
  }
  expect(tabs()).toEqual(['A', 'B', 'C*']);
  closeTab('C');
  await vi.waitFor(() => expect(asked.switch).toHaveLength(1));
  asked.switch.pop()?.resolve(historyOf('b'));
  await vi.waitFor(() => expect(tabs()).toEqual(['A', 'B*']));

  // A new conversation has no tab yet. So "B" is not the open tab, and closing it must not open another conversation.
  page.el.newConversationBtn.click();
  await vi.waitFor(() => expect(page.conversation.activeClientId).toBe('new'));
  page.el.input.value = 'a first thought';
  closeTab('B');
  expect([tabs(), page.el.convTabs.hidden, page.el.input.value]).toEqual([[], true, 'a first thought']);
  expect(asked.switch).toEqual([]);
});

test('a double click on a tab’s × closes only one tab, and the message box keeps the focus', async () => {
  const { page, asked, open, remove, tabs } = await setUp();
  for (const id of ['b', 'c']) {
    open(id);
    await vi.waitFor(() => expect(asked.switch).toHaveLength(1));
    asked.switch.pop()?.resolve(historyOf(id));
    await vi.waitFor(() => expect(page.conversation.activeClientId).toBe(id));
  }
  await userEvent.dblClick(page.el.convTabs.querySelector('.row-end') as Element);
  expect([tabs(), document.activeElement]).toEqual([['B', 'C*'], page.el.input]);
  await userEvent.click(remove('a') as Element);
  expect([asked.delete.length, document.activeElement]).toEqual([1, page.el.input]);
});

test('the heading shows the name from the list if the history has none', async () => {
  const { page } = await setUp();
  vi.mocked(page.zolt.getHydratedHistory).mockResolvedValue({ ...historyOf('a'), title: '' });
  await page.view.loadHydratedHistory();
  expect(page.el.convTitle.textContent).toBe('A');
});

test('the list shows when a turn ends and when another conversation asks a question', async () => {
  const { page, rows } = await setUp();
  const marks = () =>
    [...page.el.conversationList.querySelectorAll('[role="img"]')].map(({ ariaLabel }) => ariaLabel);
  const question = { conversationId: 'b', requestId: 'r' };
  const [own, other] = rows.splice(0, 2) as [ConversationRow, ConversationRow];
  rows.unshift({ ...own, running: true }, { ...other, running: true, awaiting: true });
  happen(page, 'onAskChoiceRequest', { ...question, questions: [] });
  await vi.waitFor(() => expect(marks()).toHaveLength(2));

  rows[0] = own;
  const event = { type: 'turn_completed', turnId: 't', stopReason: 'end_turn' } as const;
  happen(page, 'onStreamEvent', { ...delta('a', 1), event });
  await vi.waitFor(() => expect(marks()).toHaveLength(1));

  const count = () => page.el.conversationList.querySelectorAll('li').length;
  const before = count();
  rows.shift();
  await page.sidebar.loadConversationList();
  expect(count()).toBe(before - 1);
  rows.unshift(own); // a new conversation is listed after its first turn
  happen(page, 'onStreamEvent', { ...delta('a', 2), event });
  await vi.waitFor(() => expect(count()).toBe(before));
});

test('if the list cannot be loaded, the sidebar says so and tries again', async () => {
  const { page, rows } = await setUp();
  vi.useFakeTimers();
  vi.mocked(page.zolt.listConversations).mockRejectedValueOnce(new Error('offline'));
  await page.sidebar.loadConversationList();
  expect(page.el.conversationList.textContent).toMatch(/^Can't load your conversations right now/);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(page.el.conversationList.querySelectorAll('li')).toHaveLength(rows.length);
  vi.useRealTimers();
});
