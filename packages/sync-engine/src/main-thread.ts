import { setImmediate } from 'node:timers/promises';

/** Lets long work pause regularly, so that the main thread stays responsive. */
export interface Pacer {
  isPauseDue(): boolean;
  pause(): Promise<void>;
}

const LONGEST_HOLD_MS = 5;

export function createPacer(): Pacer {
  let heldSince = Number.NEGATIVE_INFINITY; // the first pause is due at once: earlier work may have blocked the thread
  return {
    isPauseDue: () => performance.now() - heldSince > LONGEST_HOLD_MS,
    async pause() {
      await setImmediate();
      heldSince = performance.now();
    },
  };
}

/** Calls `take` for each item, with pauses that keep the main thread responsive. */
export async function forEachPaced<T>(items: Iterable<T>, take: (item: T) => void): Promise<void> {
  const pacer = createPacer();
  for (const item of items) {
    if (pacer.isPauseDue()) await pacer.pause();
    take(item);
  }
}
