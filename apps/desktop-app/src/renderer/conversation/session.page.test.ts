/*
 * Checks how the session loads the open conversation, holds back events that arrive meanwhile, and
 * reacts to sign-in changes, navigation and the message queue. Each test gets a page from `setUp`,
 * sends in outside events with `happen`, and then looks at the page's elements and at the calls
 * its mocked parts received. A history request stays open until the test answers it, so a test
 * decides exactly what happens before, between and after the answers.
 */
import type { AuthState } from '@zolt/agent-runtime/protocol/app';
import type { HydratedHistoryPayload, StreamEventPayload } from '@zolt/agent-runtime/protocol/chat';
import { expect, test, vi } from 'vitest';
import { createTestPage, happen, install } from '../testing/test-page';

const SIGNED_IN: AuthState = { signedIn: true, source: 'dev' };
const SIGNED_OUT: AuthState = { signedIn: false, source: 'none' };
const APP_INFO = {
  version: '1.2.3',
  buildId: 'b',
  platform: 'linux',
  menusInPage: true,
  workspaceRoot: '/w',
  portalUrl: 'https://qarn.example/portal',
  appsHost: 'apps.example',
};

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

/** A session whose history answers are given by hand, in any order. */
function setUp() {
  // Holds one resolver per history request in the order of asking, so `answers[0]` belongs to the
  // first request even if `answers[1]` is called earlier. The tests call entries with `?.`, which
  // does nothing if that request has not been made yet.
  const answers: ((payload: HydratedHistoryPayload | null) => void)[] = [];
  const getHydratedHistory = vi.fn(
    () => new Promise<HydratedHistoryPayload | null>((resolve) => answers.push(resolve)),
  );
  const getAuthState = vi.fn(async () => SIGNED_IN);
  const page = createTestPage({
    zolt: { requestAppInfo: async () => APP_INFO, getAuthState, getHydratedHistory },
  });
  const session = install(page, 'session');
  const drawnEvents = () => vi.mocked(page.turn.handleStreamEvent).mock.calls.map(([event]) => event);
  return { page, session, answers, getAuthState, drawnEvents };
}

test('a start shows the open conversation and lets the student write', async () => {
  const { page, session, answers } = setUp();
  expect([page.el.signInScreen.hidden, page.el.chatScreen.hidden]).toEqual([true, true]);
  const started = session.main();
  // The history has been asked for but not answered here, so the next two checks see the state in
  // between: the chat is already visible while sending is still locked.
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  expect(page.el.chatScreen.hidden).toBe(false);
  expect(page.el.send.disabled).toBe(true);
  answers[0]?.(history());
  await started;
  expect(page.el.send.disabled).toBe(false);
  expect(session.activeClientId).toBe('c1');
  expect(page.header.setTitle).toHaveBeenLastCalledWith('Maze');
  expect(page.el.status.textContent).toBe('v1.2.3 · dev');
  expect([...document.body.classList]).toEqual(expect.arrayContaining(['platform-linux', 'menus-in-page']));
});

test('a sign-in change during the start wins over the state that was asked for', async () => {
  const { page, session, getAuthState } = setUp();
  // The placeholder only gives the variable a callable value. The promise executor below runs at
  // once, so `answer` is the real resolver before `main` starts.
  let answer = (_: AuthState) => {};
  getAuthState.mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const started = session.main();
  happen(page, 'onAuthStateChanged', SIGNED_OUT);
  answer(SIGNED_IN);
  await started;
  expect([page.el.signInScreen.hidden, page.el.chatScreen.hidden]).toEqual([false, true]);
});

