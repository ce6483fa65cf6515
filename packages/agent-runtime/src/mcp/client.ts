import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { Agent, fetch, type RequestInit, Response } from 'undici';
import { z } from 'zod';
import type { ConnectMcpServer, McpClient } from './connect';

const CLIENT_INFO = { name: 'zolt-agent', version: '1' };

/** The longest time that a timer can wait: a tool may take as long as it likes. */
const NO_TIME_LIMIT_MS = 2 ** 31 - 1;
const patience = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

// Looser than the SDK's own, which refuse a whole answer for one odd tool or content item.
const toolPage = z.object({ tools: z.array(z.unknown()), nextCursor: z.string().nullish() });
const anyAnswer = z.object({}).passthrough();

/** Opens a connection over the protocol's Streamable HTTP transport. */
export const connectOverHttp: ConnectMcpServer = async ({ url, headers = {} }, signal) => {
  assertSendable(url, headers);
  const transport = new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers },
    fetch: (address, init) => fetchWithEnd(address, { ...init, dispatcher: patience }),
  });
  const client = new Client(CLIENT_INFO);
  const waiting = new Set<AbortController>();
  client.onerror = (error) => {
    // What cannot be read may have been the answer to any call; no other will come.
    if (!(error instanceof SyntaxError || error.name === 'ZodError')) return;
    for (const call of waiting) call.abort('the server sent an answer that cannot be read');
  };
  try {
    await client.connect(transport, { signal });
  } catch (error) {
    await client.close();
    throw error;
  }
  return {
    listTools: (listSignal) => listEveryPage(client, listSignal),
    async callTool(name, input, callSignal) {
      const call = new AbortController();
      waiting.add(call);
      try {
        return await client.request({ method: 'tools/call', params: { name, arguments: input } }, anyAnswer, {
          timeout: NO_TIME_LIMIT_MS,
          signal: AbortSignal.any([callSignal, call.signal]),
        });
      } finally {
        waiting.delete(call);
      }
    },
    close: () => client.close(),
  } satisfies McpClient;
};

/** The SDK waits for ever for an answer whose stream has ended without it. */
async function fetchWithEnd(address: string | URL, init: RequestInit): Promise<Response> {
  const response = await fetch(address, init);
  const isStream = response.headers.get('Content-Type')?.startsWith('text/event-stream');
  if (init.method !== 'POST' || !response.body || !isStream) return response;
  const { id } = JSON.parse(String(init.body)) as { id?: unknown };
  return new Response(ReadableStream.from(withLastAnswer(response.body, id)), response);
}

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

/** A request that cannot be made is refused with its address or header quoted, and either may hold a password. */
function assertSendable(url: string, headers: Record<string, string>): void {
  const { username, password } = new URL(url);
  if (username || password) throw new Error('its address must not hold a name or password; use "headers"');
  try {
    new Headers(headers);
  } catch {
    throw new Error('it has a header that cannot be sent');
  }
}

async function listEveryPage(client: Client, signal: AbortSignal): Promise<unknown[]> {
  const tools: unknown[] = [];
  let cursor: string | null | undefined;
  do {
    const params = cursor ? { cursor } : {};
    const page = await client.request({ method: 'tools/list', params }, toolPage, { signal });
    tools.push(...page.tools);
    cursor = page.nextCursor;
  } while (cursor);
  return tools;
}
