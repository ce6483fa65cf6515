import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { connectMcpServers } from './connect';
import { renderMcpResult } from './result';
import { type McpStartup, startMcp } from './start';
import { inputSchema, listen, startToolServer, type TestServer } from './testing/tool-server';

let folder: string;
const opened: TestServer[] = [];
const startups: McpStartup[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-mcp-'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(async () => {
  vi.restoreAllMocks();
  await Promise.all(startups.splice(0).map(({ dispose }) => dispose()));
  for (const server of opened.splice(0)) server.close();
  rmSync(folder, { recursive: true });
});

async function open<T extends TestServer>(starting: Promise<T>): Promise<T> {
  const server = await starting;
  opened.push(server);
  return server;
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

it('offers the tools of a server with approval required, and converts their results', async () => {
  const { url, calls } = await open(startToolServer());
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

it('waits for a slow tool until the turn is cancelled, then notifies the server', async () => {
  const toldToStop = vi.fn();
  const onWait = (signal: AbortSignal) =>
    new Promise<void>((resolve) => {
      signal.addEventListener('abort', () => resolve(toldToStop()));
    });
  const { url } = await open(startToolServer({ onWait }));
  const call = caller(await startWith({ docs: { url } }));
  const turn = new AbortController();
  const slow = call('wait', {}, turn.signal);
  expect(await call('get_file')).toHaveLength(2); // other calls still work
  turn.abort('user cancelled');
  expect(await slow).toMatchObject([
    { type: 'error', message: expect.stringContaining('MCP tool "mcp__docs__wait" failed: ') },
  ]);
  await vi.waitFor(() => expect(toldToStop).toHaveBeenCalled());
});

it('fails a running call when the server goes down', async () => {
  const onWait = async () => {
    await delay(100); // by then, the server has begun to answer
    opened[0]?.close();
  };
  const { url } = await open(startToolServer({ onWait }));
  expect(await caller(await startWith({ docs: { url } }))('wait')).toMatchObject([{ type: 'error' }]);
});

it('opens a new session after the server was restarted', async () => {
  const { url, close } = await startToolServer();
  const call = caller(await startWith({ docs: { url } }));
  close();
  await open(startToolServer({ port: Number(new URL(url).port) }));
  await vi.waitFor(async () => expect(await call('get_file')).toHaveLength(2)); // retries until reconnected
});

it('renews a lost session once for all calls, keeps running calls, and does not repeat a refused call', async () => {
  const sessions: string[] = [];
  const ended: unknown[] = [];
  const asked: string[] = [];
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const { url } = await open(
    listen(async (request, response) => {
      const session = request.headers['mcp-session-id'];
      if (request.method !== 'POST') {
        if (request.method === 'DELETE') ended.push(session);
        return void response.writeHead(405).end();
      }
      const { id, method, params } = JSON.parse(Buffer.concat(await request.toArray()).toString());
      if (id === undefined) return void response.writeHead(202).end();
      let result: object = { tools: ['slow', 'fast', 'bad', 'mute', 'other'].map((name) => ({ name })) };
      if (method === 'initialize') {
        sessions.push(`s${sessions.length}`);
        result = {
          protocolVersion: params.protocolVersion,
          capabilities: {},
          serverInfo: { name: 'd', version: '1' },
        };
      }
      if (method === 'tools/call') {
        asked.push(params.name);
        if (params.name === 'bad') return void response.writeHead(400).end('no such city');
        if (params.name === 'mute') return void response.writeHead(202).end();
        if (params.name === 'slow') await released;
        else if (session === 's0') return void response.writeHead(400).end('Session not found');
        result = { content: [{ type: 'text', text: `${session}` }] };
      }
      if (method === 'initialize') response.setHeader('Mcp-Session-Id', sessions.at(-1) ?? '');
      response.setHeader('Content-Type', 'application/json');
      response.end(JSON.stringify({ jsonrpc: '2.0', id: params?.name === 'other' ? 'x' : id, result }));
    }),
  );
  const call = caller(await startWith({ docs: { url } }));
  expect(await call('bad')).toMatchObject([
    { type: 'error', message: expect.stringContaining('no such city') },
  ]);
  expect(asked).toEqual(['bad']);
  const slow = call('slow');
  await vi.waitFor(() => expect(asked).toContain('slow'));
  const text = (session: string) => [{ type: 'text', text: session }];
  expect(await Promise.all([call('fast'), call('fast')])).toEqual([text('s1'), text('s1')]);
  expect(sessions).toEqual(['s0', 's1']);
  expect(ended).toEqual([]);
  release();
  expect(await slow).toEqual(text('s0'));
  await vi.waitFor(() => expect(ended).toEqual(['s0']));
  for (const name of ['mute', 'other']) {
    expect(await call(name)).toMatchObject([{ message: expect.stringContaining('gave no answer') }]);
  }
});

it.each([
  ['application/json', ''],
  ['text/event-stream', 'id: 1\ndata: '],
])('stops reading an endless %s response after 50 MB, or when the turn is cancelled', async (type, start) => {
  const piece = Buffer.alloc(2 ** 20, 'a');
  let closed = Promise.resolve();
  const { url } = await open(
    listen(async (request, response) => {
      if (request.method !== 'POST') return void response.writeHead(405).end();
      const { id, method, params } = JSON.parse(Buffer.concat(await request.toArray()).toString());
      if (id === undefined) return void response.writeHead(202).end();
      if (method !== 'tools/call') {
        const { protocolVersion } = params;
        const hello = { protocolVersion, capabilities: {}, serverInfo: { name: 'd', version: '1' } };
        const result = method === 'initialize' ? hello : { tools: [{ name: 'fast' }, { name: 'slow' }] };
        response.setHeader('Content-Type', 'application/json');
        return void response.end(JSON.stringify({ jsonrpc: '2.0', id, result }));
      }
      response.setHeader('Content-Type', type);
      response.write(start);
      closed = once(response, 'close').then(() => undefined);
      while (!response.closed) {
        response.write(piece);
        await delay(params.name === 'slow' ? 100 : 1);
      }
    }),
  );
  const call = caller(await startWith({ docs: { url } }));
  expect(await call('fast')).toMatchObject([{ message: expect.stringContaining('over 50 MB long') }]);
  await closed;
  const turn = new AbortController();
  const slow = call('slow', {}, turn.signal);
  await delay(300);
  turn.abort('user cancelled');
  expect(await slow).toMatchObject([{ type: 'error' }]);
  await closed;
});

it('leaves out unsupported images and truncates long texts in a tool result', () => {
  const drawing = { type: 'image', data: 'AAAA', mimeType: 'image/svg+xml' };
  const long = { type: 'text', text: 'a'.repeat(60_000) };
  const photo = { type: 'image', data: 'BB\r\nBB', mimeType: 'image/jpg' };
  expect(renderMcpResult({ content: [drawing, photo, long, long] })).toEqual([
    { type: 'text', text: '[a picture was left out: image/svg+xml cannot be shown]' },
    { type: 'image', data: 'BBBB', mediaType: 'image/jpeg' },
    { type: 'text', text: expect.stringMatching(/^a{59000,59999}\n\[\.\.\.truncated\]$/) },
  ]);
});

it('starts without servers that are unreachable or send invalid answers', async () => {
  const { url } = await open(startToolServer());
  const gone = await listen(() => {});
  gone.close();
  const nonsense = await open(listen((_request, response) => response.end('<html>')));
  const { status, tools } = await startWith({
    gone: { url: gone.url },
    nonsense: { url: nonsense.url },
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

it('keeps passwords out of warnings about an invalid URL or header', async () => {
  const { status } = await startWith({
    address: { url: 'https://kim:secret@localhost' },
    header: { url: 'https://localhost', headers: { 'x-key': 'secret\nkey' } },
  });
  expect(status.warnings).toHaveLength(2);
  expect(JSON.stringify([status, vi.mocked(console.warn).mock.calls])).not.toContain('secret');
});

it('gives up on a server after 10 s without an answer, and closes its connection', async () => {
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
])('starts without tools if mcp.json holds %j', async (content, warnings) => {
  if (content !== undefined) writeFileSync(join(folder, 'mcp.json'), content);
  const { tools, status } = await startMcp(folder);
  expect(tools).toEqual([]);
  expect(status).toEqual({
    configPath: join(folder, 'mcp.json'),
    tools: 0,
    servers: [],
    warnings,
  });
  expect(JSON.stringify([status, vi.mocked(console.warn).mock.calls])).not.toContain('secret');
});
