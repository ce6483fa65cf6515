import type {
  HydratedHistoryPayload,
  HydratedMessage,
  HydratedToolCall,
} from '@zolt/agent-runtime/protocol/chat';
import { expect, it, vi } from 'vitest';
import { createTestPage, happen, install } from '../testing/test-page';

function draw(payload: Partial<HydratedHistoryPayload>) {
  const page = createTestPage();
  install(page, 'conversation');
  install(page, 'column');
  install(page, 'activity');
  install(page, 'turn');
  install(page, 'tools');
  install(page, 'history').renderHistoryPayload({
    conversationId: 'c',
    title: '',
    messages: [],
    ...payload,
  });
  const texts = (selector: string) =>
    [...page.el.messages.querySelectorAll(selector)].map((element) => element.textContent);
  return { page, texts };
}

const call = (name: string, index: number, status: 'ok' | 'running' = 'ok'): HydratedToolCall => ({
  name,
  toolUseId: `${name}${index}`,
  status,
});

it('renders messages, and combines finished calls of the same tool in one row', () => {
  const read = 'workspace_read_file';
  const { page, texts } = draw({
    messages: [
      { role: 'user', text: 'Look around', toolCalls: [] },
      {
        role: 'assistant',
        text: 'I **see**.',
        toolCalls: [
          call(read, 1),
          call(read, 2),
          call(read, 3, 'running'),
          call(read, 4),
          call('todo_write', 5),
        ],
      },
      { role: 'user', text: '', toolCalls: [] },
      { role: 'assistant', text: '', toolCalls: [call('todo_write', 6)] },
    ],
  });
  expect(texts('.message')).toEqual(['Look around', expect.stringContaining('I see.')]);
  expect(page.el.messages.querySelectorAll('.work-group')).toHaveLength(1);
  const rows = [...page.el.messages.querySelectorAll<HTMLElement>('.tool-row')];
  expect(rows.map((row) => row.dataset.state)).toEqual(['ok', 'stopped', 'ok']);
  expect(rows[0]?.textContent).toContain('2 times');
  expect(page.el.emptyState.isConnected).toBe(false);
});

it('shows that the work has stopped if the conversation ends without an answer', () => {
  const asked: HydratedMessage = { role: 'user', text: 'Make a maze', toolCalls: [] };
  const begun: HydratedMessage = { role: 'assistant', text: '', toolCalls: [call('terminal_run', 1)] };
  const done: HydratedMessage = { role: 'assistant', text: 'Play it!', toolCalls: [] };
  const noticesOf = (payload: Partial<HydratedHistoryPayload>) => draw(payload).texts('.turn-notice');
  expect(noticesOf({ messages: [asked] })).toEqual(['Stopped.']);
  expect(noticesOf({ messages: [asked, begun] })).toEqual(['Stopped.']);
  expect(noticesOf({ messages: [asked, begun], turnInFlight: true })).toEqual([]);
  expect(noticesOf({ messages: [asked, begun, done] })).toEqual([]);
});

it('shows each failed, denied or unfinished call in its own row, with the reason', () => {
  const write = (index: number, failure?: string): HydratedToolCall => ({
    ...call('workspace_write', index),
    ...(failure !== undefined && { failure }),
  });
  const toolCalls = [
    write(1),
    write(2, 'disk full'),
    write(3, 'User denied in chat UI.'),
    write(4, '웹 사무실 화면에서 거부했습니다.'), // stored while the app was set to Korean
    write(5, ''),
    write(6, "'a.js' is not as you last read it. Nothing was written."),
  ];
  const { page, texts } = draw({ messages: [{ role: 'assistant', text: '', toolCalls }] });
  const rows = [...page.el.messages.querySelectorAll<HTMLElement>('.tool-row')];
  expect(rows.map((row) => row.dataset.state)).toEqual([
    'ok',
    'error',
    'denied',
    'denied',
    'stopped',
    'error',
  ]);
  expect(texts('.tool-row-failure')).toEqual([
    'Failed · disk full',
    "Skipped · You didn't approve it",
    'Skipped · Denied from the web office chat.',
    'Stopped',
    'Failed · The file may have changed, so the agent will read it again first',
  ]);
});

