import type { ConversationRow } from '@zolt/agent-runtime/protocol/chat';
import { expect, test } from 'vitest';
import { conversationMark, groupConversationsByTime } from './conversation-list';

const t = (key: string) => key;
const HOUR_MS = 3_600_000;

const row = (lastSeenAt: string, more: Partial<ConversationRow> = {}): ConversationRow => ({
  clientId: lastSeenAt,
  serverId: '',
  title: '',
  lastSeenAt,
  ...more,
});
const ago = (hours: number) => row(new Date(Date.now() - hours * HOUR_MS).toISOString());

test('conversations are grouped by their age, in the order of the list', () => {
  const rows = [ago(-5), ago(23), ago(25), ago(24 * 6.9), row('?'), ago(24 * 29), ago(24 * 31), ago(1)];
  expect(groupConversationsByTime(t, rows).map(({ label, rows: members }) => [label, members])).toEqual([
    ['convGroup.today', [rows[0], rows[1], rows[7]]],
    ['convGroup.yesterday', [rows[2]]],
    ['convGroup.last7Days', [rows[3]]],
    ['convGroup.last30Days', [rows[5]]],
    ['convGroup.older', [rows[4], rows[6]]],
  ]);
});

test('a running conversation that waits for the student is marked as waiting', () => {
  expect(conversationMark(t, row('', { running: true, awaiting: true }))?.ariaLabel).toBe('conv.awaiting');
  expect(conversationMark(t, row('', { running: true }))?.ariaLabel).toBe('conv.running');
  expect(conversationMark(t, row(''))).toBeUndefined();
});
