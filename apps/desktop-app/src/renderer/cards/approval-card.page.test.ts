import type { ApprovalRequestPayload } from '@zolt/agent-runtime/protocol/cards';
import { expect, it, vi } from 'vitest';
import { page as browserPage } from 'vitest/browser';
import '../styles/index.css';
import '../learning/styles/index.css';
import { createTestPage, happen, install } from '../testing/test-page';
import { createTestWorkbench } from '../testing/test-workbench';

const run: ApprovalRequestPayload = {
  conversationId: 'c',
  toolUseId: 't',
  toolName: 'terminal_run',
  input: { command: '<b>ls</b>' },
  isShellTool: true,
  rememberable: true,
  sandbox: { active: false, reason: 'disabled_by_env' },
  definition: { name: 'terminal_run', description: '', approvalPolicy: 'approval_required' },
};

function show(request: ApprovalRequestPayload, activeClientId = 'c') {
  const column = document.createElement('div');
  const page = createTestPage({
    conversation: { activeClientId },
    column: { placeInColumn: (card) => column.append(card) },
  });
  const approvals = install(page, 'approvals');
  approvals.renderApprovalCard(request);
  const press = (label: string) =>
    [...column.querySelectorAll('button')].find(({ textContent }) => textContent === label)?.click();
  return { page, approvals, column, press };
}

it('shows the command as plain text, and warns if it runs without a sandbox', () => {
  const { column } = show(run);
  expect(column.querySelector('b')).toBeNull();
  expect(column.textContent).toContain('<b>ls</b>');
  expect(column.textContent).toContain("Isolation couldn't start, so the command runs unprotected.");
});

it('offers "Always allow" only for a sandboxed command', () => {
  const labels = (request: ApprovalRequestPayload) =>
    [...show(request).column.querySelectorAll('button')].map(({ textContent }) => textContent);
  expect(labels(run)).toEqual(['Deny', 'Allow']);
  expect(labels({ ...run, sandbox: { active: true } })).toEqual(['Deny', 'Always allow', 'Allow']);
});

it('shows a change as a diff instead of its input', () => {
  const { column } = show({
    ...run,
    toolName: 'workspace_write',
    input: { file_path: 'a.txt', content: 'new' },
    rememberable: false,
    diff: { path: 'a.txt', lines: [{ kind: 'add', text: 'new' }], added: 1, removed: 0, hiddenLines: 4 },
  });
  expect(column.querySelector('.card-diff')?.textContent).toBe('a.txt+1+new … 4 more lines');
  expect(column.querySelector('pre')).toBeNull();
  expect([...column.querySelectorAll('button')].map(({ textContent }) => textContent)).toEqual([
    'Deny',
    'Allow',
  ]);
});

it.each([
  ['platform_deploy', {}, 'Put your project online with a link anyone can open'],
  ['workspace_write', { replacesFile: true }, 'This replaces a file that already exists.'],
  ['workspace_write', {}, undefined],
])(
  'says below the title if a call publishes the project or replaces a file: %s %o',
  (toolName, given, effect) => {
    const { column } = show({ ...run, toolName, input: {}, ...given });
    expect(column.querySelector('.card-title + .card-effect')?.textContent).toBe(effect);
  },
);

it('says that a command stays in the project folder, but not that a publish does', () => {
  const noteOf = (toolName: string) =>
    show({ ...run, toolName, sandbox: { active: true } }).column.querySelector('.sandbox-note')?.textContent;
  expect(noteOf('terminal_run')).toContain('inside this project folder only');
  expect(noteOf('platform_deploy')).toBeUndefined();
});

it('shows direction marks, which could disguise a command or a file name, as codes', () => {
  const name = 'a\u202eb\u2066';
  const diff = {
    path: name,
    lines: [{ kind: 'add' as const, text: name }],
    added: 1,
    removed: 0,
    hiddenLines: 0,
  };
  const cards = [
    show({ ...run, input: { command: name } }),
    show({ ...run, input: { command: name }, diff }),
  ];
  const texts = cards.map(({ column }) => column.textContent ?? '');
  expect(texts.map((text) => text.split('a\\u202eb\\u2066').length - 1)).toEqual([2, 3]);
  expect(texts.join()).not.toMatch(/[\u202e\u2066]/);
});

it('stores the rule for "Always allow" before it allows the call', async () => {
  const { page, press } = show({ ...run, sandbox: { active: true } });
  press('Always allow');
  await vi.waitFor(() => expect(page.zolt.sendApprovalDecision).toHaveBeenCalled());
  expect(page.zolt.setPermissions).toHaveBeenCalledWith({
    action: 'allow',
    toolName: 'terminal_run',
    input: run.input,
    isShellTool: true,
  });
  expect(page.zolt.sendApprovalDecision).toHaveBeenCalledWith({
    conversationId: 'c',
    toolUseId: 't',
    approved: true,
  });
});

it('lets the student decide again after a failure, and removes the card when the request is closed', async () => {
  const { page, approvals, column, press } = show(run);
  const refusal = new Error('gone');
  vi.mocked(page.zolt.sendApprovalDecision).mockRejectedValue(refusal);
  press('Deny');
  expect(column.querySelector('button')?.disabled).toBe(true);
  expect(page.composer.focus).toHaveBeenCalled();
  await vi.waitFor(() => expect(page.column.appendFailure).toHaveBeenCalledWith(refusal));
  expect(column.querySelector('button')?.disabled).toBe(false);
  approvals.renderApprovalCard(run);
  expect(column.children).toHaveLength(1);
  happen(page, 'onApprovalClosed', { conversationId: 'c', toolUseId: 't' });
  expect(column.children).toHaveLength(0);
});

it('ignores requests of other conversations', () => {
  expect(show(run, 'other').column.children).toHaveLength(0);
});

