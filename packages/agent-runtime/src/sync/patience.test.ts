import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPatience } from './patience';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('tells the page about long waits, and gives up after a minute', async () => {
  const told: unknown[] = [];
  const waitPatiently = createPatience((_, ...[payload]) => void told.push(payload));
  const giveUp = vi.fn();
  const isOver = vi.fn();

  await waitPatiently(Promise.resolve(), giveUp);
  void waitPatiently(new Promise(() => {}), giveUp).then(isOver);
  const other = waitPatiently(new Promise((resolve) => setTimeout(resolve, 5_000)), giveUp);
  expect(told).toEqual([]);
  await vi.advanceTimersByTimeAsync(5_000);
  await other;
  await vi.advanceTimersByTimeAsync(54_000);
  expect([told, giveUp.mock.calls.length, isOver.mock.calls.length]).toEqual([[true], 0, 0]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect([told, giveUp.mock.calls.length, isOver.mock.calls.length]).toEqual([[true, false], 1, 1]);
});
