/*
 * Tests the local server with real HTTP requests against stubbed services. Each test gets a fresh
 * server, which is closed afterwards, and sends its requests through `call`, which uses the port
 * and token of that server. The two tables cover single requests, first without and then with a
 * token. The later tests cover sequences in which one step changes what the next request gets.
 */
import { request as httpRequest } from 'node:http';
import { connect } from 'node:net';
import type { TurnResult } from '@zolt/runner-core/engine-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentHost } from '../host/agent-host';
import {
  isPortInUse,
  type LocalServer,
  type LocalServerOptions,
  REFUSAL_MS,
  startLocalServer,
} from './local-server';

const PAGE = 'https://office.example';

let server: LocalServer;
const runUserTurn = vi.fn<AgentHost['runUserTurn']>();
let isBusy = false;
let services: LocalServerOptions;

beforeEach(async () => {
  isBusy = false;
  runUserTurn.mockResolvedValue({} as TurnResult);
  // Fails a route that should not run. The server turns this plain error into a 500 with
  // `internal`, which the `/projects` row of the second table relies on.
  const unused = () => {
    throw new Error('not expected');
  };
  // Port 0 lets the system choose a free port, so the default port may be in use. Without
  // `onStepAside`, the server answers `/step-aside` with 409.
  services = {
    port: 0,
    appVersion: '1.2.3',
    getAllowedOrigins: () => [PAGE],
    confirmPairing: vi.fn(async () => true),
    getHost: () => ({ isBusy: () => isBusy, cancelTurn() {}, runUserTurn }),
    listFiles: (path) => ({ path, entries: [] }),
    readFile: unused,
    ensurePreview: () => null,
    listConversations: () => [],
    switchConversation: async () => {
      throw new Error('conversation_not_found');
    },
    newConversation: unused,
    getUsage: async () => null,
    listProjects: unused,
    switchProject: unused,
    createProject: async (name) => ({ name }),
    deploy: vi.fn(() => ({})),
    getDeployState: unused,
    getSnapshot: unused,
    getSkills: unused,
    installSkill: unused,
    removeSkill: unused,
    restoreVersion: unused,
    decideApproval: ({ toolUseId }) => toolUseId === 'waiting',
  };
  server = await startLocalServer(services);
});

afterEach(() => server.close());

interface Call {
  body?: unknown;
  headers?: Record<string, string>;
  withoutToken?: boolean;
}

/** Unlike `fetch`, this can send any `Origin` and `Host` header. */
function call(method: string, path: string, { body, headers, withoutToken }: Call = {}) {
  return new Promise<{ status?: number; headers: Record<string, unknown>; body: unknown }>(
    (resolve, reject) => {
      // Read on each call, because `revokePairings` replaces the token. The caller's headers are
      // spread later and win, so a test can send an old token.
      const authorization = { authorization: `Bearer ${server.token}` };
      const request = httpRequest(
        {
          port: server.port,
          host: '127.0.0.1',
          method,
          path,
          headers: { ...(!withoutToken && authorization), ...headers },
        },
        async (response) => {
          const text = (await response.setEncoding('utf8').toArray()).join('');
          const { statusCode: status, headers: given } = response;
          resolve({ ...(status && { status }), headers: given, body: text && JSON.parse(text) });
        },
      );
      request.on('error', reject);
      request.end(typeof body === 'string' || body === undefined ? body : JSON.stringify(body));
    },
  );
}

// Each row depends on the order of the checks. The preflight with the origin `null` gets 403
// because the origin is checked before `OPTIONS` is answered with 204. The target `//` still
// parses once it is appended to the loopback address, so it reaches the token check and gives 401,
// not 500.
test.each([
  ['GET', '/health', { origin: 'https://evil.example' }, 403, 'origin_not_allowed'],
  ['OPTIONS', '/chat', { origin: 'null' }, 403, 'origin_not_allowed'],
  ['GET', '/health', { host: 'evil.example:4317' }, 403, 'host_not_allowed'],
  ['GET', '/history', { origin: PAGE }, 401, 'unauthorized'],
  ['GET', '/history', { authorization: 'Bearer wrong' }, 401, 'unauthorized'],
  ['GET', '//', {}, 401, 'unauthorized'],
  ['POST', '/step-aside', { origin: PAGE }, 403, 'not_for_browsers'],
  ['POST', '/step-aside', {}, 409, 'cannot_step_aside'],
  ['POST', '/pair', {}, 403, 'origin_required'],
])('rejects an unauthorized request: %s %s with %j', async (method, path, headers, status, error) => {
  expect(await call(method, path, { headers, withoutToken: true })).toMatchObject({
    status,
    body: { error },
  });
});

