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

/** The longest possible timeout. Without it, the SDK would end every call after 60 s, and a tool may run for hours. */
const MAX_TIMEOUT_MS = 2 ** 31 - 1;

// Looser than the SDK's schemas, which reject a whole answer because of one invalid tool or content item.
const toolPage = z.object({ tools: z.array(z.unknown()), nextCursor: z.string().nullish() });
const anyAnswer = z.object({}).passthrough();

/**
 * Beginning of the SDK's error message when it cannot get the rest of an answer. The SDK does not end the waiting
 * calls.
 */
const RECONNECTION_FAILED = 'Maximum reconnection attempts';

const MAX_TOOL_PAGES = 100;
const RENEWAL_TIMEOUT_MS = 10_000;
const TERMINATION_TIMEOUT_MS = 1_000;

/** One session with a server. A replaced session stays open until its last call has ended. */
interface Session {
  client: McpClient;
  runningCalls: number;
  successor?: Promise<Session>;
}

/** Connects over MCP's Streamable HTTP transport. Opens a new session when the server has ended the old one. */
export const connectOverHttp: ConnectMcpServer = async (server, signal) => {
  const startSession = async (signal: AbortSignal): Promise<Session> => ({
    client: await openSession(server, signal),
    runningCalls: 0,
  });
  let current = await startSession(signal);

  function renew(lost: Session): Promise<Session> {
    lost.successor ??= startSession(AbortSignal.timeout(RENEWAL_TIMEOUT_MS)).then(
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
      const usedSession = current;
      try {
        return await callIn(usedSession, name, input, callSignal);
      } catch (error) {
        if (!isLostSession(error)) throw error;
      }
      return callIn(await raceAbort(renew(usedSession), callSignal), name, input, callSignal);
    },
    close: () => current.client.close(),
  };
};

/** Whether the server has ended the session, or has forgotten it after a restart. */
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
  const waitingCalls = new Set<AbortController>();
  client.onerror = (error) => {
    // An unreadable message may be the answer to any waiting call. All waiting calls fail, because they could wait
    // forever.
    const isUnreadable = error instanceof SyntaxError || error.name === 'ZodError';
    if (!isUnreadable && !error.message.startsWith(RECONNECTION_FAILED)) return;
    const reason = isUnreadable ? 'the server sent an answer that cannot be read' : 'the server is gone';
    for (const call of waitingCalls) call.abort(reason);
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
      waitingCalls.add(call);
      try {
        const request = { method: 'tools/call', params: { name, arguments: input } };
        const signal = AbortSignal.any([callSignal, call.signal]);
        return await currentCall.run(signal, () =>
          client.request(request, anyAnswer, { timeout: MAX_TIMEOUT_MS, signal }),
        );
      } finally {
        waitingCalls.delete(call);
      }
    },
    async close() {
      // Lets the server free the session. Waits only briefly, because the server may not respond.
      const termination = transport.terminateSession().catch(() => undefined);
      await Promise.race([termination, delay(TERMINATION_TIMEOUT_MS, undefined, { ref: false })]);
      await client.close();
    },
  } satisfies McpClient;
};

/**
 * Throws if the URL or a header cannot be sent. The message quotes neither, because both may hold a password; `fetch`
 * would quote them.
 */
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
