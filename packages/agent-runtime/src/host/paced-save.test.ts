/*
 * Checks when a paced save runs at once, waits for the end of a pause, or is dropped, on a fake
 * clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createPacedSave } from './paced-save';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('saves changes from a pause at its end, unless another save comes first', () => {
  // A save takes 10 ms of fake time, so at a share of 0.1 the pause lasts 100 ms.
  const save = vi.fn(() => void vi.advanceTimersByTime(10));
  const saving = createPacedSave(save);
  saving.soon();
  saving.soon();
  saving.soon();
  expect(save).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(100);
  expect(save).toHaveBeenCalledTimes(2);

  saving.soon();
  saving.now();
  saving.catchUp();
  vi.advanceTimersByTime(1_000);
  expect(save).toHaveBeenCalledTimes(3);

  saving.soon();
  saving.soon();
  saving.catchUp();
  expect(save).toHaveBeenCalledTimes(5);
});
