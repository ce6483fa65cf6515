/** Aborts a call unless `restart` is called in time. */
export interface Limit {
  readonly reached: boolean;
  restart(extraMs?: number): void;
  stop(): void;
}

type Sent = Uint8Array | ReadableStream<Uint8Array>;

const PIECE_BYTES = 64 * 1024;
/** The system buffers up to this much data, and does not tell when the network has sent it. */
const MAX_BUFFERED_BYTES = 512 * 1024;
const SLOWEST_UPLOAD_BYTES_PER_MS = 10;
/** Without `redirect` and `window`, Node keeps all sent data in case it must send it again. */
const SENT_ONCE = { duplex: 'half', redirect: 'error', window: null } as const;

export function startLimit(call: AbortController, timeoutMs: number): Limit {
  let reached = false;
  let timer: NodeJS.Timeout | undefined;
  function restart(extraMs = 0): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      reached = true;
      call.abort(new Error(`no sign of life for ${timeoutMs / 1000} s`));
    }, timeoutMs + extraMs);
  }
  restart();
  return {
    get reached() {
      return reached;
    },
    restart,
    stop: () => clearTimeout(timer),
  };
}

/**
 * Returns a `fetch` that aborts after `limitMs` without any data sent or received, including the response body. A slow
 * transfer may take any time.
 */
export function fetchUnlessSilent(limitMs: number, send: typeof fetch = fetch): typeof fetch {
  return async (input, init = {}) => {
    const call = new AbortController();
    const caller = init.signal;
    const onCallerAbort = () => call.abort(caller?.reason);
    if (caller?.aborted) onCallerAbort();
    caller?.addEventListener('abort', onCallerAbort);
    const limit = startLimit(call, limitMs);
    let isAnswered = false; // some servers answer before they have received everything
    const onTaken = (extraMs?: number) => {
      if (!isAnswered) limit.restart(extraMs);
    };
    const end = () => {
      limit.stop();
      caller?.removeEventListener('abort', onCallerAbort);
    };
    try {
      const response = await send(input, { ...inPieces(init, onTaken), signal: call.signal });
      isAnswered = true;
      limit.stop();
      if (!response.body) {
        end();
        return response;
      }
      const pieces = receivePieces(response.body, call.signal, limit, end);
      return new Response(ReadableStream.from(pieces), response);
    } catch (error) {
      end();
      throw error;
    }
  };
}

/**
 * Returns a request that sends a large body in pieces. `onTaken` is called after each piece, and at the end with the
 * extra time that buffered data may need.
 */
export function inPieces(init: RequestInit, onTaken: (extraMs?: number) => void): RequestInit {
  const headers = new Headers(init.headers);
  const body =
    typeof init.body === 'string' ? Buffer.from(init.body) : (init.body as Sent | null | undefined);
  const length = body instanceof Uint8Array ? body.length : Number(headers.get('Content-Length'));
  if (!body || length <= PIECE_BYTES) return init;
  headers.set('Content-Length', String(length));
  return { ...init, headers, body: ReadableStream.from(takenPieces(body, length, onTaken)), ...SENT_ONCE };
}

async function* takenPieces(
  body: Sent,
  length: number,
  onTaken: (extraMs?: number) => void,
): AsyncGenerator<Uint8Array> {
  for await (const part of body instanceof Uint8Array ? [body] : body) {
    for (let at = 0; at < part.length; at += PIECE_BYTES) {
      yield part.subarray(at, at + PIECE_BYTES);
      onTaken();
    }
  }
  onTaken(Math.min(length, MAX_BUFFERED_BYTES) / SLOWEST_UPLOAD_BYTES_PER_MS);
}

async function* receivePieces(
  body: ReadableStream<Uint8Array>,
  signal: AbortSignal,
  limit: Limit,
  end: () => void,
): AsyncGenerator<Uint8Array> {
  const reader = body.getReader();
  const cancel = () => void reader.cancel().catch(() => undefined); // fails if the connection is already broken
  signal.addEventListener('abort', cancel);
  try {
    for (;;) {
      limit.restart(); // the limit applies only while the caller waits for data
      const { done, value } = await reader.read();
      limit.stop();
      signal.throwIfAborted();
      if (done) return;
      yield value;
    }
  } finally {
    end();
    cancel();
  }
}
