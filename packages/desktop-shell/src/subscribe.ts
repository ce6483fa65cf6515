import type { EventEmitter } from 'node:events';
import type { Unsubscribe } from './shell';

/** Adds a listener. If the same listener is added twice, each returned function removes only one subscription. */
export function subscribe<Args extends unknown[]>(
  events: EventEmitter,
  name: string,
  listener: (...args: Args) => void,
): Unsubscribe {
  const wrapper = (...args: Args) => listener(...args);
  events.on(name, wrapper as (...args: unknown[]) => void);
  return () => events.off(name, wrapper as (...args: unknown[]) => void);
}
