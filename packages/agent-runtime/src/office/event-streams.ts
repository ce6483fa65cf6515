/*
 * Sends server-sent events to every response that is still open. One map from a response to its
 * heartbeat timer is both the list of listeners and the record of what to clear. An entry is added
 * by `open` and leaves when the connection closes or when `endAll` runs, whichever comes first.
 */
import type { ServerResponse } from 'node:http';

/** The open event streams of paired pages. A page that connects later does not get earlier events. */
export interface EventStreams {
  open(response: ServerResponse): void;
  publish(event: object): void;
  endAll(): void;
  count(): number;
}

/** Keeps proxies and browsers from closing an idle connection. */
export const HEARTBEAT_MS = 25_000;

export function createEventStreams(): EventStreams {
  const heartbeats = new Map<ServerResponse, NodeJS.Timeout>();

  // May run twice for one response, from `endAll` and then from 'close'. The second run finds no
  // timer and no entry, and does nothing.
  function forget(response: ServerResponse): void {
    clearInterval(heartbeats.get(response));
    heartbeats.delete(response);
  }

  return {
    open(response) {
      response.writeHead(200, {
        'content-type': 'text/event-stream; charset=utf-8',
        'cache-control': 'no-cache, no-transform',
        connection: 'keep-alive',
      });
      response.write(': open\n\n');
      heartbeats.set(
        response,
        setInterval(() => response.write(': ping\n\n'), HEARTBEAT_MS),
      );
      response.on('close', () => forget(response));
    },
    publish(event) {
      if (heartbeats.size === 0) return;
      const record = `data: ${JSON.stringify(event)}\n\n`;
      for (const response of heartbeats.keys()) response.write(record);
    },
    endAll() {
      for (const response of [...heartbeats.keys()]) {
        forget(response);
        response.end();
      }
    },
    count: () => heartbeats.size,
  };
}
