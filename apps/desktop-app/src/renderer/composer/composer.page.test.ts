import type { SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import { expect, it, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

const finished: SendMessageResult = { conversationId: 'c', turnId: 't', stopReason: 'end_turn' };

function start(sendMessage: () => Promise<SendMessageResult>) {
  const bubbles: HTMLElement[] = [];
  const page = createTestPage({
    zolt: { sendMessage: vi.fn(sendMessage), withdrawQueuedTurn: async () => ({ id: 'q', text: 'first' }) },
    column: {
      appendUserMessage(text) {
        const bubble = document.createElement('div');
        bubble.textContent = text;
        bubbles.push(bubble);
        document.body.append(bubble);
        return bubble;
      },
    },
  });
  const composer = install(page, 'composer');
  const type = (text: string) => {
    page.el.input.value = text;
    page.el.input.dispatchEvent(new Event('input'));
  };
  const press = (init: KeyboardEventInit) =>
    page.el.input.dispatchEvent(new KeyboardEvent('keydown', { cancelable: true, ...init }));
  return { page, composer, bubbles, type, press };
}

it('sends on Enter, but not with Shift or while a character is being composed', async () => {
  const { page, type, press } = start(async () => finished);
  type(' 안녕 ');
  press({ key: 'Enter', shiftKey: true });
  press({ key: 'Enter', isComposing: true });
  expect(page.zolt.sendMessage).not.toHaveBeenCalled();
  press({ key: 'Enter' });
  expect(page.zolt.sendMessage).toHaveBeenCalledWith({
    text: '안녕',
    reasoningEffort: 'medium',
    planMode: false,
  });
  expect(page.el.input.value).toBe('');
  await vi.waitFor(() => expect(page.header.adoptFirstMessage).toHaveBeenCalledWith('안녕'));
});

it('shows a message that waits, lets nothing else be sent, and takes it back', async () => {
  const { page, composer, bubbles, type } = start(async () => ({ ...finished, queued: { id: 'q' } }));
  type('first');
  const sending = composer.send();
  document.body.append(document.createElement('p')); // the running turn goes on
  await sending;
  expect(composer.queuedMessageId).toBe('q');
  expect(document.body.lastElementChild).toBe(bubbles[0]);
  type('second');
  await composer.send();
  expect(page.zolt.sendMessage).toHaveBeenCalledTimes(1);
  expect(page.el.chatToast.hidden).toBe(false);
  expect(page.el.input.value).toBe('second');

  bubbles[0]?.querySelectorAll('button')[1]?.click();
  await vi.waitFor(() => expect(composer.queuedMessageId).toBeUndefined());
  expect(bubbles[0]?.isConnected).toBe(false);
  expect(page.el.input.value).toBe('first\n\nsecond');
});

it('keeps a message that is taken back out of the conversation that was opened meanwhile', async () => {
  const { page, composer, bubbles, type } = start(async () => ({ ...finished, queued: { id: 'q' } }));
  type('first');
  await composer.send();
  bubbles[0]?.querySelectorAll('button')[1]?.click();
  composer.resetComposerForContextChange();
  await new Promise((resolve) => setTimeout(resolve));
  expect(page.el.input.value).toBe('');
});

it.each([
  ['refused', () => Promise.reject(new Error('not_signed_in')), 'not_signed_in'],
  [
    'one too many',
    async () => ({ ...finished, queueFull: true as const }),
    'A message is already waiting. Send this once that one runs.',
  ],
])('gives back the text of a message that was %s', async (_case, answer, line) => {
  const { page, composer, bubbles, type } = start(answer);
  type('hello');
  const sending = composer.send();
  type('more');
  await sending;
  expect(page.el.input.value).toBe('hello\n\nmore');
  expect(bubbles[0]?.isConnected).toBe(false);
  expect(page.column.appendErrorMessage).toHaveBeenCalledWith(line);
});

it('does not take the focus from another text field or from selected text', () => {
  const { page, composer } = start(async () => finished);
  page.el.chatScreen.hidden = false;
  const notes = document.body.appendChild(document.createElement('textarea'));
  notes.id = 'notes';
  notes.focus();
  composer.focus();
  expect(document.activeElement?.id).toBe('notes');
  notes.blur();
  getSelection()?.selectAllChildren(page.el.emptyState);
  composer.focus();
  expect(document.activeElement).toBe(document.body);
  getSelection()?.removeAllRanges();
  composer.focus();
  expect(document.activeElement?.id).toBe('input');
});

it('fills the box with an example, below what is there', () => {
  const { page, type } = start(async () => finished);
  type('Please:');
  document.querySelector<HTMLElement>('.example-btn')?.click();
  expect(page.el.input.value).toMatch(/^Please:\n\S/);
});
