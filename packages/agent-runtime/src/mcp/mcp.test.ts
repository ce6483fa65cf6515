import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server as HttpServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { connectMcpServers } from './connect';
import { type McpStartup, startMcp } from './start';

let folder: string;
const opened: HttpServer[] = [];
const startups: McpStartup[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-mcp-'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(async () => {
  vi.restoreAllMocks();
  await Promise.all(startups.splice(0).map(({ dispose }) => dispose()));
  for (const server of opened.splice(0)) {
    server.close();
    server.closeAllConnections();
  }
  rmSync(folder, { recursive: true });
});

async function listen(server: HttpServer): Promise<string> {
  opened.push(server);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`;
}

const inputSchema = { type: 'object', properties: { path: { type: 'string' } }, required: ['path'] };
const PAGES = [
  [{ name: 'get.file', description: 'Reads a file.', inputSchema }, { description: 'nameless' }],
  [{ name: 'fail' }, { name: 'odd' }, { name: 'rubbish' }, { name: 'wait' }],
];

/** A server of the protocol's own makers, which lists its tools over two pages. */
async function startToolServer(onWait: (signal: AbortSignal) => Promise<void>) {
  const calls: unknown[] = [];
  const server = new Server({ name: 'docs', version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, async ({ params }) => {
    const page = Number(params?.cursor ?? 0);
    const nextCursor = page + 1 < PAGES.length ? { nextCursor: String(page + 1) } : {};
    return { tools: PAGES[page], ...nextCursor } as never;
  });
  // Unlike a handler for this very request, it may answer whatever it likes.
  server.fallbackRequestHandler = async ({ params = {} }, { signal, requestInfo }) => {
    calls.push([params.name, params.arguments, requestInfo?.headers['x-key']]);
    if (params.name === 'fail') return { content: [{ type: 'text', text: 'no such file' }], isError: true };
    if (params.name === 'odd') return { content: [{ type: 'hologram' }, 7] } as never;
    if (params.name === 'rubbish') return 7 as never;
    if (params.name === 'wait') await onWait(signal);
    return {
      content: [
        { type: 'text', text: 'hello' },
        { type: 'image', data: 'AAAA' },
      ],
    } as never;
  };
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: () => randomUUID() });
  await server.connect(transport as never);
  const url = await listen(
    createServer((request, response) => void transport.handleRequest(request, response)),
  );
  return { url, calls };
}

async function startWith(servers: object): Promise<McpStartup> {
  writeFileSync(join(folder, 'mcp.json'), JSON.stringify({ servers }));
  const startup = await startMcp(folder);
  startups.push(startup);
  return startup;
}

function caller({ tools }: McpStartup) {
  return (name: string, input: unknown = {}, signal = new AbortController().signal) => {
    const tool = tools.find(({ definition }) => definition.name === `mcp__docs__${name}`);
    return tool?.execute({ toolUseId: 't', name, input }, signal);
  };
}

it('turns the tools of a real server into tools that ask first, and shows what comes back', async () => {
  const { url, calls } = await startToolServer(async () => {});
  const startup = await startWith({ docs: { url, headers: { 'x-key': 'k', 'x-number': 1 } } });
  expect(startup.tools[0]?.definition).toEqual({
    name: 'mcp__docs__get_file',
    description: '[docs] Reads a file.\n\nProvided by the "docs" MCP server, not by this app.',
    approvalPolicy: 'approval_required',
    sideEffect: 'runs_command',
    inputSchema,
  });
  expect(startup.status).toEqual({
    configPath: join(folder, 'mcp.json'),
    tools: 5,
    servers: [{ name: 'docs', tools: 5, failed: false }],
    warnings: ['server "docs": header "x-number" is not a string', 'MCP server "docs": a tool has no name'],
  });

  const call = caller(startup);
  expect(await call('get_file', { path: 'a' })).toEqual([
    { type: 'text', text: 'hello' },
    { type: 'image', mediaType: 'image/png', data: 'AAAA' },
  ]);
  expect(calls).toEqual([['get.file', { path: 'a' }, 'k']]);
  expect(await call('fail')).toEqual([{ type: 'error', message: 'no such file' }]);
  expect(await call('odd')).toEqual([
    { type: 'text', text: '{"type":"hologram"}' },
    { type: 'text', text: '7' },
  ]);
  expect(await call('rubbish')).toMatchObject([
    { type: 'error', message: expect.stringContaining('the server sent an answer that cannot be read') },
  ]);
});

it('waits for a slow tool until the turn is cancelled, and tells the server', async () => {
  const toldToStop = vi.fn();
  const { url } = await startToolServer(
    (signal) =>
      new Promise((resolve) => {
        signal.addEventListener('abort', () => resolve(toldToStop()));
      }),
  );
  const call = caller(await startWith({ docs: { url } }));
  const turn = new AbortController();
  const slow = call('wait', {}, turn.signal);
  expect(await call('get_file')).toHaveLength(2); // others go on meanwhile
  turn.abort('user cancelled');
  expect(await slow).toMatchObject([
    { type: 'error', message: expect.stringContaining('MCP tool "mcp__docs__wait" failed: ') },
  ]);
  await vi.waitFor(() => expect(toldToStop).toHaveBeenCalled());
});

it('goes on without servers that are gone or talk nonsense', async () => {
  const { url } = await startToolServer(async () => {});
  const gone = await listen(createServer());
  opened.pop()?.close();
  const nonsense = await listen(createServer((_request, response) => response.end('<html>')));
  const { status, tools } = await startWith({
    gone: { url: gone },
    nonsense: { url: nonsense },
    docs: { url },
  });
  expect(tools).toHaveLength(5);
  expect(status.servers.map(({ failed }) => failed)).toEqual([true, true, false]);
  expect(status.warnings).toEqual([
    expect.stringMatching(/^MCP server "gone" unavailable: /),
    expect.stringMatching(/^MCP server "nonsense" unavailable: /),
    'MCP server "docs": a tool has no name',
  ]);
});

it('gives up a server that never answers after 10 s, and closes what was opened', async () => {
  vi.useFakeTimers();
  const silence = new Promise<never>(() => {});
  const close = vi.fn(async () => {});
  const signals: AbortSignal[] = [];
  const connecting = connectMcpServers(
    { servers: new Map(['deaf', 'dumb'].map((name) => [name, { url: name }])) },
    ({ url }, signal) => {
      signals.push(signal);
      return url === 'deaf'
        ? silence
        : Promise.resolve({ listTools: () => silence, callTool: () => silence, close });
    },
  );
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  const { registrations, warnings } = await connecting;
  expect(registrations).toEqual([]);
  expect(warnings).toEqual([
    'MCP server "deaf" unavailable: no answer within 10 s',
    'MCP server "dumb" unavailable: no answer within 10 s',
  ]);
  expect(signals[0]?.aborted).toBe(true);
  expect(close).toHaveBeenCalledTimes(1);
});

it.each([
  [undefined, []],
  ['[]', ['mcp config is not an object']],
  ['{"key":secret}', [expect.stringMatching(/^mcp.json could not be read: SyntaxError: /)]],
])('starts without tools when the file holds %j', async (content, warnings) => {
  if (content !== undefined) writeFileSync(join(folder, 'mcp.json'), content);
  const { tools, status } = await startMcp(folder);
  expect({ tools, ...status }).toEqual({
    configPath: join(folder, 'mcp.json'),
    tools: 0,
    servers: [],
    warnings,
  });
  expect(JSON.stringify([status, vi.mocked(console.warn).mock.calls])).not.toContain('secret');
});
