import type { HydratedHistoryPayload, StreamEventPayload } from '@zolt/agent-runtime/protocol/chat';
import { expect, test, vi } from 'vitest';
import { startPage } from './start-page';
import { createTestPage, happen } from './testing/test-page';

test('the modules work together: history, a message, its answer, and the end of the session', async () => {
  const history: HydratedHistoryPayload = {
    conversationId: 'c1',
    title: 'Maze',
    streamId: 's1',
    messages: [{ role: 'user', text: 'hello', toolCalls: [] }],
  };
  const page = createTestPage({
    zolt: {
      getAuthState: async () => ({ signedIn: true, source: 'real' }),
      getHydratedHistory: async () => history,
      sendMessage: vi.fn(() => new Promise<never>(() => {})),
      listConversations: async () => [],
    },
  });
  const { zolt, el } = page;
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
    happen(page, 'onStreamEvent', { conversationId: 'c1', streamId: 's1', sequence: index + 1, event });
  });
  expect(column()).toEqual(['hello', 'list', 'Here it is.']);
  expect([el.turnStatus.hidden, el.cancel.hidden]).toEqual([true, true]);

  happen(page, 'onAuthStateChanged', { signedIn: false, source: 'none' });
  expect(column()).toEqual([]);
  expect([el.signInScreen.hidden, el.chatScreen.hidden]).toEqual([false, true]);
});
