/** Lets others wait for the page that is on its way, if there is one. */
export interface Arrival {
  depart(): void;
  /** The page is there, or will not come. */
  arrive(): void;
  /** Settles at once when no page is on its way. */
  wait(): Promise<void>;
  isAwaited(): boolean;
}

export function createArrival(): Arrival {
  let awaited: { promise: Promise<void>; end(): void } | undefined;
  return {
    depart() {
      if (awaited) return;
      let end = () => {};
      const promise = new Promise<void>((resolve) => {
        end = resolve;
      });
      awaited = { promise, end };
    },
    arrive() {
      awaited?.end();
      awaited = undefined;
    },
    wait: async () => awaited?.promise,
    isAwaited: () => awaited !== undefined,
  };
}
