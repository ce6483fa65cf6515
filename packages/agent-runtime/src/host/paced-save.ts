/** Saves a record that changes often, and grows, without spending all the time on it. */
export interface PacedSave {
  now(): void;
  /** Saves at once, or after a pause that grows with the time that a save takes. */
  soon(): void;
  /** Saves at once what waits for the end of a pause. */
  catchUp(): void;
}

/** Saving takes at most this part of the time. */
const SHARE_OF_TIME = 0.1;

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
      pauseEnd = end + (end - start) / SHARE_OF_TIME;
    }
  }

  function catchUp(): void {
    if (!waiting) return;
    try {
      now();
    } catch (error) {
      // Nobody waits for this save. The one at the end of the turn fails where it is heard.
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
