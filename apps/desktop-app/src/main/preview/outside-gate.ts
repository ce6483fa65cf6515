const MAX_IN_A_ROW = 3;
const PAUSE_MS = 3_000;

/** Lets a page lead the person outside, but not again and again without a pause. */
export function createOutsideGate(now: () => number = Date.now): () => boolean {
  let inARow = 0;
  let triedAt = 0;
  return () => {
    inARow = now() - triedAt < PAUSE_MS ? inARow + 1 : 1;
    triedAt = now();
    return inARow <= MAX_IN_A_ROW;
  };
}
