import type { HostLifecycleEvent, StreamEventPayload } from '@zolt/agent-runtime/protocol/chat';
import { afterEach, expect, test, vi } from 'vitest';
import { createTestPage, happen, install } from '../testing/test-page';
import type { OpenConversation } from './open-conversation';

afterEach(() => {
  vi.useRealTimers();
});

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** Installs the modules that render a turn, with a fake conversation that keeps its state. */
function setUp(
  state: Partial<Pick<OpenConversation, 'inflight' | 'activeClientId' | 'activeStreamId'>> = {},
) {
  const conversation = {
    inflight: false,
    activeClientId: 'c1' as string | undefined,
    activeStreamId: 's1' as string | undefined,
    ...state,
    setActiveConversation(id: string | undefined) {
      conversation.activeClientId = id;
    },
    followStream(id: string | undefined) {
      conversation.activeStreamId = id;
    },
    setInflight(on: boolean) {
      conversation.inflight = on;
      page.tell(on ? 'turnStarted' : 'turnEnded');
    },
  };
  const queue: { queuedBubble?: HTMLElement; isStopping?: boolean } = {};
  const page = createTestPage({ conversation, queue });
  page.el.chatScreen.hidden = false;
  install(page, 'column');
  install(page, 'activity');
  const tools = install(page, 'tools');
  const turn = install(page, 'turn');

  let sequence = 0;
  const receive = (event: HostLifecycleEvent, more: Partial<StreamEventPayload> = {}) =>
    turn.handleStreamEvent({ conversationId: 'c1', streamId: 's1', sequence: ++sequence, event, ...more });
  const turnId = 't1';
  return {
    page,
    turn,
    tools,
    conversation,
    queue,
    receive,
    start: (more?: Partial<StreamEventPayload>) => receive({ type: 'turn_started', turnId }, more),
    write: (text: string) => receive({ type: 'assistant_text_delta', turnId, text }),
    think: (text: string) => receive({ type: 'reasoning_delta', turnId, text }),
    call: (toolUseId: string, toolName: string, input: unknown = {}) =>
      receive({ type: 'tool_call_started', turnId, toolUseId, toolName, input }),
    resolve: (
      toolUseId: string,
      toolName: string,
      status: 'ok' | 'error' | 'denied',
      resultPreview?: string,
    ) =>
      receive({
        type: 'tool_call_resolved',
        turnId,
        toolUseId,
        toolName,
        status,
        ...(resultPreview !== undefined && { resultPreview }),
      }),
    complete: (stopReason: 'end_turn' | 'max_tokens' | 'repair_cap' = 'end_turn') =>
      receive({ type: 'turn_completed', turnId, stopReason }),
    fail: (code: 'unreachable' | 'stopped' | 'chatTooLong') =>
      receive({ type: 'turn_failed', turnId, stopReason: 'error', errorMessage: 'HTTP', failure: { code } }),
    /** The column from top to bottom, with lines such as "message user: Look". */
    outline: () =>
      [...page.el.messages.querySelectorAll('.conversation > *')].map((element) => {
        const group = element.querySelector('.work-group-text');
        return `${element.className}: ${(group ?? element).textContent.trim()}`;
      }),
  };
}

test('shows the answers of a turn with tools, and one work group below them', () => {
  vi.useFakeTimers({ toFake: ['Date'] }); // on a busy machine, the turn would take longer than "0s"
  const { page, start, write, call, resolve, complete, outline } = setUp();
  page.column.appendUserMessage('Look');
  start();
  write('I look.');
  call('u1', 'workspace_read_file', { file_path: 'src/a.py' });
  resolve('u1', 'workspace_read_file', 'ok', 'print(1)');
  write('Now I **edit**.');
  call('u2', 'workspace_edit', { file_path: 'src/a.py', old_string: 'a', new_string: 'b\nc' });
  expect(page.el.turnStatusText.textContent).toBe('Edit file · a.py…');
  expect(outline()).toEqual([
    'message user: Look',
    'message assistant: I look.',
    'message assistant: Now I edit.',
    'work-group: Working · Edit file · a.py… · 0s',
  ]);
  resolve('u2', 'workspace_edit', 'ok', 'done');
  complete();

  const group = page.el.messages.querySelector<HTMLDetailsElement>('.work-group');
  expect([group?.open, group?.dataset.state, group?.dataset.turnId]).toEqual([false, 'ok', 't1']);
  expect(outline().at(-1)).toBe('work-group: 2 steps · 1 file read · 1 edited · 0s');
  expect([...page.el.messages.querySelectorAll('.tool-row-head')].map((head) => head.textContent)).toEqual([
    'Read file a.py',
    'Edit file a.py+2 -1',
  ]);
  expect([...page.el.messages.querySelectorAll('.tool-row-body')].map((body) => body.textContent)).toEqual([
    'print(1)',
    '- a\n+ b\n+ c',
  ]);
  expect(page.el.turnStatus.hidden).toBe(true);
});

