import type { HostLifecycleEvent } from '../protocol/chat';

export interface NumberedEvent {
  event: HostLifecycleEvent;
  sequence: number;
}

/** Numbers a host's events, and keeps those that the conversation record does not include yet. */
export interface TurnEvents {
  emit(event: HostLifecycleEvent): void;
  /** Call this when the record includes all events so far. */
  markSnapshot(): void;
  readonly hydratedThroughSequence: number;
  readonly nextSequence: number;
  /** Events that the record does not include yet. */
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
