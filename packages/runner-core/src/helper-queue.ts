/** The helpers of one turn. Each makes up to 20 requests of its own, which the student's quota pays for. */
export interface HelperQueue {
  /** Starts a helper as soon as there is room for it; nothing when the turn has had as many as it may. */
  run<T>(helper: () => Promise<T>): Promise<T> | undefined;
  /** For the end of the turn: whoever still waits never starts. */
  close(): void;
}

export const MAX_HELPERS_AT_ONCE = 4;
export const MAX_HELPERS_IN_TURN = 16;

export function createHelperQueue(): HelperQueue {
  let taken = 0;
  let running = 0;
  let waiting: (() => void)[] = [];

  async function inTurn<T>(helper: () => Promise<T>): Promise<T> {
    if (running < MAX_HELPERS_AT_ONCE) running += 1;
    else await new Promise<void>((takePlace) => waiting.push(takePlace));
    try {
      return await helper();
    } finally {
      const takePlace = waiting.shift();
      if (takePlace) takePlace();
      else running -= 1;
    }
  }

  return {
    run(helper) {
      if (taken === MAX_HELPERS_IN_TURN) return undefined;
      taken += 1;
      return inTurn(helper);
    },
    close() {
      waiting = [];
    },
  };
}
