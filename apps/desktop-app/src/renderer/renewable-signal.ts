/**
 * Nothing that the page waits for can be called back. Whoever waits keeps the signal of the moment and does nothing
 * more when it has ended meanwhile.
 */
export interface RenewableSignal {
  readonly current: AbortSignal;
  /** Ends the signal, and begins the next one. */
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
