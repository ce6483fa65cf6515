import { setMaxListeners } from 'node:events';

/** Holds a conversation for one piece of work, which others can cancel and wait for. */
export interface Reservation {
  readonly signal: AbortSignal;
  /** Settles once the work has finished its clean-up. */
  readonly released: Promise<void>;
  cancel(): void;
  release(): void;
}

export function createReservation(): Reservation {
  const controller = new AbortController();
  setMaxListeners(0, controller.signal); // every tool call of a turn listens to its one signal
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