test('a work group that the student has expanded stays in its place', () => {
  const { tools, start, write, call, outline } = setUp();
  start();
  call('u1', 'workspace_glob');
  tools.activeWorkGroup?.reveal();
  write('Below.');
  call('u2', 'workspace_glob');
  expect(outline().map((line) => line.split(':')[0])).toEqual(['work-group', 'message assistant']);
});

test('renders all text of a frame at once, and keeps the last text of a failed turn', async () => {
  const { page, start, write, fail, outline } = setUp();
  const frames = vi.spyOn(window, 'requestAnimationFrame');
  start();
  for (let piece = 0; piece < 20; piece += 1) write(`${piece} `);
  write('sheep');
  expect(frames).toHaveBeenCalledTimes(1);
  frames.mockRestore();
  expect(outline()).toEqual(['message assistant: ']);
  await nextFrame();
  expect(outline()).toEqual(['message assistant: 0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 sheep']);

  write(', end');
  fail('unreachable');
  // The response to the message that started the turn reports the same failure.
  page.column.appendFailure({ errorMessage: 'HTTP', failure: { code: 'unreachable' } }, 't1');
  expect(outline()).toEqual([
    'message assistant: 0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 sheep, end',
    expect.stringMatching(/^error-line: Can't reach Zolt/),
  ]);
});

test('the error about a chat that is too long has a button for a new chat', () => {
  const { page, start, fail } = setUp();
  const startChat = vi.fn();
  page.el.newConversationBtn.addEventListener('click', startChat);
  start();
  fail('chatTooLong');
  page.el.messages.querySelector<HTMLElement>('.error-line button')?.click();
  expect(startChat).toHaveBeenCalled();
});

test.each([
  ['max_tokens', ['turn-notice: The answer was long and stopped midway. Send "continue" to resume.']],
  ['repair_cap', ['turn-notice: The work hit a limit and stopped. Ask again to keep going.']],
  ['end_turn', []],
] as const)('a turn that ends with %s shows a notice only if it was cut short', (stopReason, expected) => {
  const { start, complete, outline } = setUp();
  start();
  complete(stopReason);
  expect(outline()).toEqual(expected);
});

test('a turn ends even if rendering its last event fails', () => {
  const { page, conversation, start, complete } = setUp();
  start();
  vi.spyOn(page.column, 'appendTruncationNotice').mockImplementation(() => {
    throw new Error('too much');
  });
  expect(() => complete('max_tokens')).toThrow('too much');
  expect([conversation.inflight, page.el.turnStatus.hidden]).toEqual([false, true]);
});

const AWAITED = { clientAwaiting: true } as const;
const FROM_OTHER_HOST = { streamId: 's2' };
const FROM_OTHER_CONVERSATION = { conversationId: 'c2', streamId: 's2' };

test.each([
  ['of the open conversation', {}, {}, 'c1 s1'],
  [
    'when no conversation is open',
    { activeClientId: undefined, activeStreamId: undefined },
    FROM_OTHER_CONVERSATION,
    'c2 s2',
  ],
  [
    'of another conversation that the page waits for',
    { inflight: true },
    { ...FROM_OTHER_CONVERSATION, ...AWAITED },
    'c2 s2',
  ],
  ['of another conversation', { inflight: true }, FROM_OTHER_CONVERSATION, undefined],
  [
    'of another conversation, without a turn in the open one',
    {},
    { ...FROM_OTHER_CONVERSATION, ...AWAITED },
    undefined,
  ],
  [
    'from a new host that the page waits for',
    { inflight: true },
    { ...FROM_OTHER_HOST, ...AWAITED },
    'c1 s2',
  ],
  ['from another host', { inflight: true }, FROM_OTHER_HOST, undefined],
])('follows or ignores the start of a turn %s', (_, state, from, followed) => {
  const { conversation, start, turn } = setUp(state);
  const before = `${conversation.activeClientId} ${conversation.activeStreamId}`;
  start(from);
  expect(`${conversation.activeClientId} ${conversation.activeStreamId}`).toBe(followed ?? before);
  expect(turn.currentTurnId).toBe(followed && 't1');
  if (followed) expect(conversation.inflight).toBe(true);
});

test('an expected turn may come from a new host, but not after it has failed to start', () => {
  const { turn, conversation, start } = setUp({ inflight: true });
  turn.expectTurn();
  conversation.setInflight(false);
  start(FROM_OTHER_HOST);
  expect(turn.currentTurnId).toBeUndefined();

  turn.expectTurn();
  conversation.setInflight(true);
  start(FROM_OTHER_CONVERSATION);
  expect(turn.currentTurnId).toBeUndefined();
  start(FROM_OTHER_HOST);
  expect([turn.currentTurnId, conversation.activeStreamId]).toEqual(['t1', 's2']);
});

test.each([
  ['error', '\n  No such file \nat line 3', 'Failed · No such file', 'error'],
  ['error', '', 'It failed', 'error'],
  ['error', '$ rm -r notes\n(exit code 1)', 'It failed', 'error'],
  ['denied', 'The app was closed.', 'Skipped · The chat was closed before you decided', 'stopped'],
  ['denied', 'User denied in chat UI.', "Skipped · You didn't approve it", 'stopped'],
  ['denied', 'x'.repeat(150), `Skipped · ${'x'.repeat(139)}…`, 'stopped'],
] as const)('a step that ends as %s with %j shows the reason', (status, preview, line, groupState) => {
  const { page, tools, start, call, resolve, complete } = setUp();
  start();
  call('u1', 'workspace_read_file');
  const group = tools.activeWorkGroup;
  resolve('u1', 'workspace_read_file', status, preview);
  expect(page.el.messages.querySelector('.tool-row-failure')?.textContent).toBe(line);
  expect(group?.element.dataset.state).toBe(groupState === 'error' ? 'error' : 'running');
  complete();
  expect([group?.element.dataset.state, group?.element.open]).toEqual([groupState, groupState === 'error']);
});

test('after a stop, an open question counts as stopped and a finished edit as edited', () => {
  const { queue, start, call, resolve, complete, outline } = setUp();
  start();
  call('u1', 'ask_choice');
  call('u2', 'workspace_write');
  queue.isStopping = true;
  resolve('u1', 'ask_choice', 'ok', 'The question was closed.');
  resolve('u2', 'workspace_write', 'ok');
  complete();
  expect(outline()).toEqual(['work-group: 2 steps · 1 stopped · 1 edited · 0s']);
});

test('the summary of a turn does not count denied or failed edits as edited', () => {
  const { start, call, resolve, complete, outline } = setUp();
  start();
  call('u1', 'workspace_write');
  call('u2', 'workspace_write');
  resolve('u1', 'workspace_write', 'denied', 'Cancelled before approval was decided.');
  resolve('u2', 'workspace_write', 'error', 'The disk is full.');
  complete();
  expect(outline()).toEqual(['work-group: 2 steps · 1 failed · 1 skipped · 0s']);
});

test('an unfinished step counts as stopped when the turn ends, until its late result arrives', () => {
  const { page, start, call, resolve, complete, outline } = setUp();
  start();
  call('u1', 'terminal_run', { command: 'npm test' });
  complete();
  expect(page.el.messages.querySelector('.tool-row-failure')?.textContent).toBe('Stopped');
  expect(outline()).toEqual(['work-group: 1 step · 1 stopped · 0s']);
  resolve('u1', 'terminal_run', 'error', 'killed');
  expect(outline()).toEqual(['work-group: 1 step · 1 failed · 1 command · 0s']);
  expect(page.el.messages.querySelector<HTMLDetailsElement>('.work-group')?.open).toBe(true);
});

test('only a row with content can be expanded, and an automatic approval is marked', () => {
  const { page, tools, start, call, resolve } = setUp();
  start();
  tools.markAutoApproved('u1', 'Allowed in this project');
  call('u1', 'terminal_run', { command: 'ls' });
  const head = page.el.messages.querySelector<HTMLButtonElement>('.tool-row-head');
  expect([head?.disabled, head?.ariaExpanded]).toEqual([true, null]);
  expect(head?.querySelector<HTMLElement>('.tool-row-auto')?.title).toBe('Allowed in this project');
  resolve('u1', 'terminal_run', 'ok', 'a.py');
  head?.click();
  expect(head?.ariaExpanded).toBe('true');
  expect(page.el.messages.querySelector<HTMLElement>('.tool-row-body')?.hidden).toBe(false);
  call('u2', 'todo_write', { todos: [] });
  expect(page.el.messages.querySelectorAll('.tool-row')).toHaveLength(1);
});

test('reasoning appears in the work group, with a duration of at least one second', () => {
  const { page, start, think, write, complete, outline } = setUp();
  start();
  think('Hm');
  think('m <b>');
  const block = page.el.messages.querySelector<HTMLElement>('.work-group .reasoning');
  expect([block?.textContent, block?.dataset.state]).toEqual(['Thinking…Hmm <b>', 'running']);
  write('Yes');
  expect([block?.textContent, block?.dataset.state]).toEqual(['Thought for 1sHmm <b>', undefined]);
  complete();
  expect(outline()).toEqual(['work-group: Thought it through · 0s', 'message assistant: Yes']);
});

test('the activity line and the work group show the current step and the elapsed time', () => {
  vi.useFakeTimers();
  const { page, start, receive, think, call, outline } = setUp();
  const { turnStatusText, turnStatusElapsed, turnStatusDetails, turnStatusStop } = page.el;
  page.activity.setTurnStatusLabel('too early');
  start();
  expect([turnStatusText.textContent, turnStatusDetails.hidden]).toEqual(['Working…', true]);
  receive({ type: 'web_search', turnId: 't1', status: 'completed', query: 'maze' });
  expect(turnStatusText.textContent).toBe("🌐 Searched for 'maze'");
  think('Hm');
  const asked = { toolUseId: 'u0', toolName: 'terminal_run', input: {}, definition: {} as never };
  receive({ type: 'tool_call_awaiting_approval', turnId: 't1', ...asked });
  expect(turnStatusText.textContent).toBe('Awaiting approval');
  expect(page.el.messages.querySelector('.reasoning-summary')?.textContent).toBe('Thought for 1s');
  call('u0', 'ask_choice');
  expect(turnStatusText.textContent).toBe('Waiting for your answer');
  call('u1', 'preview_open');
  vi.advanceTimersByTime(75_900);
  expect(turnStatusElapsed.textContent).toBe('1m 15s');
  expect(outline()).toEqual(['work-group: Working · Running Open preview… · 1m 15s']);
  turnStatusDetails.click();
  expect(page.tools.activeWorkGroup?.element.open).toBe(true);
  turnStatusStop.click();
  expect(page.queue.stopTurn).toHaveBeenCalled();
});

test('the activity line says that a sub-agent waits for approval, until the student has decided', () => {
  const { page, start, call } = setUp();
  const { renderApprovalCard } = install(page, 'approvals');
  const asked = { conversationId: 'c1', toolUseId: 'u2', toolName: 'terminal_run', input: {} };
  start();
  renderApprovalCard({ ...asked, definition: {} as never });
  call('u1', 'preview_open'); // arrives again when the student returns to the chat
  expect(page.el.turnStatusText.textContent).toBe('Awaiting approval');
  happen(page, 'onApprovalClosed', asked);
  expect(page.el.turnStatusText.textContent).toBe('Running Open preview…');
});

test('new content goes above a queued message', () => {
  const { page, queue, start, write, call, fail, outline } = setUp();
  start();
  queue.queuedBubble = page.column.appendUserMessage('And then?');
  write('First');
  call('u1', 'workspace_glob');
  fail('stopped');
  expect(outline().map((line) => line.split(':')[0])).toEqual([
    'message assistant',
    'work-group',
    'turn-notice',
    'message user',
  ]);
});

test('the column follows new text until the student scrolls up', async () => {
  const { page, start, write, think } = setUp();
  const { messages, jumpLatest } = page.el;
  messages.style.cssText = 'height: 300px; overflow-y: auto';
  const distance = () => Math.round(messages.scrollHeight - messages.scrollTop - messages.clientHeight);
  start();
  write('line\n'.repeat(200));
  await nextFrame();
  expect(distance()).toBe(0);

  messages.scrollTop = 0;
  await vi.waitFor(() => expect(jumpLatest.hidden).toBe(false));
  write('more\n'.repeat(200));
  await nextFrame();
  expect(messages.scrollTop).toBe(0);

  jumpLatest.click();
  expect([distance(), jumpLatest.hidden]).toEqual([0, true]);

  think('Hm');
  await nextFrame();
  for (const block of messages.querySelectorAll('details')) block.open = true;
  think('more\n'.repeat(200));
  await vi.waitFor(() => expect(distance()).toBe(0));
});

test('the column stays at its end when the window gets smaller during scrolling', async () => {
  const { page, start, write } = setUp();
  const { messages } = page.el;
  const distance = () => Math.round(messages.scrollHeight - messages.scrollTop - messages.clientHeight);
  messages.style.cssText = 'height: 600px; overflow-y: auto';
  start();
  write('line\n'.repeat(200));
  for (let frame = 0; frame < 3; frame++) await nextFrame();
  write('more\n'.repeat(20));
  await nextFrame();
  await new Promise((resolve) => setTimeout(resolve)); // the next frame then reports both scrolling and resizing
  messages.style.height = '300px';
  await nextFrame();
  await vi.waitFor(() => expect(distance()).toBe(0));
});

test('a student’s message shows its attachments above the text', () => {
  const { page } = setUp();
  const file = (fileName: string, sizeBytes: number) => ({
    kind: 'file' as const,
    fileName,
    mediaType: 'text/plain',
    sizeBytes,
  });
  const bubble = page.column.appendUserMessage('See <these>', [
    { kind: 'image', previewUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=', mediaType: 'image/gif' },
    file('report.final.tar.gz', 1536),
    file('notes', 1023),
    file('film.mp4', 1_600_000),
    { kind: 'file', fileName: 'old.js', relativePath: 'files/old.js' },
  ]);
  expect(bubble.querySelector('img')?.alt).toBe('Image');
  expect(
    [...bubble.querySelectorAll('.file-attachment')].map((box) =>
      [...box.querySelectorAll('span span:not(:has(span))')].map((part) => part.textContent).join(' '),
    ),
  ).toEqual(['GZ report.final.tar.gz 2 KB', 'FILE notes 1023 B', 'MP4 film.mp4 1.5 MB', 'JS old.js File']);
  expect(bubble.querySelector('.message-text')?.textContent).toBe('See <these>');
});

test('only an answer that changed files gets a button that opens the work', () => {
  const { page, start, write, call, resolve, complete } = setUp();
  for (const [tool, doors] of [
    ['workspace_read_file', 0],
    ['workspace_edit', 1],
  ] as const) {
    start();
    call(tool, tool);
    resolve(tool, tool, 'ok');
    write('Done.');
    complete();
    expect(page.stage.followNextChange).toHaveBeenCalledTimes(doors);
    expect(page.files.refreshFilesAfterTurn).toHaveBeenCalledTimes(doors);
  }
  const door = page.el.messages.querySelector<HTMLElement>('.message:last-child .message-actions button');
  expect(door?.textContent).toBe('See it in my work →');
  door?.click();
  expect(page.stage.enterWork).toHaveBeenCalled();
});

test('screen readers announce the start of a turn, the beginning of its last answer, and a stop', () => {
  const { page, start, write, call, resolve, complete, fail } = setUp();
  start();
  write('I will look.');
  call('a', 'workspace_read_file');
  resolve('a', 'workspace_read_file', 'ok');
  write('# Done\n\nIt jumps.');
  complete();
  start();
  fail('stopped');
  expect(vi.mocked(page.announcer.say).mock.calls.flat()).toEqual([
    'Working…',
    'Zolt has answered. Done It jumps.',
    'Working…',
    'Stopped.',
  ]);
});
