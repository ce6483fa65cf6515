import { setTimeout as delay } from 'node:timers/promises';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { z } from 'zod';
import { raceAbort } from '../race-abort';
import { currentCall, fetchAnswer } from './answer-stream';
import type { ConnectMcpServer, McpClient } from './connect';

const CLIENT_INFO = { name: 'zolt-agent', version: '1' };

/** The longest time that a timer can wait: a tool may take as long as it likes. */
const NO_TIME_LIMIT_MS = 2 ** 31 - 1;

// Looser than the SDK's own, which refuse a whole answer for one odd tool or content item.
const toolPage = z.object({ tools: z.array(z.unknown()), nextCursor: z.string().nullish() });
const anyAnswer = z.object({}).passthrough();

/** What the SDK reports, and nothing else happens, when the rest of an answer can no longer be had. */
const GIVEN_UP = 'Maximum reconnection attempts';

const MAX_TOOL_PAGES = 100;
const RENEWAL_TIMEOUT_MS = 10_000;
const FAREWELL_TIMEOUT_MS = 1_000;

/** One session with a server. It stays open until its last call has an answer, also when another has taken its place. */
interface Session {
  client: McpClient;
  runningCalls: number;
  successor?: Promise<Session>;
}

/** Speaks to a server over the protocol's Streamable HTTP transport, in a new session whenever one has ended. */
export const connectOverHttp: ConnectMcpServer = async (server, signal) => {
  const begin = async (signal: AbortSignal): Promise<Session> => ({
    client: await openSession(server, signal),
    runningCalls: 0,
  });
  let current = await begin(signal);

  function renew(lost: Session): Promise<Session> {
    lost.successor ??= begin(AbortSignal.timeout(RENEWAL_TIMEOUT_MS)).then(
      (session) => {
        current = session;
        closeWhenDone(lost);
        return session;
      },
      (error) => {
        delete lost.successor; // the next call tries again
        throw error;
      },
    );
    return lost.successor;
  }

  function closeWhenDone(session: Session): void {
    if (session !== current && session.runningCalls === 0) void session.client.close();
  }

  async function callIn(session: Session, ...call: Parameters<McpClient['callTool']>): Promise<unknown> {
    session.runningCalls++;
    try {
      return await session.client.callTool(...call);
    } finally {
      session.runningCalls--;
      closeWhenDone(session);
    }
  }

  return {
    listTools: (listSignal) => current.client.listTools(listSignal),
    async callTool(name, input, callSignal) {
      const asked = current;
      try {
        return await callIn(asked, name, input, callSignal);
      } catch (error) {
        if (!isLostSession(error)) throw error;
      }
      return callIn(await raceAbort(renew(asked), callSignal), name, input, callSignal);
    },
    close: () => current.client.close(),
  };
};

/** A session that the server has ended, or has forgotten since it was started again. */
function isLostSession(error: unknown): boolean {
  if (!(error instanceof StreamableHTTPError)) return false;
  return error.code === 404 || (error.code === 400 && /session|not initialized/i.test(error.message));
}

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
    const isUnreadable = error instanceof SyntaxError || error.name === 'ZodError';
    if (!isUnreadable && !error.message.startsWith(GIVEN_UP)) return;
    const reason = isUnreadable ? 'the server sent an answer that cannot be read' : 'the server is gone';
    for (const call of waiting) call.abort(reason);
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
        const request = { method: 'tools/call', params: { name, arguments: input } };
        const signal = AbortSignal.any([callSignal, call.signal]);
        return await currentCall.run(signal, () =>
          client.request(request, anyAnswer, { timeout: NO_TIME_LIMIT_MS, signal }),
        );
      } finally {
        waiting.delete(call);
      }
    },
    async close() {
      // The server need not keep what nobody will ask for; one that is silent is not waited for.
      const farewell = transport.terminateSession().catch(() => undefined);
      await Promise.race([farewell, delay(FAREWELL_TIMEOUT_MS, undefined, { ref: false })]);
      await client.close();
    },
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
  for (let page = 0; page < MAX_TOOL_PAGES; page++) {
    const params = cursor ? { cursor } : {};
    const answer = await client.request({ method: 'tools/list', params }, toolPage, { signal });
    tools.push(...answer.tools);
    cursor = answer.nextCursor;
    if (!cursor) return tools;
  }
  throw new Error('its list of tools does not end');
}