it('shows an unfinished call as running during the turn, as done before an answer, and otherwise as stopped', () => {
  const messages = [
    { role: 'assistant' as const, text: '', toolCalls: [call('terminal_run', 1, 'running')] },
  ];
  const answer = { role: 'assistant' as const, text: 'Done.', toolCalls: [] };
  const stateOf = (payload: Partial<HydratedHistoryPayload>) =>
    draw({ messages, ...payload }).page.el.messages.querySelector<HTMLElement>('.work-group')?.dataset.state;
  expect(stateOf({ turnInFlight: true })).toBe('running');
  expect(stateOf({})).toBe('stopped');
  expect(stateOf({ messages: [...messages, answer] })).toBe('ok');
});

it('continues a turn that was running when the page was loaded', () => {
  const read = 'workspace_read_file';
  const { page, texts } = draw({
    turnInFlight: true,
    messages: [
      { role: 'user', text: 'Look around', toolCalls: [] },
      {
        role: 'assistant',
        text: '',
        toolCalls: [call(read, 1), call(read, 2), call('terminal_run', 3, 'running')],
      },
    ],
  });
  expect(page.el.turnStatusDetails.hidden).toBe(false);
  const late = { toolName: read, state: 'ok' as const };
  page.tools.upsertToolCall({ ...late, toolUseId: `${read}2` });
  page.tools.upsertToolCall({ toolName: 'terminal_run', state: 'ok', toolUseId: 'terminal_run3' });
  expect(texts('.tool-row-label')).toEqual(['Read file', 'Run command']);
  expect(texts('.tool-row-meta')).toEqual(['2 times', '']);
  expect(
    [...page.el.messages.querySelectorAll<HTMLElement>('.tool-row')].map((row) => row.dataset.state),
  ).toEqual(['ok', 'ok']);
});

const definition = { name: 'terminal_run', description: '', approvalPolicy: 'approval_required' } as const;
const approval = { conversationId: 'c', toolUseId: 't', toolName: definition.name, input: {}, definition };
const request = { conversationId: 'c', requestId: 'r' };

it.each<[Partial<HydratedHistoryPayload>, string]>([
  [{ pendingApprovals: [approval] }, 'Awaiting approval'],
  [
    { workflow: { phase: 'discovery', pendingQuestion: { ...request, questions: [] } } },
    'Waiting for your answer',
  ],
  [{ pendingFillBlanks: { ...request, lines: [], blanks: [] } }, 'Waiting for your answer'],
])('says that a running turn waits for the student: %j', (waiting, text) => {
  expect(draw({ turnInFlight: true, ...waiting }).page.el.turnStatusText.textContent).toBe(text);
});

it('shows the card that waits for approval, not the earlier plan below it, and then follows the work again', async () => {
  const { page } = draw({});
  install(page, 'approvals');
  install(page, 'plans');
  const { messages, chatScreen } = page.el;
  messages.style.cssText = 'height: 300px; flex: none; overflow-y: auto';
  const planText = 'Draw a maze.\n\n'.repeat(40);
  const plan = { conversationId: 'c', planId: 'p', revision: 1, planText, status: 'accepted' as const };
  const open = () =>
    page.history.renderHistoryPayload({
      conversationId: 'c',
      title: '',
      messages: [],
      turnInFlight: true,
      pendingApprovals: [approval],
      workflow: { phase: 'execution', planHistory: [plan] },
    });
  const allowButton = () => [...messages.querySelectorAll<HTMLElement>('.approval-card button')].at(-1);
  const isInView = () => {
    const { top = 0, bottom = 0 } = allowButton()?.getBoundingClientRect() ?? {};
    const screen = messages.getBoundingClientRect();
    return top > screen.top && bottom < screen.bottom;
  };
  open(); // the lobby still hides the chat
  chatScreen.hidden = false;
  await vi.waitFor(() => expect(isInView()).toBe(true));
  open();
  page.column.scrollToBottom(); // as new content does
  expect(isInView()).toBe(true);

  allowButton()?.click();
  happen(page, 'onApprovalClosed', approval);
  const distance = () => Math.round(messages.scrollHeight - messages.scrollTop - messages.clientHeight);
  await vi.waitFor(() => expect(distance()).toBe(0));
});

