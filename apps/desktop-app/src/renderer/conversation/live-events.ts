import type { HydratedHistoryPayload, StreamEventPayload } from '@zolt/agent-runtime/protocol/chat';
import { attempt } from '../attempt';

/** Holds events from the main process until the open conversation's history is rendered, then handles them in order. */
export interface LiveEvents {
  /**
   * Runs the action now, or after the held events. Skips the action if `next`, the host event that follows it, is
   * already rendered.
   */
  dispatch(action: () => void, next?: EventPosition): void;
  /** Renders the event now, or after the held events. Skips an event that is already rendered. */
  dispatchStream(payload: StreamEventPayload): void;
  hold(): void;
  /**
   * Handles the held events. Pass the history if it was just rendered, so that events which it contains are skipped.
   */
  release(history?: HydratedHistoryPayload): void;
  /** Drops the held events, which belong to a folder or an account that was left. */
  forget(): void;
}

export type EventPosition = Pick<StreamEventPayload, 'conversationId' | 'streamId' | 'sequence'>;

type LiveEvent = { action: () => void; next?: EventPosition | undefined } | { payload: StreamEventPayload };

export function createLiveEvents(draw: (payload: StreamEventPayload) => void): LiveEvents {
  let isHolding = true;
  let held: LiveEvent[] = [];
  /** Sequence number of the last rendered event of each agent host, to skip events that arrive again after a reload. */
  const lastDrawn = new Map<string, number>();

  function dispatch(event: LiveEvent): void {
    if (isHolding) held.push(event);
    else run(event);
  }

  function run(event: LiveEvent): void {
    attempt(() => {
      const position = positionOf(event);
      if (position && position.sequence <= (lastDrawn.get(position.streamId) ?? 0)) return;
      if ('action' in event) return event.action();
      lastDrawn.set(event.payload.streamId, event.payload.sequence);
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
      if (history?.streamId) lastDrawn.set(history.streamId, history.streamSequence ?? 0);
      for (const payload of history?.laterEvents ?? []) run({ payload });
      for (const event of waiting) if (!history || !isFromFormerHost(event, history)) run(event);
    },
    forget() {
      held = [];
    },
  };
}

/** Whether the event comes from an earlier agent host of the conversation. The history already contains such events. */
function isFromFormerHost(event: LiveEvent, history: HydratedHistoryPayload): boolean {
  const position = positionOf(event);
  if (!position || history.streamId === undefined) return false;
  return position.conversationId === history.conversationId && position.streamId !== history.streamId;
}

function positionOf(event: LiveEvent): EventPosition | undefined {
  return 'action' in event ? event.next : event.payload;
}