it.each([
  ['the previous card, but does not wait for a pause', false, [300], 400],
  ['the game that the card replaces, until the student pauses', true, [500], 1_100],
  ['the game that the card replaces, but for two seconds at most', true, [500, 1_000, 1_500], 2_000],
])('ignores clicks that were meant for %s', (_what, isInPlaceOfGame, pressesAt, takesAt) => {
  const { page } = createTestWorkbench({}, 800);
  const { renderApprovalCard } = install(page, 'approvals');
  if (isInPlaceOfGame) page.el.paneToggle.click();
  vi.useFakeTimers();
  document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  vi.advanceTimersByTime(isInPlaceOfGame ? 1_000 : 200);
  renderApprovalCard(run);
  const card = vi.mocked(page.column.placeInColumn).mock.lastCall?.[0];
  const actions = card?.querySelector<HTMLElement>('.card-actions');
  for (let now = 0; now < takesAt; now += 100) {
    if (pressesAt.includes(now)) document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }));
    expect([now, actions?.inert]).toEqual([now, true]);
    vi.advanceTimersByTime(100);
  }
  expect(actions?.inert).toBe(false);
  vi.advanceTimersByTime(1_000);
  renderApprovalCard({ ...run, toolUseId: 'next' });
  const next = vi.mocked(page.column.placeInColumn).mock.lastCall?.[0];
  expect(next?.querySelector<HTMLElement>('.card-actions')?.inert).toBe(false); // the last press was too long ago
  vi.useRealTimers();
});

it('shows the chat if the pane covers it, unless the student is writing a note', () => {
  const { page } = createTestWorkbench({}, 800);
  const { renderApprovalCard } = install(page, 'approvals');
  page.el.paneToggle.click();
  page.pane.setPaneTab('notes', true);
  page.el.notesTextarea.focus();
  renderApprovalCard(run);
  expect(page.el.chatColumn.hidden).toBe(true);
  page.el.notesTextarea.blur();
  renderApprovalCard({ ...run, toolUseId: 'next' });
  expect(page.el.chatColumn.hidden).toBe(false);
});

it('shows paragraphs of a plan like its lists, not in the small text of the course’s cards', () => {
  const page = createTestPage();
  for (const name of ['column', 'plans'] as const) install(page, name);
  const planText = 'We draw:\n\n1. A maze';
  page.plans.renderPlanCard({ conversationId: 'c', planId: 'p', revision: 1, planText, status: 'open' });
  const [paragraph, item] = ['p', 'li'].map((name) => {
    const part = page.el.messages.querySelector(`.plan-preview ${name}`) as HTMLElement;
    const { color, fontSize } = getComputedStyle(part);
    return [color, fontSize];
  });
  expect(paragraph).toEqual(item);
});

const ROW =
  '<div class="now-row"><button class="now-head">Jump</button></div><button class="now-summary">Up</button>';
const BRIEF = '<div class="now-body"><p style="height: 900px"></p></div>';

it.each([
  [1100, 760, 'folded'],
  [1100, 600, 'folded'],
  [720, 480, 'folded'],
  [1100, 760, 'open'],
  [720, 480, 'open'],
  [550, 380, 'folded'], // the default window size at a zoom of 200 %
])(
  'keeps the question and the buttons visible beside a task list, at %i × %i with the mission %s',
  async (width, height, mission) => {
    await browserPage.viewport(width, height);
    const page = createTestPage();
    page.el.chatScreen.hidden = false;
    page.el.turnStatus.hidden = false;
    page.el.promptChips.hidden = false;
    page.el.promptChips.textContent = 'Make it jump';
    page.el.learningNowCard.hidden = false;
    page.el.learningNowCard.innerHTML = `${ROW}${mission === 'open' ? BRIEF : ''}`;
    for (const name of ['column', 'todos', 'approvals'] as const) install(page, name);
    page.column.updateFirstScreen();
    page.todos.renderTodos(Array.from({ length: 8 }, () => ({ content: 'Draw', status: 'pending' })));
    const lines = Array.from({ length: 80 }, () => ({ kind: 'add' as const, text: '<p>' }));
    const diff = { path: 'index.html', lines, added: 80, removed: 0, hiddenLines: 0 };
    page.approvals.renderApprovalCard({ ...run, input: { command: 'cd a\nls\nrm b' }, diff });
    page.el.messages.scrollTop = page.el.messages.scrollHeight;
    const edges = ['.card-title', '.card-summary', '.card-actions'].flatMap((part) => {
      const { top, bottom } = page.el.messages.querySelector(part)?.getBoundingClientRect() ?? new DOMRect();
      return [top, bottom];
    });
    const { top, bottom } = page.el.messages.getBoundingClientRect();
    const inOrder = [top, ...edges, bottom];
    expect(inOrder).toEqual(inOrder.toSorted((a, b) => a - b)); // edges in this order mean that nothing overlaps
  },
);

it('stays collapsed in a low window while the student is typing, until they open it', async () => {
  await browserPage.viewport(550, 380);
  const page = createTestPage();
  page.el.chatScreen.hidden = false;
  for (const name of ['column', 'approvals'] as const) install(page, name);
  page.el.input.value = 'And a dra';
  page.el.input.focus();
  page.approvals.renderApprovalCard(run);
  const isShown = (selector: string) => document.querySelector(selector)?.checkVisibility();
  expect([isShown('#composer'), isShown('.approval-card .card-actions')]).toEqual([true, false]);
  document.querySelector<HTMLElement>('.card-opener')?.click();
  expect([isShown('#composer'), isShown('.approval-card .card-actions')]).toEqual([false, true]);
  expect(document.activeElement).toBe(document.querySelector('.approval-card'));
});
