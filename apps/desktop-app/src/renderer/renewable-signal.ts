/**
 * The page cannot cancel its requests. Code that waits for an answer keeps the current signal, and ignores the answer
 * if that signal was aborted meanwhile.
 */
export interface RenewableSignal {
  readonly current: AbortSignal;
  /** Aborts the current signal and returns a new one. */
  renew(): AbortSignal;
}

export function createRenewableSignal(): RenewableSignal {
  let controller = new AbortController();
  return {
    get current() {
      return controller.signal;
    },
    renew() {
      controller.abort();
      controller = new AbortController();
      return controller.signal;
    },
  };
}