it('shows the newest messages first, and adds older ones above without moving them', async () => {
  const idle = vi.spyOn(window, 'requestIdleCallback').mockReturnValue(1);
  const { page, texts } = draw({
    messages: Array.from({ length: 300 }, (_, index) => ({ role: 'user', text: `${index}`, toolCalls: [] })),
  });
  const { messages, chatScreen, jumpLatest } = page.el;
  chatScreen.hidden = false;
  messages.style.cssText = 'height: 300px; flex: none; overflow-y: auto';
  const seen = messages.querySelector('.message');
  expect(seen?.textContent).toBe('270');
  await vi.waitFor(() => {
    messages.scrollTop = 0;
    expect(jumpLatest.hidden).toBe(false);
  });
  const top = seen?.getBoundingClientRect().top;

  for (let piece = 0; piece < idle.mock.calls.length; piece++) {
    idle.mock.calls[piece]?.[0]({ didTimeout: false, timeRemaining: () => 0 });
    await new Promise((resolve) => requestAnimationFrame(resolve));
    expect(seen?.getBoundingClientRect().top).toBe(top);
  }
  expect(texts('.message')).toEqual(Array.from({ length: 300 }, (_, index) => `${index}`));
  idle.mockRestore();
});

const failed = { type: 'turn_failed', turnId: 't', stopReason: 'error' } as const;

it.each<[Partial<HydratedHistoryPayload>, string, RegExp]>([
  [
    { terminalEvent: { ...failed, errorMessage: 'no answer', failure: { code: 'unreachable' } } },
    '.error-line',
    /^Can't reach Zolt/,
  ],
  [
    { terminalEvent: { type: 'turn_completed', turnId: 't', stopReason: 'max_tokens' } },
    '.turn-notice',
    /continue/,
  ],
])('tells how the last turn ended: %j', (payload, selector, text) => {
  expect(draw(payload).texts(selector)).toEqual([expect.stringMatching(text)]);
});

it('renders the cards in order, even if one of them fails', () => {
  const reported = vi.spyOn(window, 'reportError').mockReturnValue();
  const page = createTestPage();
  const drawn: string[] = [];
  const note = (name: string) => () => void drawn.push(name);
  vi.mocked(page.plans.renderHydratedPlanArtifact).mockImplementation(note('past plan'));
  vi.mocked(page.questions.renderDecisionSummary).mockImplementation(() => {
    throw new Error('broken');
  });
  vi.mocked(page.approvals.renderApprovalCard).mockImplementation(note('approval'));
  vi.mocked(page.plans.renderPlanCard).mockImplementation(note('plan'));
  vi.mocked(page.questions.renderChoiceCard).mockImplementation(note('question'));
  vi.mocked(page.questions.renderFillBlanksCard).mockImplementation(note('worksheet'));
  const plan = { conversationId: 'c', planId: 'p', revision: 1, planText: '' };
  install(page, 'history').renderHistoryPayload({
    conversationId: 'c',
    title: '',
    messages: [],
    pendingApprovals: [approval],
    pendingFillBlanks: { ...request, lines: [], blanks: [] },
    workflow: {
      phase: 'plan_review',
      pendingQuestion: { ...request, questions: [] },
      pendingPlan: { ...plan, status: 'open' },
      planHistory: [{ ...plan, status: 'accepted' }],
      decisionHistory: [{ decisionId: 'd', requestId: 'r', kind: 'dismissed', selected: [] }],
    },
  });
  expect(drawn).toEqual(['approval', 'past plan', 'plan', 'question', 'worksheet']);
  expect(reported).toHaveBeenCalledTimes(1);
  reported.mockRestore();
});

it('shows the empty state again when there is nothing to render', () => {
  const { page } = draw({ messages: [{ role: 'user', text: 'Hi', toolCalls: [] }] });
  page.history.renderHistoryPayload(undefined);
  expect(page.column.element).toBeUndefined();
  expect(page.el.emptyState.isConnected).toBe(true);
  expect(page.el.chatColumn.classList.contains('is-first-screen')).toBe(true);
});

it('shows a single notice, without the stored text, if a turn hit the repair limit', () => {
  const { texts } = draw({
    messages: [{ role: 'assistant', text: 'Stopping after 2', toolCalls: [], stopReason: 'repair_cap' }],
    terminalEvent: { type: 'turn_completed', turnId: 't', stopReason: 'repair_cap' } as never,
  });
  expect(texts('.conversation > *')).toEqual(['The work hit a limit and stopped. Ask again to keep going.']);
});
