import { expect, it, vi } from 'vitest';
import { acquireWorkspaceLease, isWorkspaceBusy } from './workspace-lease';

it('lets nobody overtake the holder when one in the middle of the line leaves', async () => {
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
