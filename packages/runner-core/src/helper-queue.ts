/** Limits the sub-agents of a turn, because each may use up 20 model requests of the student's quota. */
export interface HelperQueue {
  /** Runs a sub-agent as soon as there is room for it. Returns undefined once the turn has used up its sub-agents. */
  run<T>(helper: () => Promise<T>): Promise<T> | undefined;
  /** Call this at the end of the turn. Sub-agents that are still waiting never start. */
  close(): void;
}

export const MAX_HELPERS_AT_ONCE = 4;
export const MAX_HELPERS_IN_TURN = 16;

export function createHelperQueue(): HelperQueue {
  let total = 0;
  let running = 0;
  let waiting: (() => void)[] = [];

  async function runWhenFree<T>(helper: () => Promise<T>): Promise<T> {
    if (running < MAX_HELPERS_AT_ONCE) running += 1;
    else await new Promise<void>((start) => waiting.push(start));
    try {
      return await helper();
    } finally {
      const start = waiting.shift();
      if (start) start();
      else running -= 1;
    }
  }

  return {
    run(helper) {
      if (total === MAX_HELPERS_IN_TURN) return undefined;
      total += 1;
      return runWhenFree(helper);
    },
    close() {
      waiting = [];
    },
  };
}
