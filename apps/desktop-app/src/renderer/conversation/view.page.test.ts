import type { HydratedHistoryPayload, StreamEventPayload } from '@zolt/agent-runtime/protocol/chat';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createTestPage, happen, install } from '../testing/test-page';

const history = (more: Partial<HydratedHistoryPayload> = {}): HydratedHistoryPayload => ({
  conversationId: 'c1',
  title: 'Maze',
  messages: [],
  ...more,
});

const streamEvent = (sequence: number, more: Partial<StreamEventPayload> = {}): StreamEventPayload => ({
  conversationId: 'c1',
  streamId: 's1',
  sequence,
  event: { type: 'assistant_text_delta', turnId: 't1', text: `${sequence}` },
  ...more,
});

/** Sets up a page with a signed-in student. The test answers the history requests through `answers`, in any order. */
function setUp() {
  const answers: ((payload: HydratedHistoryPayload | null) => void)[] = [];
  const getHydratedHistory = vi.fn(
    () => new Promise<HydratedHistoryPayload | null>((resolve) => answers.push(resolve)),
  );
  const session = { signedIn: true };
  const page = createTestPage({ session, zolt: { getHydratedHistory } });
  const conversation = install(page, 'conversation');
  const view = install(page, 'view');
  const drawnEvents = () => vi.mocked(page.turn.handleStreamEvent).mock.calls.map(([event]) => event);
  return { page, session, conversation, view, answers, drawnEvents };
}

test('signing out clears the page, and drops pending requests and events', async () => {
  const { page, session, conversation, view, answers, drawnEvents } = setUp();
  const { signal } = view;
  const overtaken = view.loadHydratedHistory();
  conversation.setInflight(true);
  happen(page, 'onStreamEvent', streamEvent(1));
  session.signedIn = false;
  page.tell('signInChanged');
  answers[0]?.(history());
  expect([await overtaken, signal.aborted, conversation.inflight]).toEqual([false, true, false]);
  expect(vi.mocked(page.history.renderHistoryPayload).mock.calls).toEqual([[undefined]]);

  session.signedIn = true;
  page.tell('signInChanged');
  answers[1]?.(history());
  await vi.waitFor(() => expect(conversation.activeClientId).toBe('c1'));
  expect(drawnEvents()).toEqual([]);

  let keptFor: string | undefined;
  vi.mocked(page.composer.leaveDraft).mockImplementation(() => {
    keptFor = conversation.activeClientId;
  });
  session.signedIn = false;
  page.tell('signInChanged');
  expect(keptFor).toBe('c1');
});

test('when another project opens by itself, a message stays in its chat, but a first message moves along', () => {
  const { page } = setUp();
  page.tell('signInChanged');
  expect(page.composer.leaveDraft).not.toHaveBeenCalled();
  Object.assign(page.column, { element: page.el.messages });
  page.tell('signInChanged');
  expect(page.composer.leaveDraft).toHaveBeenCalled();
});

test('only the newer of two history requests is rendered, whichever is answered last', async () => {
  const { page, conversation, view, answers } = setUp();
  const older = view.loadHydratedHistory();
  const newer = view.loadHydratedHistory();
  answers[1]?.(history({ conversationId: 'new' }));
  expect(await newer).toBe(true);
  answers[0]?.(history({ conversationId: 'old' }));
  expect(await older).toBe(false);
  expect(conversation.activeClientId).toBe('new');
  expect(page.history.renderHistoryPayload).toHaveBeenCalledTimes(1);
});

test.each<[string, Partial<HydratedHistoryPayload>, string[]]>([
  [
    'only later ones of the host in the history',
    { streamId: 's1', streamSequence: 2 },
    ['ui', 's1/3', 'other'],
  ],
  [
    'all of the host in the history, without a sequence number',
    { streamId: 's1' },
    ['ui', 's1/1', 's1/2', 's1/3', 'other'],
  ],
  ['all hosts, without a host in the history', {}, ['ui', 's1/1', 's1/2', 's1/3', 's2/4', 'other']],
])('held events are replayed in order: %s', async (_, cursor, expected) => {
  const { page, view, answers } = setUp();
  const seen: string[] = [];
  vi.mocked(page.turn.handleStreamEvent).mockImplementation(({ conversationId, streamId, sequence }) => {
    seen.push(conversationId === 'c1' ? `${streamId}/${sequence}` : 'other');
  });
  const loaded = view.loadHydratedHistory();
  view.dispatchUiEvent(() => seen.push('ui'));
  for (const sequence of [1, 2, 3]) happen(page, 'onStreamEvent', streamEvent(sequence));
  happen(page, 'onStreamEvent', streamEvent(4, { streamId: 's2' }));
  happen(page, 'onStreamEvent', streamEvent(1, { conversationId: 'c2', streamId: 's3' }));
  expect(seen).toEqual([]);
  answers[0]?.(history(cursor));
  await loaded;
  expect(seen).toEqual(expected);
});

test('a page that is loaded during an answer renders each event once', async () => {
  const { page, view, answers, drawnEvents } = setUp();
  const loaded = view.loadHydratedHistory();
  happen(page, 'onStreamEvent', streamEvent(5));
  happen(page, 'onStreamEvent', streamEvent(6));
  answers[0]?.(
    history({ streamId: 's1', streamSequence: 2, laterEvents: [3, 4, 5].map((n) => streamEvent(n)) }),
  );
  await loaded;
  // Events from before the reload may arrive last.
  for (const sequence of [2, 3, 4, 5, 6, 7]) happen(page, 'onStreamEvent', streamEvent(sequence));
  expect(drawnEvents().map(({ sequence }) => sequence)).toEqual([3, 4, 5, 6, 7]);
});

