import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import type { MessageBoxAnswer } from '@zolt/desktop-shell/shell';
import { expect, it, vi } from 'vitest';
import { resolveConflict, resolveUnasked } from './resolve-conflict';

const remote = { path: 'a.txt', content: 'a', sizeBytes: 1, mimeType: 'text/plain', updatedAt: '' };

it.each<{ wasHere?: boolean; answer: MessageBoxAnswer | undefined; decision: unknown }>([
  { answer: { button: 0, isChecked: true }, decision: { decision: 'keep_local', isForAll: true } },
  { answer: { button: 1, isChecked: false }, decision: { decision: 'keep_remote', isForAll: false } },
  { answer: undefined, decision: 'keep_both' },
  { wasHere: false, answer: { button: 0, isChecked: false }, decision: 'keep_remote' },
])('returns the student’s decision: $answer, $wasHere', async ({ wasHere = true, answer, decision }) => {
  const answerMessage = vi.fn(() => answer as MessageBoxAnswer);
  const pair = { relPath: 'a.txt', local: null, remote, wasHere };
  const resolved = resolveConflict(createMemoryShell({ answerMessage }), pair, new AbortController().signal);
  expect(await resolved).toEqual(decision);
  expect(answerMessage).toHaveBeenCalledTimes(wasHere ? 1 : 0);
  expect(await resolveUnasked(pair)).toBe(wasHere ? 'keep_both' : 'keep_remote');
});
