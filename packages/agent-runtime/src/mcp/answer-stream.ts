import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { Agent, fetch, Response } from 'undici';

const patience = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

/**
 * Fetches for the protocol's SDK, which would wait for ever for an answer whose stream has ended without it, and
 * lets a server take as long as it likes.
 */
export const fetchAnswer: FetchLike = async (address, init = {}) => {
  const response = await fetch(address, { ...init, dispatcher: patience });
  const isStream = response.headers.get('Content-Type')?.startsWith('text/event-stream');
  if (init.method !== 'POST' || !response.body || !isStream) return response;
  const { id } = JSON.parse(String(init.body)) as { id?: unknown };
  return new Response(ReadableStream.from(withLastAnswer(response.body, id)), response);
};

/** Ends a stream with an error for the request. One that came after the real answer is ignored. */
async function* withLastAnswer(stream: AsyncIterable<Uint8Array>, id: unknown): AsyncGenerator<Uint8Array> {
  let canGoOn = false;
  try {
    for await (const chunk of stream) {
      canGoOn ||= /^id:/m.test(Buffer.from(chunk).toString()); // the SDK then asks for the rest
      yield chunk;
    }
  } catch (error) {
    if (canGoOn) throw error;
  }
  const error = { code: -32_000, message: 'the connection ended before the answer' };
  if (!canGoOn) yield Buffer.from(`\n\ndata: ${JSON.stringify({ jsonrpc: '2.0', id, error })}\n\n`);
}
