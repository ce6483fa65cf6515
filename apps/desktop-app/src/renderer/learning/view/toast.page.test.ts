import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createToast } from './toast';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('explains a long wait on screen and to screen readers until it is over', async () => {
  const liveRegion = document.createElement('p');
  const window = document.createElement('main');
  const toast = createToast(liveRegion, (line) => window.append(line));
  const said = () => [window.textContent, liveRegion.textContent];
  let arrive = () => {};
  const waited = toast.explainWait('Wait.', new Promise<void>((resolve) => (arrive = resolve)));
  expect(said()).toEqual(['', '']);
  vi.advanceTimersByTime(5_000);
  expect(said()).toEqual(['Wait.', 'Wait.']);
  arrive();
  await waited;
  expect(said()).toEqual(['', '']);
});
