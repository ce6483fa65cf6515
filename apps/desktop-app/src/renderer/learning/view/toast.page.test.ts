import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createToast } from './toast';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('says what a long wait is for, to those who listen as well, and nothing of it once that is over', async () => {
  const listener = document.createElement('p');
  const window = document.createElement('main');
  const toast = createToast(listener, (line) => window.append(line));
  const said = () => [window.textContent, listener.textContent];
  let arrive = () => {};
  const waited = toast.explainWait('Wait.', new Promise<void>((resolve) => (arrive = resolve)));
  expect(said()).toEqual(['', '']);
  vi.advanceTimersByTime(5_000);
  expect(said()).toEqual(['Wait.', 'Wait.']);
  arrive();
  await waited;
  expect(said()).toEqual(['', '']);
});
