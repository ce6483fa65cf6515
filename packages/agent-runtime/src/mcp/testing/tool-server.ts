import { randomUUID } from 'node:crypto';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';

export interface TestServer {
  url: string;
  close(): void;
}

export interface ToolServer extends TestServer {
  /** The name, the input and the header "x-key" of every call. */
  calls: unknown[];
}

export interface ToolServerOptions {
  /** A free port if undefined. */
  port?: number;
  /** Every response waits for this promise. */
  until?: Promise<void>;
  /** What the tool "wait" does. */
  onWait?(signal: AbortSignal): Promise<void>;
}

export const inputSchema = { type: 'object', properties: { path: { type: 'string' } }, required: ['path'] };
const PAGES = [
  [{ name: 'get.file', description: 'Reads a file.', inputSchema }, { description: 'nameless' }],
  [{ name: 'fail' }, { name: 'odd' }, { name: 'rubbish' }, { name: 'wait' }],
];

/** Starts a server that is built with the official SDK. Its list of tools has two pages. */
export async function startToolServer({ port, until, onWait }: ToolServerOptions = {}): Promise<ToolServer> {
  const calls: unknown[] = [];
  const server = new Server({ name: 'docs', version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, async ({ params }) => {
    const page = Number(params?.cursor ?? 0);
    const nextCursor = page + 1 < PAGES.length ? { nextCursor: String(page + 1) } : {};
    return { tools: PAGES[page], ...nextCursor } as never;
  });
  // The SDK does not validate the answers of a fallback handler, so this one can send invalid answers.
  server.fallbackRequestHandler = async ({ params = {} }, { signal, requestInfo }) => {
    calls.push([params.name, params.arguments, requestInfo?.headers['x-key']]);
    if (params.name === 'fail') return { content: [{ type: 'text', text: 'no such file' }], isError: true };
    if (params.name === 'odd') return { content: [{ type: 'hologram' }, 7] } as never;
    if (params.name === 'rubbish') return 7 as never;
    if (params.name === 'wait') await onWait?.(signal);
    return {
      content: [
        { type: 'text', text: 'hello' },
        { type: 'image', data: 'AAAA' },
      ],
    } as never;
  };
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: () => randomUUID() });
  await server.connect(transport as never);
  const site = await listen(async (request, response) => {
    await until;
    await transport.handleRequest(request, response);
  }, port);
  return { ...site, calls };
}

export async function listen(answer: RequestListener, port = 0): Promise<TestServer> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
