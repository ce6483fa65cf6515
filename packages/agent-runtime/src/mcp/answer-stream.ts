import { AsyncLocalStorage } from 'node:async_hooks';
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { Agent, fetch, Response } from 'undici';

/**
 * Signal of the running tool call. `fetchAnswer` aborts the request with it, because the SDK keeps reading the response
 * of a cancelled call.
 */
export const currentCall = new AsyncLocalStorage<AbortSignal>();

const MAX_ANSWER_MB = 50;
const EVENT_END = /\n\r?\n|\r\r/;

const withoutTimeouts = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

/**
 * `fetch` for the MCP SDK. Makes a request fail if its response ends without an answer or is too long, because the SDK
 * would wait forever. Has no timeout, because a tool may run for hours.
 */
export const fetchAnswer: FetchLike = async (address, init = {}) => {
  const isPost = init.method === 'POST';
  const { id } = isPost ? (JSON.parse(String(init.body)) as { id?: unknown }) : {};
  const isNotification = isPost && id === undefined; // such as a cancellation, which must still reach the server
  const callSignal = isNotification ? undefined : currentCall.getStore();
  // After a cancellation, the SDK may still request the rest of the answer. Status 405 makes it stop.
  if (!isPost && callSignal?.aborted) return new Response(null, { status: 405 });
  const signal = AbortSignal.any([init.signal, callSignal].filter((given) => given != null));
  const rawResponse = await fetch(address, { ...init, signal, dispatcher: withoutTimeouts });
  const response = rawResponse.body
    ? new Response(ReadableStream.from(withinLimit(rawResponse.body, !isPost)), rawResponse)
    : rawResponse;
  if (id === undefined || !response.ok) return response;
  const type = response.headers.get('Content-Type') ?? '';
  if (response.body && type.startsWith('text/event-stream')) {
    return new Response(ReadableStream.from(withFinalError(response.body, id, callSignal)), response);
  }
  if (response.status !== 202 && !type.startsWith('application/json')) return response;
  const text = await response.text();
  if (response.status !== 202 && isAnswerTo(text, id)) return new Response(text, response);
  return Response.json(errorAnswer(id, 'the server gave no answer'));
};

/** Whether the text answers the request. True for unreadable text, because the SDK reports that itself. */
function isAnswerTo(text: string, id: unknown): boolean {
  try {
    return [JSON.parse(text)].flat().some((message) => message?.id === id);
  } catch {
    return true;
  }
}

function errorAnswer(id: unknown, message: string) {
  return { jsonrpc: '2.0', id, error: { code: -32_000, message } };
}

class AnswerTooLong extends Error {}

/**
 * Throws if the body exceeds the limit. With `isLasting`, the limit applies to each event, because the stream stays
 * open for the whole session.
 */
async function* withinLimit(body: AsyncIterable<Uint8Array>, isLasting: boolean): AsyncGenerator<Uint8Array> {
  let bytes = 0;
  for await (const chunk of body) {
    if (isLasting && EVENT_END.test(Buffer.from(chunk).toString('latin1'))) bytes = 0;
    bytes += chunk.length;
    if (bytes > MAX_ANSWER_MB * 2 ** 20)
      throw new AnswerTooLong(`the answer is over ${MAX_ANSWER_MB} MB long`);
    yield chunk;
  }
}

/**
 * Appends an error answer to the stream. The SDK ignores this error if the real answer has already arrived. Appends
 * nothing if the SDK can request the rest of the stream, unless the answer is too long or the call was cancelled.
 */
async function* withFinalError(
  stream: AsyncIterable<Uint8Array>,
  id: unknown,
  callSignal: AbortSignal | undefined,
): AsyncGenerator<Uint8Array> {
  let canResume = false;
  let text = '\n';
  let reason = 'the connection ended before the answer';
  try {
    for await (const chunk of stream) {
      text = text.slice(-3) + Buffer.from(chunk).toString(); // "id:" may be split between two chunks
      canResume ||= /[\r\n]id:/.test(text); // after an event ID, the SDK can request the rest
      yield chunk;
    }
  } catch (error) {
    const isTooLong = error instanceof AnswerTooLong;
    if (canResume && !isTooLong && !callSignal?.aborted) throw error;
    if (isTooLong) reason = error.message;
    canResume = false;
  }
  if (canResume) return;
  // The type `cut` makes the SDK ignore an event that was cut off. The empty result after the error keeps the SDK from
  // requesting the rest.
  yield Buffer.from(`\nevent: cut\n\ndata: ${JSON.stringify(errorAnswer(id, reason))}\n\n`);
  yield Buffer.from(`data: ${JSON.stringify({ jsonrpc: '2.0', id, result: {} })}\n\n`);
}
