import { setMaxListeners } from 'node:events';

/** Reserves a conversation for one turn or plan decision. Other code can cancel this task and wait for its end. */
export interface Reservation {
  readonly signal: AbortSignal;
  /** Resolves once the task has cleaned up. */
  readonly released: Promise<void>;
  cancel(): void;
  release(): void;
}

export function createReservation(): Reservation {
  const controller = new AbortController();
  setMaxListeners(0, controller.signal); // every tool call of a turn adds a listener to this signal
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  return {
    signal: controller.signal,
    released,
    cancel: () => controller.abort('user cancelled'),
    release,
  };
}
