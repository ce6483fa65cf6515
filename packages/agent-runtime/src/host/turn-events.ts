import type { HostLifecycleEvent } from '../protocol/chat';

export interface NumberedEvent {
  event: HostLifecycleEvent;
  sequence: number;
}

/** Numbers a host's events and remembers which of them the conversation record already holds. */
export interface TurnEvents {
  emit(event: HostLifecycleEvent): void;
  /** The record now holds the effect of everything emitted so far. */
  markSnapshot(): void;
  readonly hydratedThroughSequence: number;
  readonly nextSequence: number;
  /** What a reader of the record still misses. */
  sinceSnapshot(): readonly NumberedEvent[];
}

export function createTurnEvents(deliver: (event: HostLifecycleEvent, sequence: number) => void): TurnEvents {
  let sequence = 0;
  let hydratedThroughSequence = 0;
  let missing: NumberedEvent[] = [];
  return {
    emit(event) {
      sequence += 1;
      missing.push({ event, sequence });
      deliver(event, sequence);
    },
    markSnapshot() {
      hydratedThroughSequence = sequence;
      missing = [];
    },
    get hydratedThroughSequence() {
      return hydratedThroughSequence;
    },
    get nextSequence() {
      return sequence + 1;
    },
    sinceSnapshot: () => missing,
  };
}
