import { expect, it, vi } from 'vitest';
import { acquireWorkspaceLease, isWorkspaceBusy } from './workspace-lease';

it('does not give the folder to the next turn too early when a waiting turn is cancelled', async () => {
  const first = await acquireWorkspaceLease('/game');
  const controller = new AbortController();
  const second = acquireWorkspaceLease('/game', controller.signal);
  const order: string[] = [];
  const third = acquireWorkspaceLease('/game').then((lease) => {
    order.push('third has it');
    return lease;
  });

  controller.abort();
  await expect(second).rejects.toMatchObject({ name: 'AbortError', message: 'The operation was aborted.' });
  order.push('first lets go');
  first.release();
  (await third).release();
  expect(order).toEqual(['first lets go', 'third has it']);
  await vi.waitFor(() => expect(isWorkspaceBusy('/game')).toBe(false));
});
