import type { SendToRenderer } from '../protocol';

/**
 * Waits for work that others have begun, but not for ever: when it takes too long, it is told to give up, and nobody
 * waits any more. The page hears when somebody has to wait.
 */
export type Patience = (work: Promise<unknown>, giveUp: () => void) => Promise<void>;

const LONGEST_WAIT_MS = 60_000;
const UNNOTICED_WAIT_MS = 1_000;

export function createPatience(send: SendToRenderer): Patience {
  let told = 0;
  /** The line stays until nobody waits any more. */
  function tell(change: number): void {
    const before = told > 0;
    told += change;
    if (before !== told > 0) send('EARLIER_WORK_AWAITED', told > 0);
  }

  return async (work, giveUp) => {
    let isTold = false;
    const notice = setTimeout(() => {
      isTold = true;
      tell(1);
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
      if (isTold) tell(-1);
    });
  };
}
