import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js';
import { Agent, fetch, Response } from 'undici';

const patience = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

/**
 * Fetches for the protocol's SDK, which would wait for ever for an answer that is not in what the server sent, and
 * lets a server take as long as it likes.
 */
export const fetchAnswer: FetchLike = async (address, init = {}) => {
  const response = await fetch(address, { ...init, dispatcher: patience });
  if (init.method !== 'POST' || !response.ok) return response;
  const { id } = JSON.parse(String(init.body)) as { id?: unknown };
  if (id === undefined) return response; // only told, not asked
  const type = response.headers.get('Content-Type') ?? '';
  if (response.body && type.startsWith('text/event-stream')) {
    return new Response(ReadableStream.from(withLastAnswer(response.body, id)), response);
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

/** Ends a stream with an error for the request. One that came after the real answer is ignored. */
async function* withLastAnswer(stream: AsyncIterable<Uint8Array>, id: unknown): AsyncGenerator<Uint8Array> {
  let canGoOn = false;
  let text = '\n';
  try {
    for await (const chunk of stream) {
      text = text.slice(-3) + Buffer.from(chunk).toString(); // a chunk can end within the name
      canGoOn ||= /[\r\n]id:/.test(text); // the SDK then asks for the rest
      yield chunk;
    }
  } catch (error) {
    if (canGoOn) throw error;
  }
  const lastAnswer = JSON.stringify(noAnswer(id, 'the connection ended before the answer'));
  if (!canGoOn) yield Buffer.from(`\n\ndata: ${lastAnswer}\n\n`);
}
