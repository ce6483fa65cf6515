import type { AuthState, HydratedHistoryPayload, StreamEventPayload } from '@zolt/agent-runtime/protocol';
import { expect, test, vi } from 'vitest';
import type { Bridge } from '../window-bridge/bridge';
import { startPage } from './start-page';
import { createTestPage } from './testing/test-page';

test('the modules work together: history, a message, its answer, and the end of the session', async () => {
  let signInChanged = (_: AuthState) => {};
  let streamed = (_: StreamEventPayload) => {};
  const history: HydratedHistoryPayload = {
    conversationId: 'c1',
    title: 'Maze',
    streamId: 's1',
    messages: [{ role: 'user', text: 'hello', toolCalls: [] }],
  };
  const { zolt, el } = createTestPage({
    zolt: {
      getAuthState: async () => ({ signedIn: true, source: 'real' }),
      getHydratedHistory: async () => history,
      sendMessage: vi.fn(() => new Promise<never>(() => {})),
      onAuthStateChanged: (handler) => {
        signInChanged = handler;
        return () => {};
      },
      onStreamEvent: (handler) => {
        streamed = handler;
        return () => {};
      },
    } satisfies Partial<Bridge>,
  });
  const column = () =>
    [...el.messages.querySelectorAll('.message')].map((bubble) => bubble.textContent.trim());

  startPage(zolt);
  await vi.waitFor(() => expect(column()).toEqual(['hello']));
  el.input.value = 'list';
  el.input.dispatchEvent(new Event('input'));
  expect(el.send.disabled).toBe(false);
  el.send.click();
  expect(el.turnStatus.hidden).toBe(false);

  const events = [
    { type: 'turn_started', turnId: 't1' },
    { type: 'assistant_text_delta', turnId: 't1', text: 'Here it is.' },
    { type: 'turn_completed', turnId: 't1', stopReason: 'end_turn' },
  ] as StreamEventPayload['event'][];
  events.forEach((event, index) => {
    streamed({ conversationId: 'c1', streamId: 's1', sequence: index + 1, event });
  });
  expect(column()).toEqual(['hello', 'list', 'Here it is.']);
  expect([el.turnStatus.hidden, el.cancel.hidden]).toEqual([true, true]);

  signInChanged({ signedIn: false, source: 'none' });
  expect(column()).toEqual([]);
  expect([el.signInScreen.hidden, el.chatScreen.hidden]).toEqual([false, true]);
});
