import { setImmediate } from 'node:timers/promises';

const LONGEST_HOLD_MS = 10;

/** Awaited at every step of long work, it lets the main thread's other work in whenever that has waited a while. */
export function createPauses(): () => Promise<void> | undefined {
  let heldSince = performance.now();
  return () => (performance.now() - heldSince < LONGEST_HOLD_MS ? undefined : pause());

  async function pause() {
    await setImmediate();
    heldSince = performance.now();
  }
}
