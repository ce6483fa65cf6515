const MAX_IN_A_ROW = 3;
const PAUSE_MS = 3_000;

/** Returns a check that fails when a page opens the student's browser too often in a row. */
export function createBrowserLimit(now: () => number = Date.now): () => boolean {
  let inARow = 0;
  let triedAt = 0;
  return () => {
    inARow = now() - triedAt < PAUSE_MS ? inARow + 1 : 1;
    triedAt = now();
    return inARow <= MAX_IN_A_ROW;
  };
}
