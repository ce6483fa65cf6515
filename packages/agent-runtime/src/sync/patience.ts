import type { SendToRenderer } from '../protocol';

/**
 * Waits for earlier work, but not forever: after a time limit, calls `giveUp` and resolves. Tells the page if the wait
 * takes longer than a moment.
 */
export type Patience = (work: Promise<unknown>, giveUp: () => void) => Promise<void>;

const LONGEST_WAIT_MS = 60_000;
const UNNOTICED_WAIT_MS = 1_000;

export function createPatience(send: SendToRenderer): Patience {
  let longWaits = 0;
  /** Long waits may overlap: the page shows its notice until the last one ends. */
  function countLongWait(change: number): void {
    const wasShown = longWaits > 0;
    longWaits += change;
    if (wasShown !== longWaits > 0) send('EARLIER_WORK_AWAITED', longWaits > 0);
  }

  return async (work, giveUp) => {
    let isLong = false;
    const notice = setTimeout(() => {
      isLong = true;
      countLongWait(1);
    }, UNNOTICED_WAIT_MS);
    let limit: NodeJS.Timeout | undefined;
    const isLate = new Promise<void>((resolve) => {
      limit = setTimeout(() => {
        giveUp();
        resolve();
      }, LONGEST_WAIT_MS);
    });
    await Promise.race([work, isLate]).finally(() => {
      clearTimeout(notice);
      clearTimeout(limit);
      if (isLong) countLongWait(-1);
    });
  };
}
