import { AsyncLocalStorage } from 'node:async_hooks';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { Agent, fetch, Response } from 'undici';

/** Ends with the call that is being made. At a stop, the SDK itself only tells the server, and reads on. */
export const currentCall = new AsyncLocalStorage<AbortSignal>();

const MAX_ANSWER_MB = 50;
const EVENT_END = /\n\r?\n|\r\r/;

const patience = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

/**
 * Fetches for the protocol's SDK, which would wait for ever for an answer that is not in what the server sent, or that
 * does not end; and lets a server take as long as it likes.
 */
export const fetchAnswer: FetchLike = async (address, init = {}) => {
  const isPost = init.method === 'POST';
  const { id } = isPost ? (JSON.parse(String(init.body)) as { id?: unknown }) : {};
  const isTold = isPost && id === undefined; // a stop, for instance
  const stopped = isTold ? undefined : currentCall.getStore();
  if (!isPost && stopped?.aborted) return new Response(null, { status: 405 }); // the rest of an answer
  const signal = AbortSignal.any([init.signal, stopped].filter((given) => given != null));
  const answer = await fetch(address, { ...init, signal, dispatcher: patience });
  const response = answer.body
    ? new Response(ReadableStream.from(withinLimit(answer.body, !isPost)), answer)
    : answer;
  if (id === undefined || !response.ok) return response;
  const type = response.headers.get('Content-Type') ?? '';
  if (response.body && type.startsWith('text/event-stream')) {
    return new Response(ReadableStream.from(withLastAnswer(response.body, id, stopped)), response);
  }
  if (response.status !== 202 && !type.startsWith('application/json')) return response;
  const text = await response.text();
  if (response.status !== 202 && answers(text, id)) return new Response(text, response);
  return Response.json(noAnswer(id, 'the server gave no answer'));
};

/** What cannot be read is left to the SDK, which says so. */
function answers(text: string, id: unknown): boolean {
  try {
    return [JSON.parse(text)].flat().some((message) => message?.id === id);
  } catch {
    return true;
  }
}

function noAnswer(id: unknown, message: string) {
  return { jsonrpc: '2.0', id, error: { code: -32_000, message } };
}

class EndlessAnswer extends Error {}

/** What lasts as long as the session has no end by itself; there, the limit is for each event. */
async function* withinLimit(body: AsyncIterable<Uint8Array>, isLasting: boolean): AsyncGenerator<Uint8Array> {
  let bytes = 0;
  for await (const chunk of body) {
    if (isLasting && EVENT_END.test(Buffer.from(chunk).toString('latin1'))) bytes = 0;
    bytes += chunk.length;
    if (bytes > MAX_ANSWER_MB * 2 ** 20)
      throw new EndlessAnswer(`the answer is over ${MAX_ANSWER_MB} MB long`);
    yield chunk;
  }
}

/** Ends a stream with an error for the request. One that came after the real answer is ignored. */
async function* withLastAnswer(
  stream: AsyncIterable<Uint8Array>,
  id: unknown,
  stopped: AbortSignal | undefined,
): AsyncGenerator<Uint8Array> {
  let canGoOn = false;
  let text = '\n';
  let reason = 'the connection ended before the answer';
  try {
    for await (const chunk of stream) {
      text = text.slice(-3) + Buffer.from(chunk).toString(); // a chunk can end within the name
      canGoOn ||= /[\r\n]id:/.test(text); // the SDK then asks for the rest
      yield chunk;
    }
  } catch (error) {
    const isEndless = error instanceof EndlessAnswer;
    if (canGoOn && !isEndless && !stopped?.aborted) throw error;
    if (isEndless) reason = error.message;
    canGoOn = false;
  }
  if (canGoOn) return;
  // An event that was cut off gets a kind that the SDK does not read, and a result keeps it from asking for the rest.
  yield Buffer.from(`\nevent: cut\n\ndata: ${JSON.stringify(noAnswer(id, reason))}\n\n`);
  yield Buffer.from(`data: ${JSON.stringify({ jsonrpc: '2.0', id, result: {} })}\n\n`);
}
