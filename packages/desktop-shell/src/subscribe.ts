import type { EventEmitter } from 'node:events';
import type { Unsubscribe } from './shell';

/** Listens by a function of its own, so that a listener added twice is removed once by each answer. */
export function subscribe<Args extends unknown[]>(
  events: EventEmitter,
  name: string,
  listener: (...args: Args) => void,
): Unsubscribe {
  const own = (...args: Args) => listener(...args);
  events.on(name, own as (...args: unknown[]) => void);
  return () => events.off(name, own as (...args: unknown[]) => void);
}