// The body of 5,000,000 characters exceeds the limit of 256 * 1024 = 262,144 bytes. The server
// still reads it to its end, so the client receives the 400. `GET /pair` gives 404 because only
// `POST /pair` is handled outside the table of routes.
test.each([
  ['POST', '/approve', { toolUseId: 'waiting', approved: true }, 200, { settled: true }],
  ['POST', '/approve', { toolUseId: 'gone', approved: false }, 200, { settled: false }],
  ['POST', '/approve', { toolUseId: 'waiting', approved: 'true' }, 400, { error: 'bad_decision' }],
  ['POST', '/approve', '{', 400, { error: 'bad_body' }],
  ['POST', '/approve', 'x'.repeat(5_000_000), 400, { error: 'bad_body' }],
  ['GET', '/files?path=a%20b', undefined, 200, { path: 'a b', entries: [] }],
  ['GET', '/file', undefined, 400, { error: 'path_required' }],
  ['GET', '/usage', undefined, 200, { unavailable: true }],
  ['GET', '/preview', undefined, 200, { url: null, hasIndex: false }],
  ['GET', '/projects', undefined, 500, { error: 'internal' }],
  ['POST', '/projects/new', { name: ' Maze ' }, 200, { name: 'Maze' }],
  ['POST', '/conversations/switch', { clientId: 'x' }, 409, { error: 'conversation_not_found' }],
  ['POST', '/chat', { text: '  ' }, 400, { error: 'empty_text' }],
  ['GET', '/pair', undefined, 404, { error: 'not_found' }],
])('answers a paired page: %s %s', async (method, path, body, status, answer) => {
  expect(await call(method, path, { body })).toMatchObject({ status, body: answer });
});

test('publishes with only the options that the page has set', async () => {
  await call('POST', '/deploy', { body: { subdomain: ' ' } });
  await call('POST', '/deploy', { body: { subdomain: ' maze ', outputSubdir: '' } });
  // A blank subdomain counts as not set, so the first call has no arguments at all. An empty
  // `outputSubdir` is passed on.
  expect(vi.mocked(services.deploy).mock.calls).toEqual([[], [{ subdomain: 'maze', outputSubdir: '' }]]);
});

test('pairs one page at a time, and only if the student agrees', async () => {
  let decide = (_isAllowed: boolean) => {};
  // Resolves when the server asks the student. By then `isPairing` is set, so the next request is
  // sure to get 429.
  const asked = new Promise<void>((resolve) => {
    vi.mocked(services.confirmPairing).mockImplementationOnce(() => {
      resolve();
      return new Promise((answer) => {
        decide = answer;
      });
    });
  });
  const fromPage = { headers: { origin: PAGE }, withoutToken: true };
  const first = call('POST', '/pair', { ...fromPage, body: { code: ' 42 ' } });
  await asked;
  expect(await call('POST', '/pair', fromPage)).toMatchObject({ status: 429 });
  decide(false);
  expect(await first).toMatchObject({ status: 403, body: { error: 'pairing_denied' } });
  expect(await call('POST', '/pair', fromPage)).toMatchObject({ status: 403 });
  // Three requests led to one question: the second came while it was open, the third during the
  // refusal period. This must be checked before the next pairing, which asks again.
  expect(vi.mocked(services.confirmPairing).mock.calls).toEqual([[{ origin: PAGE, code: '42' }]]);

  // Freezes the clock at the end of the refusal period or later. The server runs in this process
  // and reads the same clock. For example, a refusal at 1,000 ms lasts until 61,000; if the clock
  // now reads 1,005, it is set to 61,005.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + REFUSAL_MS);
  const second = await call('POST', '/pair', { ...fromPage, body: 'not JSON' });
  expect(second.body).toEqual({ token: server.token });
  expect(second.headers['access-control-allow-origin']).toBe(PAGE);
  vi.restoreAllMocks();
});

test('runs a message from a paired page on the current agent, and reports a failure as an event', async () => {
  const events = await fetch(`http://127.0.0.1:${server.port}/events`, {
    headers: { authorization: `Bearer ${server.token}` },
  });
  runUserTurn.mockRejectedValueOnce(new Error('no connection'));
  expect(await call('POST', '/chat', { body: { text: ' hello ', student: ' Mina ' } })).toMatchObject({
    status: 202,
  });
  expect(runUserTurn).toHaveBeenCalledWith(' hello ', { onBehalfOf: 'Mina' });
  server.publishApprovalClosed({ toolUseId: 't1' });

  const old = server.token;
  // Also ends the open stream. Otherwise `events.text()` would keep waiting for more events.
  expect(server.revokePairings()).not.toBe(old);
  expect(await events.text()).toBe(
    [
      ': open',
      'data: {"type":"local_server_error","message":"no connection"}',
      'data: {"type":"approval_closed","toolUseId":"t1"}',
      '',
    ].join('\n\n'),
  );
  expect(server.watcherCount()).toBe(0);
  const late = await call('GET', '/usage', { headers: { authorization: `Bearer ${old}` } });
  expect(late.status).toBe(401);

  isBusy = true;
  // The body is broken JSON, yet the answer is 409 and not 400, so being busy takes precedence
  // over a bad body.
  expect(await call('POST', '/chat', { body: '{' })).toMatchObject({ status: 409, body: { error: 'busy' } });
});

test('reports that its port is taken, and survives an incomplete request', async () => {
  const second = startLocalServer({ ...services, port: server.port });
  expect(isPortInUse(await second.catch((error) => error))).toBe(true);

  // The blank line that ends the headers is missing, so the request never reaches the handler.
  // `resume` discards what the server sends, because unread data would hold back 'close'.
  const socket = connect(server.port, '127.0.0.1', () =>
    socket.end('POST /pair HTTP/1.1\r\nHost: localhost\r\n'),
  );
  await new Promise((resolve) => socket.on('close', resolve).resume());
  expect((await call('GET', '/health')).body).toMatchObject({ ok: true, ready: true, host: 'app' });
});