test('signing out empties the page and drops what was still under way', async () => {
  const { page, session, answers, drawnEvents } = setUp();
  const overtaken = session.loadHydratedHistory();
  session.setInflight(true);
  happen(page, 'onStreamEvent', streamEvent(1));
  page.el.projectPickerDialog.showModal();
  happen(page, 'onAuthStateChanged', SIGNED_OUT);
  expect(page.el.projectPickerDialog.open).toBe(false);
  // Answers the request made before signing out. It has to resolve to false, and the only drawing
  // allowed is the one with `undefined`, which empties the page.
  answers[0]?.(history());
  expect(await overtaken).toBe(false);
  expect(session.inflight).toBe(false);
  expect(page.el.cancel.hidden).toBe(true);
  expect(page.composer.resetComposerForContextChange).toHaveBeenCalled();
  expect(vi.mocked(page.history.renderHistoryPayload).mock.calls).toEqual([[undefined]]);

  // Signing in again sends a second request, hence `answers[1]`. The event held before signing out
  // must not be replayed now, although it carries the same conversation id `c1`.
  happen(page, 'onAuthStateChanged', SIGNED_IN);
  answers[1]?.(history());
  await vi.waitFor(() => expect(session.activeClientId).toBe('c1'));
  expect(drawnEvents()).toEqual([]);
});

test('what the student is writing stays when their web page opens another conversation, and goes with them', () => {
  const { page } = setUp();
  install(page, 'composer');
  const textAfter = (state: AuthState) => {
    page.el.input.value = 'Make the cat';
    happen(page, 'onAuthStateChanged', state);
    return page.el.input.value;
  };
  // The states reach one page in this order. The first sign-in empties the input, a repeated one
  // keeps it, and signing out empties it again, which matches the two calls that clear the
  // attachments.
  expect([SIGNED_IN, SIGNED_IN, SIGNED_OUT].map(textAfter)).toEqual(['', 'Make the cat', '']);
  expect(page.attachments.clearAttachments).toHaveBeenCalledTimes(2);
});

test('of two history requests only the newer one is drawn, whichever answers last', async () => {
  const { page, session, answers } = setUp();
  const older = session.loadHydratedHistory();
  const newer = session.loadHydratedHistory();
  answers[1]?.(history({ conversationId: 'new' }));
  expect(await newer).toBe(true);
  // The older request is answered last and must not replace `new`. The single render call shows
  // that it was not drawn even briefly.
  answers[0]?.(history({ conversationId: 'old' }));
  expect(await older).toBe(false);
  expect(session.activeClientId).toBe('new');
  expect(page.history.renderHistoryPayload).toHaveBeenCalledTimes(1);
});

// Each row gives the history's cursor and what must be replayed from the same held events. With
// stream `s1` and sequence 2, the history already covers events 1 and 2, so only `s1/3` is left.
// Naming a stream also leaves out `s2/4`, which is replayed when no stream is named. The event of
// `c2` gets through in all three rows.
test.each<[string, Partial<HydratedHistoryPayload>, string[]]>([
  ['after the cursor of its stream', { streamId: 's1', streamSequence: 2 }, ['ui', 's1/3', 'other']],
  ['all of its stream without a cursor', { streamId: 's1' }, ['ui', 's1/1', 's1/2', 's1/3', 'other']],
  ['all of its conversation without a stream', {}, ['ui', 's1/1', 's1/2', 's1/3', 's2/4', 'other']],
])('held events are replayed in order: %s', async (_, cursor, expected) => {
  const { page, session, answers } = setUp();
  const seen: string[] = [];
  vi.mocked(page.turn.handleStreamEvent).mockImplementation(({ conversationId, streamId, sequence }) => {
    seen.push(conversationId === 'c1' ? `${streamId}/${sequence}` : 'other');
  });
  const loaded = session.loadHydratedHistory();
  session.dispatchUiEvent(() => seen.push('ui'));
  for (const sequence of [1, 2, 3]) happen(page, 'onStreamEvent', streamEvent(sequence));
  happen(page, 'onStreamEvent', streamEvent(4, { streamId: 's2' }));
  happen(page, 'onStreamEvent', streamEvent(1, { conversationId: 'c2', streamId: 's3' }));
  expect(seen).toEqual([]);
  answers[0]?.(history(cursor));
  await loaded;
  expect(seen).toEqual(expected);
});

