import type { SendMessageResult } from '@zolt/agent-runtime/protocol/chat';
import { expect, it, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

const finished: SendMessageResult = { conversationId: 'c', turnId: 't', stopReason: 'end_turn' };

function start(sendMessage: () => Promise<SendMessageResult>) {
  const bubbles: HTMLElement[] = [];
  const visit = new AbortController();
  const page = createTestPage({
    zolt: { sendMessage: vi.fn(sendMessage), withdrawQueuedTurn: async () => ({ id: 'q', text: 'first' }) },
    view: { signal: visit.signal },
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
  install(page, 'queue');
  const type = (text: string) => {
    page.el.input.value = text;
    page.el.input.dispatchEvent(new Event('input'));
  };
  const press = (init: KeyboardEventInit) =>
    page.el.input.dispatchEvent(new KeyboardEvent('keydown', { cancelable: true, ...init }));
  return { page, composer, bubbles, visit, type, press };
}

it('sends on Enter, but not with Shift, while a character is being composed or while the key is held', async () => {
  const { page, type, press } = start(async () => finished);
  type(' 안녕 ');
  press({ key: 'Enter', shiftKey: true });
  press({ key: 'Enter', isComposing: true });
  press({ key: 'Enter', repeat: true });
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

it('focuses the message box after a click on the send button', () => {
  const { page, type } = start(async () => finished);
  page.el.chatScreen.hidden = false;
  type('first');
  page.el.send.disabled = false;
  page.el.send.focus();
  page.el.send.click();
  expect([page.el.input.value, document.activeElement]).toEqual(['', page.el.input]);
});

it('fits the box to a draft that was set while the chat was hidden', async () => {
  const { page, type } = start(async () => finished);
  const { chatScreen, input } = page.el;
  type('one\ntwo\nthree');
  chatScreen.hidden = false;
  await vi.waitFor(() => expect(input.clientHeight).toBeGreaterThan(0));
  await vi.waitFor(() => expect(input.clientHeight).toBe(input.scrollHeight));
});

it('shows a waiting message, sends no other one meanwhile, and lets the student withdraw it', async () => {
  const { page, composer, bubbles, type } = start(async () => ({ ...finished, queued: { id: 'q' } }));
  type('first');
  const sending = composer.send();
  document.body.append(document.createElement('p')); // the running turn adds more below the message
  await sending;
  expect(page.queue.queuedMessageId).toBe('q');
  expect(document.body.lastElementChild).toBe(bubbles[0]);
  type('second');
  await composer.send();
  expect(page.zolt.sendMessage).toHaveBeenCalledTimes(1);
  expect(page.el.chatToast.hidden).toBe(false);
  expect(page.el.input.value).toBe('second');

  bubbles[0]?.querySelectorAll('button')[1]?.click();
  await vi.waitFor(() => expect(page.queue.queuedMessageId).toBeUndefined());
  expect(bubbles[0]?.isConnected).toBe(false);
  expect(page.el.input.value).toBe('first\n\nsecond');
});

it('does not put a withdrawn message into a conversation that was opened meanwhile', async () => {
  const { page, composer, bubbles, type } = start(async () => ({ ...finished, queued: { id: 'q' } }));
  type('first');
  await composer.send();
  bubbles[0]?.querySelectorAll('button')[1]?.click();
  page.tell('columnCleared');
  await new Promise((resolve) => setTimeout(resolve));
  expect(page.el.input.value).toBe('');
});

const refusal = new Error('not_signed_in');

it.each([
  ['refused', () => Promise.reject(refusal), 'appendFailure' as const, refusal],
  [
    'one too many',
    async () => ({ ...finished, queueFull: true as const }),
    'appendErrorMessage' as const,
    'A message is already waiting. Send this once that one runs.',
  ],
])('puts the text back into the box if the message was %s', async (_case, answer, verb, line) => {
  const { page, composer, bubbles, type } = start(answer);
  type('hello');
  const sending = composer.send();
  type('more');
  await sending;
  expect(page.el.input.value).toBe('hello\n\nmore');
  expect(bubbles[0]?.isConnected).toBe(false);
  expect(page.column[verb]).toHaveBeenCalledWith(line);
});

it.each([
  ['refused', () => Promise.reject(new Error('no'))],
  ['one too many', async () => ({ ...finished, queueFull: true as const })],
  ['answered', async () => ({ ...finished, errorMessage: 'no' })],
])(
  'a message that was %s leaves no trace in a conversation that was opened meanwhile',
  async (_case, answer) => {
    const { page, composer, type, visit } = start(answer);
    type('hello');
    const sending = composer.send();
    visit.abort();
    await sending;
    expect(page.el.input.value).toBe('');
    expect(page.column.appendErrorMessage).not.toHaveBeenCalled();
    expect(page.column.appendFailure).not.toHaveBeenCalled();
    expect(page.header.adoptFirstMessage).not.toHaveBeenCalled();
  },
);

it('sends attachments without text, and attaches them again if the message is not sent', async () => {
  const attachment = { kind: 'file' as const, mediaType: 'text/plain', data: 'aGk=', fileName: 'a.txt' };
  const { page, composer } = start(async () => ({ ...finished, queueFull: true }));
  const attachments = install(page, 'attachments');
  attachments.restoreAttachments([attachment]);
  await composer.send();
  expect(page.zolt.sendMessage).toHaveBeenCalledWith(
    expect.objectContaining({ text: '', attachments: [attachment] }),
  );
  Object.assign(page.conversation, { inflight: true });
  await composer.send();
  // Saving the file must not reload the student's game, but the work of a running turn must show.
  expect(page.stage.ignoreNextChange).toHaveBeenCalledTimes(1);
  expect(attachments.takeAttachments()).toMatchObject([attachment]);
  expect(page.header.adoptFirstMessage).not.toHaveBeenCalled();
});

it('tells the agent which element a message is about, and picks it again if the message is not sent', async () => {
  const picked = { selector: 'h1', tag: 'h1', id: '', classes: [], text: 'Hi' };
  const { page, composer, type } = start(() => Promise.reject(new Error('no')));
  const picker = install(page, 'picker');
  picker.setPickedElement(picked);
  type('Bigger');
  const sending = composer.send();
  expect(picker.pickedElement).toBeUndefined(); // the next message may be about something else
  await sending;
  expect(vi.mocked(page.zolt.sendMessage).mock.calls[0]?.[0].text).toMatch(/h1 — "Hi"\n\nBigger$/);
  expect([page.el.input.value, picker.pickedElement]).toEqual(['Bigger', picked]);
  expect(page.conversation.setInflight).toHaveBeenLastCalledWith(false); // the failed message has started no turn
});

it('offers up to three suggestions, which fill the box', () => {
  const { page, composer } = start(async () => finished);
  composer.renderPrompt({ placeholder: 'Ask for a maze', chips: ['1', '2', '3', '4'] });
  const { promptChips, input } = page.el;
  expect([promptChips.children.length, input.placeholder]).toEqual([3, 'Ask for a maze']);
  promptChips.querySelector('button')?.click();
  expect(input.value).toBe('1');
  composer.resetComposerForContextChange();
  expect([promptChips.hidden, input.placeholder]).toEqual([true, 'Type a message']);
});

it('takes the focus only from a control that cannot be used, and not while text is selected', () => {
  const { page, composer } = start(async () => finished);
  page.el.chatScreen.hidden = false;
  const button = page.el.activeProject;
  button.focus();
  composer.focus();
  expect(document.activeElement).toBe(button);
  button.disabled = true;
  getSelection()?.selectAllChildren(page.el.emptyState);
  composer.focus();
  expect(document.activeElement?.id).not.toBe('input');
  getSelection()?.removeAllRanges();
  composer.focus();
  expect(document.activeElement?.id).toBe('input');
});

it('adds an example below the typed text, but only once', () => {
  const { page, type } = start(async () => finished);
  type('Please:');
  const example = document.querySelector<HTMLElement>('.example-btn');
  example?.click();
  example?.click();
  expect(page.el.input.value).toMatch(/^Please:\n\S.*$/);
});

it('keeps a draft for each conversation, even after a page reload', () => {
  const { page, composer, type } = start(async () => finished);
  const moveTo = (conversationId: string) => {
    composer.leaveDraft();
    Object.assign(page.conversation, { activeClientId: conversationId });
    page.tell('conversationShown');
    return page.el.input.value;
  };
  moveTo('a');
  type('Make the cat');
  expect([moveTo('b'), moveTo('a'), moveTo('b')]).toEqual(['', 'Make the cat', '']);
  expect(page.attachments.clearAttachments).toHaveBeenCalledTimes(3); // this also drops files that are still being read
  type('Bigger');
  dispatchEvent(new Event('pagehide'));

  const next = start(async () => finished);
  Object.assign(next.page.conversation, { activeClientId: 'b' });
  next.page.tell('conversationShown');
  expect(next.page.el.input.value).toBe('Bigger');
  next.composer.leaveDraft();
  Object.assign(next.page.session, { signedIn: false });
  next.page.tell('signInChanged');
  expect(next.page.el.input.value).toBe(''); // the next student must not see it
  next.page.tell('conversationShown');
  expect(next.page.el.input.value).toBe('Bigger');
});

it('moves text that was typed during a switch to the new project, and says that the project is still loading', () => {
  const { page, composer, type, press } = start(async () => finished);
  const arriveIn = (conversationId: string) => {
    composer.leaveDraft();
    Object.assign(page.conversation, { activeClientId: conversationId });
    Object.assign(page.view, { initialHydrationReady: true });
    page.tell('conversationShown');
    return page.el.input.value;
  };
  const setOut = () => {
    composer.setOut();
    Object.assign(page.view, { initialHydrationReady: false });
    Object.assign(page.navigation, { isOnWayToFolder: true });
  };
  arriveIn('cats');
  type('Make the cat');
  setOut();
  expect(arriveIn('dogs')).toBe(''); // nothing was typed during the switch
  setOut();
  type('Draw a fish');
  press({ key: 'Enter' });
  expect(page.zolt.sendMessage).not.toHaveBeenCalled();
  expect(page.el.chatToast.textContent).toMatch(/^The project isn't ready yet/);
  expect([arriveIn('fish'), arriveIn('dogs'), arriveIn('cats')]).toEqual(['Draw a fish', '', 'Make the cat']);
});

it('keeps the draft of a new chat for the next new chat in the folder, even after a restart', () => {
  const begin = () => {
    const { page, composer, type } = start(async () => finished);
    const moveTo = (activeClientId: string, folder = 'cats') => {
      composer.leaveDraft();
      Object.assign(page.place, { folder });
      Object.assign(page.conversation, { activeClientId });
      Object.assign(page.column, {
        element: activeClientId.startsWith('old') ? page.el.messages : undefined,
      });
      page.tell('conversationShown');
      return page.el.input.value;
    };
    return { moveTo, type };
  };
  const first = begin();
  first.moveTo('new 1');
  first.type('Draw a cat');
  expect([first.moveTo('old'), first.moveTo('new 2', 'dogs'), first.moveTo('new 3')]).toEqual([
    '',
    '',
    'Draw a cat',
  ]);
  first.moveTo('old');
  first.type('Bigger');
  dispatchEvent(new Event('pagehide'));

  const next = begin();
  expect([next.moveTo('old'), next.moveTo('new 4'), next.moveTo('old 2')]).toEqual([
    'Bigger',
    'Draw a cat',
    '',
  ]);
});

it('stores a message while the student is typing it, and deletes it after it was sent', async () => {
  const { composer, type } = start(async () => finished);
  const stored = () => localStorage.getItem('zolt-message-drafts');
  type('Half a mess');
  await vi.waitFor(() => expect(stored()).toContain('Half a mess'));
  await composer.send();
  await vi.waitFor(() => expect(stored()).not.toContain('Half a mess'));
});

it('loads only valid drafts, even if the previous start was cut short', () => {
  localStorage.setItem('zolt-message-drafts', '[null,["a",{"text":7}],["b",null],["c",{"text":"Bigger"}]]');
  start(async () => finished);
  const { page } = start(async () => finished);
  Object.assign(page.conversation, { activeClientId: 'c' });
  page.tell('conversationShown');
  expect(page.el.input.value).toBe('Bigger');
});

it('says once that the chat cannot be saved, and again only after it could be saved', async () => {
  const isUnsaved = true as const;
  const answers = [{ isUnsaved }, { isUnsaved }, {}, { isUnsaved }];
  const { page, composer, type } = start(async () => ({ ...finished, ...answers.shift() }));
  const lines: number[] = [];
  while (answers.length > 0) {
    type('hello');
    await composer.send();
    lines.push(vi.mocked(page.column.appendErrorMessage).mock.calls.length);
  }
  expect(lines).toEqual([1, 1, 1, 2]);
});
