import type { HydratedHistoryPayload, StreamEventPayload } from '@zolt/agent-runtime/protocol/chat';
import { attempt } from '../attempt';

/** What the main process tells waits until the open conversation's history is drawn, and then follows in order. */
export interface LiveEvents {
  /**
   * Runs the action now, or after what is held. One that comes just before an event of an agent host is dropped
   * when that event is drawn by then.
   */
  dispatch(action: () => void, next?: EventPlace): void;
  /** Draws the event likewise, unless it is drawn already. */
  dispatchStream(payload: StreamEventPayload): void;
  hold(): void;
  /** Goes on from a history that has just been drawn, or from where the page was. */
  release(history?: HydratedHistoryPayload): void;
  /** Drops what is held: it belongs to a context that is gone. */
  forget(): void;
}

export type EventPlace = Pick<StreamEventPayload, 'conversationId' | 'streamId' | 'sequence'>;

type LiveEvent = { action: () => void; next?: EventPlace | undefined } | { payload: StreamEventPayload };

export function createLiveEvents(draw: (payload: StreamEventPayload) => void): LiveEvents {
  let isHolding = true;
  let held: LiveEvent[] = [];
  /** How far each agent host's events are drawn; a page that has just loaded gets some again, after its history. */
  const drawnThrough = new Map<string, number>();

  function dispatch(event: LiveEvent): void {
    if (isHolding) held.push(event);
    else run(event);
  }

  function run(event: LiveEvent): void {
    attempt(() => {
      const place = placeOf(event);
      if (place && place.sequence <= (drawnThrough.get(place.streamId) ?? 0)) return;
      if ('action' in event) return event.action();
      drawnThrough.set(event.payload.streamId, event.payload.sequence);
      draw(event.payload);
    });
  }

  return {
    dispatch: (action, next) => dispatch({ action, next }),
    dispatchStream: (payload) => dispatch({ payload }),
    hold() {
      isHolding = true;
    },
    release(history) {
      isHolding = false;
      const waiting = held;
      held = [];
      if (history?.streamId) drawnThrough.set(history.streamId, history.streamSequence ?? 0);
      for (const payload of history?.laterEvents ?? []) run({ payload });
      for (const event of waiting) if (!history || !isFromFormerHost(event, history)) run(event);
    },
    forget() {
      held = [];
    },
  };
}

/** What the conversation's earlier agent hosts told is in its history. */
function isFromFormerHost(event: LiveEvent, history: HydratedHistoryPayload): boolean {
  const place = placeOf(event);
  if (!place || history.streamId === undefined) return false;
  return place.conversationId === history.conversationId && place.streamId !== history.streamId;
}

function placeOf(event: LiveEvent): EventPlace | undefined {
  return 'action' in event ? event.next : event.payload;
}
