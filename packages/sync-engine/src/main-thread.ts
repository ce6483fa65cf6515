import { setImmediate } from 'node:timers/promises';

/** Long work asks at every step whether it is time to pause, so that the main thread's other work gets in. */
export interface Pacer {
  isPauseDue(): boolean;
  pause(): Promise<void>;
}

const LONGEST_HOLD_MS = 5;

export function createPacer(): Pacer {
  let heldSince = Number.NEGATIVE_INFINITY; // whatever came before may have held the thread already
  return {
    isPauseDue: () => performance.now() - heldSince > LONGEST_HOLD_MS,
    async pause() {
      await setImmediate();
      heldSince = performance.now();
    },
  };
}

/** Takes each item of a long list in turn, with pauses. */
export async function forEachPaced<T>(items: Iterable<T>, take: (item: T) => void): Promise<void> {
  const pacer = createPacer();
  for (const item of items) {
    if (pacer.isPauseDue()) await pacer.pause();
    take(item);
  }
}