test('a page loaded in the middle of an answer draws each event once, whenever it arrives', async () => {
  const { page, session, answers, drawnEvents } = setUp();
  const loaded = session.loadHydratedHistory();
  happen(page, 'onStreamEvent', streamEvent(5));
  happen(page, 'onStreamEvent', streamEvent(6));
  // The cursor covers the stream up to 2, and the history brings 3, 4 and 5 itself. Event 5 is
  // also among the held ones and must be drawn once, followed by the held 6. Of the events sent
  // afterwards, only 7 is new.
  answers[0]?.(
    history({ streamId: 's1', streamSequence: 2, laterEvents: [3, 4, 5].map((n) => streamEvent(n)) }),
  );
  await loaded;
  // Events from before the page was there may reach it last.
  for (const sequence of [2, 3, 4, 5, 6, 7]) happen(page, 'onStreamEvent', streamEvent(sequence));
  expect(drawnEvents().map(({ sequence }) => sequence)).toEqual([3, 4, 5, 6, 7]);
});

test('an event that cannot be drawn keeps no other from being drawn', async () => {
  const reported = vi.fn();
  vi.stubGlobal('reportError', reported);
  const { page, session, answers, drawnEvents } = setUp();
  // Only the first call throws, but the mock records it too. Two recorded calls therefore mean
  // that event 2 was still handed over after event 1 had failed.
  vi.mocked(page.turn.handleStreamEvent).mockImplementationOnce(() => {
    throw new Error('too much');
  });
  const loaded = session.loadHydratedHistory();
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
])('a conversation without a name of its own is called in the page’s language', async (given, title) => {
  const { page, session, answers } = setUp();
  const loaded = session.loadHydratedHistory();
  answers[0]?.(history(given));
  await loaded;
  expect(page.header.setTitle).toHaveBeenLastCalledWith(title);
});

test('a failed history request leaves a page that can be used', async () => {
  const { page, session } = setUp();
  vi.mocked(page.zolt.getHydratedHistory).mockRejectedValue(new Error('gone'));
  // With `clearWhenEmpty`, a rejected request still resolves to true, because the page then shows
  // an empty new chat.
  expect(await session.loadHydratedHistory({ clearWhenEmpty: true })).toBe(true);
  expect(page.el.send.disabled).toBe(false);
  expect(page.header.setTitle).toHaveBeenCalledWith('New chat');
});

test('a navigation that fails brings the conversation back, unless a newer one has begun', async () => {
  const { page, session, answers } = setUp();
  const overtaken = session.beginConversationNavigation();
  const current = session.beginConversationNavigation();
  expect(page.el.send.disabled).toBe(true);
  // The overtaken navigation must not even ask for the history, so the request of `current` is the
  // first one and gets `answers[0]`.
  await session.recoverHydrationAfterNavigationFailure(overtaken);
  expect(answers).toHaveLength(0);
  const recovered = session.recoverHydrationAfterNavigationFailure(current);
  answers[0]?.(history());
  await recovered;
  expect(session.activeClientId).toBe('c1');
  expect(page.el.send.disabled).toBe(false);
});

test('the folder that the agent moved to is shown once nothing newer has begun', async () => {
  const { page, session, answers } = setUp();
  const first = session.beginConversationNavigation();
  const swapped = session.rehydrateAfterWorkspaceSwap(first.viewGeneration);
  // A newer navigation begins while the folder's history is still on its way, which makes the
  // generation passed above outdated.
  session.beginConversationNavigation();
  answers[0]?.(history());
  expect(await swapped).toBe(false);
  expect(session.activeClientId).toBeUndefined();

  session.setInflight(true);
  // This passes the current generation, so nothing newer stands in the way. The answer null brings
  // no conversation, yet the folder counts as shown: the running turn ends and the title becomes
  // that of a new chat.
  const again = session.rehydrateAfterWorkspaceSwap(session.viewGeneration);
  answers[1]?.(null);
  expect(await again).toBe(true);
  expect(session.inflight).toBe(false);
  expect(page.header.setTitle).toHaveBeenLastCalledWith('New chat');
});

