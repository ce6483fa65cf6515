/** Saves a record that changes often, without spending too much time on saving. */
export interface PacedSave {
  now(): void;
  /** Saves at once, or after a pause if the last save was recent. The longer that save took, the longer the pause. */
  soon(): void;
  /** Saves at once if a save is waiting for the end of a pause. */
  catchUp(): void;
}

/** Largest share of the time that `soon` may spend on saving. */
const MAX_TIME_SHARE = 0.1;

export function createPacedSave(save: () => void): PacedSave {
  let pauseEnd = 0;
  let waiting: NodeJS.Timeout | undefined;

  function now(): void {
    clearTimeout(waiting);
    waiting = undefined;
    const start = performance.now();
    try {
      save();
    } finally {
      const end = performance.now();
      pauseEnd = end + (end - start) / MAX_TIME_SHARE;
    }
  }

  function catchUp(): void {
    if (!waiting) return;
    try {
      now();
    } catch (error) {
      // Only logged: the turn saves again at its end, and throws if that fails too.
      console.warn('[ZOLT] conversation save failed:', error);
    }
  }

  return {
    now,
    soon() {
      const pause = pauseEnd - performance.now();
      if (pause <= 0) now();
      else waiting ??= setTimeout(catchUp, pause);
    },
    catchUp,
  };
}