test('if one event cannot be rendered, the others still are', async () => {
  const reported = vi.fn();
  vi.stubGlobal('reportError', reported);
  const { page, view, answers, drawnEvents } = setUp();
  vi.mocked(page.turn.handleStreamEvent).mockImplementationOnce(() => {
    throw new Error('too much');
  });
  const loaded = view.loadHydratedHistory();
  for (const sequence of [1, 2]) happen(page, 'onStreamEvent', streamEvent(sequence));
  answers[0]?.(history());
  await loaded;
  expect(drawnEvents()).toHaveLength(2);
  expect(reported).toHaveBeenCalledTimes(1);
  vi.unstubAllGlobals();
});

test.each([
  [{ title: '새 대화' }, 'New chat'],
  [{ title: '', messages: [{ role: 'user' as const, text: 'Hi', toolCalls: [] }] }, 'Previous chat'],
])('a conversation without a name gets a title in the page’s language', async (given, title) => {
  const { page, view, answers } = setUp();
  const loaded = view.loadHydratedHistory();
  answers[0]?.(history(given));
  await loaded;
  expect(page.header.setTitle).toHaveBeenLastCalledWith(title);
});

test('the page stays usable after a failed history request', async () => {
  const { page, view } = setUp();
  vi.mocked(page.zolt.getHydratedHistory).mockRejectedValue(new Error('gone'));
  expect(await view.loadHydratedHistory()).toBe(true);
  expect(view.initialHydrationReady).toBe(true);
  expect(page.header.setTitle).toHaveBeenCalledWith('New chat');
});

test('the conversation of a new folder is shown, unless a newer navigation has begun', async () => {
  const { page, conversation, view, answers } = setUp();
  const first = view.beginConversationNavigation();
  const swapped = view.rehydrateAfterWorkspaceSwap();
  view.beginConversationNavigation();
  answers[0]?.(history());
  expect([await swapped, first.aborted]).toEqual([false, true]);
  expect(conversation.activeClientId).toBeUndefined();

  conversation.setInflight(true);
  const again = view.rehydrateAfterWorkspaceSwap();
  answers[1]?.(null);
  expect([await again, conversation.inflight]).toEqual([true, false]);
  expect(page.header.setTitle).toHaveBeenLastCalledWith('New chat');
});

test('a draft stays with its conversation after a move that the page did not start', async () => {
  const { page, view, answers } = setUp();
  install(page, 'composer');
  const show = async (answer: number, conversationId: string) => {
    answers[answer]?.(history({ conversationId }));
    await vi.waitFor(() => expect(view.initialHydrationReady).toBe(true));
    return page.el.input.value;
  };
  void view.loadHydratedHistory();
  await show(0, 'cats');
  page.el.input.value = 'Draw a cat';
  view.followAgent();
  expect(await show(1, 'dogs')).toBe('');
  view.followAgent();
  expect(await show(2, 'cats')).toBe('Draw a cat');
});

test('on focus, the window loads messages from other computers and keeps the draft', async () => {
  const { page, view, answers } = setUp();
  const { followConversation, getHydratedHistory } = page.zolt;
  install(page, 'composer');
  void view.loadHydratedHistory();
  answers[0]?.(history());
  await vi.waitFor(() => expect(view.initialHydrationReady).toBe(true));
  page.el.input.value = 'Draw a cat';
  dispatchEvent(new Event('focus'));
  await vi.waitFor(() => expect(followConversation).toHaveBeenCalled());
  expect(getHydratedHistory).toHaveBeenCalledTimes(1);

  vi.mocked(followConversation).mockResolvedValue(true);
  dispatchEvent(new Event('focus'));
  await vi.waitFor(() => expect(getHydratedHistory).toHaveBeenCalledTimes(2));
  answers[1]?.(history());
  await vi.waitFor(() => expect(page.history.renderHistoryPayload).toHaveBeenCalledTimes(2));
  expect(page.el.input.value).toBe('Draw a cat');
});

test('repeated focus events check for messages at most twice a minute, and the last check is postponed', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { followConversation } = setUp().page.zolt;
  const looksAfter = async (seconds: number) => {
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    return vi.mocked(followConversation).mock.calls.length;
  };
  for (const looks of [1, 2, 2, 2]) {
    dispatchEvent(new Event('focus'));
    expect(await looksAfter(5)).toBe(looks);
  }
  expect([await looksAfter(39), await looksAfter(1), await looksAfter(600)]).toEqual([2, 3, 3]);
});

test('a prompt from the web appears only in its own conversation, and only once', async () => {
  const { page, conversation, view, answers } = setUp();
  const loaded = view.loadHydratedHistory();
  answers[0]?.(history());
  await loaded;
  const prompt = { conversationId: 'c1', streamId: 's1', sequence: 1, text: 'here' };
  happen(page, 'onWebPrompt', { ...prompt, conversationId: 'c2', text: 'elsewhere' });
  happen(page, 'onWebPrompt', prompt);
  expect(vi.mocked(page.column.appendUserMessage).mock.calls).toEqual([['here']]);
  expect(page.turn.expectTurn).toHaveBeenCalledTimes(1);
  expect(conversation.inflight).toBe(true);

  const drawnAnew = view.loadHydratedHistory();
  happen(page, 'onWebPrompt', { ...prompt, sequence: 4 });
  happen(page, 'onWebPrompt', { ...prompt, sequence: 7, text: 'and here' });
  answers[1]?.(history({ streamId: 's1', streamSequence: 6 }));
  await drawnAnew;
  expect(vi.mocked(page.column.appendUserMessage).mock.calls).toEqual([['here'], ['and here']]);
});
