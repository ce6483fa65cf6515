import type { HydratedHistoryPayload, HydratedToolCall } from '@zolt/agent-runtime/protocol';
import { expect, it } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

function draw(payload: Partial<HydratedHistoryPayload>) {
  const page = createTestPage();
  install(page, 'column');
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

it('draws messages, and folds finished calls of the same tool into one row', () => {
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

it('shows a call that still runs as running, and only in a turn that does', () => {
  const messages = [
    { role: 'assistant' as const, text: '', toolCalls: [call('terminal_run', 1, 'running')] },
  ];
  const stateOf = (payload: Partial<HydratedHistoryPayload>) =>
    draw({ ...payload, messages }).page.el.messages.querySelector<HTMLElement>('.work-group')?.dataset.state;
  expect(stateOf({ turnInFlight: true })).toBe('running');
  expect(stateOf({})).toBe('stopped');
});

it.each<[Partial<HydratedHistoryPayload>, string, RegExp]>([
  [
    { terminalEvent: { type: 'turn_failed', turnId: 't', stopReason: 'error', errorMessage: 'no answer' } },
    '.error-line',
    /^no answer$/,
  ],
  [
    { terminalEvent: { type: 'turn_completed', turnId: 't', stopReason: 'max_tokens' } },
    '.turn-notice',
    /continue/,
  ],
])('tells how the last turn ended: %j', (payload, selector, text) => {
  expect(draw(payload).texts(selector)).toEqual([expect.stringMatching(text)]);
});

it('shows the empty state again when there is nothing to draw', () => {
  const { page } = draw({ messages: [{ role: 'user', text: 'Hi', toolCalls: [] }] });
  page.history.renderHistoryPayload(undefined);
  expect(page.column.element).toBeUndefined();
  expect(page.el.emptyState.isConnected).toBe(true);
  expect(page.el.chatColumn.classList.contains('is-first-screen')).toBe(true);
});
