import { expect, test, vi } from 'vitest';
import { createTestPage, happen, install } from '../testing/test-page';

function setUp() {
  const view = { initialHydrationReady: true };
  const page = createTestPage({
    view,
    conversation: { activeClientId: 'c' },
    column: { appendUserMessage: () => document.body.appendChild(document.createElement('article')) },
  });
  const queue = install(page, 'queue');
  queue.restoreWaitingMessage({ id: 'q', text: 'And then?' });
  return { page, view, queue };
}

const LOST =
  "The project changed, so the waiting message was not sent. You'll find it in that chat's message box.";
const lost = { conversationId: 'c', id: 'q', kind: 'dropped', reason: 'host_retired' } as const;

test('a double click that stops a turn does not stop the turn of the waiting message', () => {
  const { page, queue } = setUp();
  happen(page, 'onQueueEvent', { conversationId: 'c', id: 'other', kind: 'started' });
  expect(page.conversation.setInflight).not.toHaveBeenCalled();
  happen(page, 'onQueueEvent', { conversationId: 'c', id: 'q', kind: 'started' });
  expect(page.conversation.setInflight).toHaveBeenCalledWith(true);
  expect([queue.queuedMessageId, document.querySelectorAll('body > article').length]).toEqual([undefined, 1]);
  queue.stopTurn();
  expect(page.zolt.cancelTurn).not.toHaveBeenCalled();
  const later = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 1_000);
  queue.stopTurn();
  later.mockRestore();
  expect(page.zolt.cancelTurn).toHaveBeenCalledWith({ conversationId: 'c' });
});

test.each([
  [lost, LOST],
  [{ ...lost, reason: 'start_failed' as const }, 'The waiting message could not be delivered.'],
])('explains why a waiting message was not sent: %j', (event, line) => {
  const { page, queue } = setUp();
  happen(page, 'onQueueEvent', event);
  expect(page.column.appendErrorMessage).toHaveBeenCalledWith(line);
  expect(queue.queuedMessageId).toBeUndefined();
});

test('reports a lost message of the previous folder in the new one', () => {
  const { page, view } = setUp();
  view.initialHydrationReady = false;
  happen(page, 'onQueueEvent', lost);
  page.tell('columnCleared');
  expect(page.column.appendErrorMessage).not.toHaveBeenCalled();
  page.tell('conversationShown');
  page.tell('conversationShown');
  expect(vi.mocked(page.column.appendErrorMessage).mock.calls).toEqual([[LOST]]);
});

test('returns an unsent waiting message to the message box', () => {
  const { page, queue } = setUp();
  const unsentMessage = { id: 'q', text: 'And then?' };
  happen(page, 'onQueueEvent', { ...lost, reason: 'start_failed', unsentMessage });
  expect(page.composer.takeBack).toHaveBeenCalledWith(unsentMessage);
  expect(page.zolt.unsentTakenBack).toHaveBeenCalledWith('q');
  expect(queue.queuedMessageId).toBeUndefined();
});