test('the waiting message starts its turn, or says why it will not', async () => {
  const { page, session, answers } = setUp();
  const loaded = session.loadHydratedHistory();
  answers[0]?.(history());
  await loaded;
  // The composer is mocked here, so the id of the waiting message is set by hand. A queue event
  // with another id must not start a turn.
  Object.assign(page.composer, { queuedMessageId: 'q1' });
  happen(page, 'onQueueEvent', { conversationId: 'c1', id: 'other', kind: 'started' });
  expect(session.inflight).toBe(false);
  happen(page, 'onQueueEvent', { conversationId: 'c1', id: 'q1', kind: 'started' });
  expect(session.inflight).toBe(true);
  expect(page.turn.expectTurn).toHaveBeenCalled();
  expect(page.composer.clearQueuedBubble).toHaveBeenLastCalledWith(false);
  session.stopTurn(); // the second half of a double click, which was meant for the turn before
  expect(page.zolt.cancelTurn).not.toHaveBeenCalled();
  // A fresh spy still calls the real clock, so the argument is the real time plus one second, and
  // the clock then stands still there. That is late enough after the turn's start for stopping to
  // count.
  const later = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 1_000);
  session.stopTurn();
  later.mockRestore();
  expect(page.zolt.cancelTurn).toHaveBeenCalledWith({ conversationId: 'c1' });
  happen(page, 'onQueueEvent', { conversationId: 'c1', id: 'q1', kind: 'dropped', reason: 'host_retired' });
  expect(page.column.appendErrorMessage).toHaveBeenCalledWith(
    'The project changed, so the waiting message was not sent.',
  );
});

test('a message that waited in the folder left behind is told of in the new one', async () => {
  const { page, session, answers } = setUp();
  const loaded = session.loadHydratedHistory();
  answers[0]?.(history());
  await loaded;
  Object.assign(page.composer, { queuedMessageId: 'q1' });
  const { viewGeneration } = session.beginConversationNavigation();
  happen(page, 'onQueueEvent', { conversationId: 'c1', id: 'q1', kind: 'dropped', reason: 'host_retired' });
  const swapped = session.rehydrateAfterWorkspaceSwap(viewGeneration);
  // The id is gone before the new history arrives, so the notice has to be kept from the moment of
  // the event. It may appear only once the new folder's conversation is loaded.
  Object.assign(page.composer, { queuedMessageId: undefined });
  expect(page.column.appendErrorMessage).not.toHaveBeenCalled();
  answers[1]?.(history({ conversationId: 'c2' }));
  await swapped;
  expect(vi.mocked(page.column.appendErrorMessage).mock.calls).toEqual([
    ['The project changed, so the waiting message was not sent.'],
  ]);
});

test('a prompt typed on the web shows in its own conversation only, and once', async () => {
  const { page, session, answers } = setUp();
  const loaded = session.loadHydratedHistory();
  answers[0]?.(history());
  await loaded;
  const prompt = { conversationId: 'c1', streamId: 's1', sequence: 1, text: 'here' };
  happen(page, 'onWebPrompt', { ...prompt, conversationId: 'c2', text: 'elsewhere' });
  happen(page, 'onWebPrompt', prompt);
  expect(vi.mocked(page.column.appendUserMessage).mock.calls).toEqual([['here']]);
  expect(page.turn.expectTurn).toHaveBeenCalledTimes(1);
  expect(session.inflight).toBe(true);

  const drawnAnew = session.loadHydratedHistory();
  // Both prompts arrive while the history is loading. Its cursor 6 already covers sequence 4,
  // which must not be appended again, whereas 7 lies after it and is shown.
  happen(page, 'onWebPrompt', { ...prompt, sequence: 4 });
  happen(page, 'onWebPrompt', { ...prompt, sequence: 7, text: 'and here' });
  answers[1]?.(history({ streamId: 's1', streamSequence: 6 }));
  await drawnAnew;
  expect(vi.mocked(page.column.appendUserMessage).mock.calls).toEqual([['here'], ['and here']]);
});
