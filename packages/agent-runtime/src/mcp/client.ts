import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { z } from 'zod';
import { fetchAnswer } from './answer-stream';
import type { ConnectMcpServer, McpClient } from './connect';

const CLIENT_INFO = { name: 'zolt-agent', version: '1' };

/** The longest time that a timer can wait: a tool may take as long as it likes. */
const NO_TIME_LIMIT_MS = 2 ** 31 - 1;

// Looser than the SDK's own, which refuse a whole answer for one odd tool or content item.
const toolPage = z.object({ tools: z.array(z.unknown()), nextCursor: z.string().nullish() });
const anyAnswer = z.object({}).passthrough();

/** How servers refuse a session that they have ended, or have forgotten since they were started again. */
const SESSION_REFUSALS: readonly unknown[] = [400, 404];

/** Speaks to a server over the protocol's Streamable HTTP transport, in a new session whenever one has ended. */
export const connectOverHttp: ConnectMcpServer = async (server, signal) => {
  let session = await openSession(server, signal);
  return {
    listTools: (listSignal) => session.listTools(listSignal),
    async callTool(name, input, callSignal) {
      const asked = session;
      try {
        return await asked.callTool(name, input, callSignal);
      } catch (error) {
        if (!(error instanceof StreamableHTTPError && SESSION_REFUSALS.includes(error.code))) throw error;
      }
      const renewed = await openSession(server, callSignal);
      await asked.close();
      session = renewed;
      return renewed.callTool(name, input, callSignal);
    },
    close: () => session.close(),
  };
};

const openSession: ConnectMcpServer = async ({ url, headers = {} }, signal) => {
  assertSendable(url, headers);
  const transport = new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers },
    fetch: fetchAnswer,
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
