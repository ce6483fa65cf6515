import type { Readable, Writable } from 'node:stream';

export interface BrowserEvent {
  method: string;
  // biome-ignore lint/suspicious/noExplicitAny: each event of the browser has a shape of its own
  params: any;
  /** Identifies the page that sent the event. Undefined for events of the browser itself. */
  sessionId?: string;
}

/** Sends commands to the browser and receives its events, as JSON messages that each end with a zero byte. */
export interface DevToolsPipe {
  /** The browser runs commands in order. Rejects if the command fails or the browser exits. */
  send<Result>(method: string, params?: object, sessionId?: string): Promise<Result>;
}

export function openDevToolsPipe(
  output: Writable,
  input: Readable,
  onEvent: (event: BrowserEvent) => void,
): DevToolsPipe {
  const waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>();
  let commandCount = 0;
  let isClosed = false;

  readMessages(input, (text) => {
    const message = JSON.parse(text);
    // Deferred, so that code awaiting an earlier response runs before the event is handled.
    if (message.id === undefined) return queueMicrotask(() => onEvent(message));
    const command = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) command?.reject(new Error(message.error.message));
    else command?.resolve(message.result as never);
  });
  output.on('error', () => {}); // `input` closes too when the browser is gone, which is handled below
  input.on('error', () => {});
  input.on('close', () => {
    isClosed = true;
    for (const { reject } of waiting.values()) reject(new Error('The browser has ended.'));
    waiting.clear();
  });

  return {
    send(method, params = {}, sessionId) {
      return new Promise((resolve, reject) => {
        if (isClosed) return reject(new Error('The browser has ended.'));
        const id = ++commandCount;
        waiting.set(id, { resolve, reject });
        output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      });
    },
  };
}

function readMessages(input: Readable, onMessage: (text: string) => void): void {
  let parts: Buffer[] = [];
  input.on('data', (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      onMessage(Buffer.concat([...parts, data.subarray(start, end)]).toString());
      parts = [];
      start = end + 1;
    }
    if (start < data.length) parts.push(data.subarray(start));
  });
}
