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
  'The project changed, so the waiting message was not sent. It is in the message box of its chat.';
const lost = { conversationId: 'c', id: 'q', kind: 'dropped', reason: 'host_retired' } as const;

test('the waiting message starts its turn, which the press that ended the one before does not stop', () => {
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
])('a message that will not run says why: %j', (event, line) => {
  const { page, queue } = setUp();
  happen(page, 'onQueueEvent', event);
  expect(page.column.appendErrorMessage).toHaveBeenCalledWith(line);
  expect(queue.queuedMessageId).toBeUndefined();
});

test('a message that waited in the folder left behind is told of in the new one', () => {
  const { page, view } = setUp();
  view.initialHydrationReady = false;
  happen(page, 'onQueueEvent', lost);
  page.tell('columnCleared');
  expect(page.column.appendErrorMessage).not.toHaveBeenCalled();
  page.tell('conversationShown');
  page.tell('conversationShown');
  expect(vi.mocked(page.column.appendErrorMessage).mock.calls).toEqual([[LOST]]);
});

test('a message that has waited in vain comes into the message box, once', () => {
  const { page, queue } = setUp();
  const unsentMessage = { id: 'q', text: 'And then?' };
  happen(page, 'onQueueEvent', { ...lost, reason: 'start_failed', unsentMessage });
  expect(page.composer.takeBack).toHaveBeenCalledWith(unsentMessage);
  expect(page.zolt.unsentTakenBack).toHaveBeenCalledWith('q');
  expect(queue.queuedMessageId).toBeUndefined();
});
