/*
 * Drives the platform client through its public methods and checks both what it sends and what
 * callers get back. Most tests inject a `fetchImpl` that answers with a prepared `Response`, so no
 * network is involved; the test for status 0 makes a real connection attempt on the local machine
 * instead. The long-list test also covers the streaming JSON reader behind `listFiles`.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it } from 'vitest';
import { createQarnApiClient, type QarnApiClient, type QarnApiError } from './platform-client';
import type { RemoteFile } from './platform-records';

/**
 * Hands out the same `Response` for every request. A body can be read only once, so each test
 * needs a new client and response per call.
 */
const clientFor = (response: Response) =>
  createQarnApiClient({ baseUrl: 'http://platform//', token: 't', fetchImpl: async () => response });

// Error objects without a message are cut to 300 characters of JSON: `{"code":"` takes 9, which
// leaves 291 of the 400 x's. With 290 x's the cut falls inside the emoji, whose first half is then
// dropped too.
it.each([
  { body: { error: 'not_found' }, message: 'not_found' },
  { body: { error: '' }, message: 'http_404' },
  { body: { error: { code: 'gone', message: 'No such project' } }, message: 'http_404: No such project' },
  { body: { error: { code: 'gone' } }, message: 'http_404: {"code":"gone"}' },
  { body: { error: { code: 'x'.repeat(400) } }, message: `http_404: {"code":"${'x'.repeat(291)}` },
  {
    body: { error: { code: `${'x'.repeat(290)}\u{1f600}` } },
    message: `http_404: {"code":"${'x'.repeat(290)}`,
  },
  { body: null, message: 'http_404' },
])('throws an error with the message of a refused request: $message', async ({ body, message }) => {
  const response = new Response(body ? JSON.stringify(body) : '<html>', { status: 404 });
  // The same status 404 means two things: with JSON the platform itself has answered, without it a
  // web filter may have.
  const failure = { code: body ? 'cloudCopyGone' : 'unreachable' };
  await expect(clientFor(response).getProject('p')).rejects.toMatchObject({
    message,
    status: 404,
    body,
    failure,
  });
});

it('reports status 0 if the server does not respond', async () => {
  // Port 0 lets the system pick a free port. Once the server is closed nothing listens there, so
  // the connection is refused.
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  const client = createQarnApiClient({ baseUrl: `http://127.0.0.1:${port}`, token: 't' });
  const error = (await client.listProjects().catch((caught) => caught)) as QarnApiError;
  expect(error.message).toMatch(
    /^network_unreachable: fetch failed — connect ECONNREFUSED .+ \(ECONNREFUSED\)$/,
  );
  expect(error).toMatchObject({ name: 'QarnApiError', status: 0 });
  expect('body' in error && error.body).toBeFalsy();
});

it('sends requests in the format that the platform expects', async () => {
  const asked: unknown[] = [];
  const client = createQarnApiClient({
    baseUrl: 'http://platform//',
    token: 't',
    async fetchImpl(url, init) {
      asked.push([init?.method, String(url), Object.keys(init?.headers ?? {}), init?.body]);
      return init?.method === 'DELETE' ? new Response(null, { status: 204 }) : Response.json({});
    },
  });
  await client.deleteFile('a/b', 'x y');
  await client.uploadBlob('p', 'art/my cat.png', new Uint8Array([1]));
  // An answer without `versions` counts as an empty list.
  expect(await client.listVersions('p', { limit: 2, sourceTurnId: 'turn 1' })).toEqual([]);
  expect(asked).toEqual([
    [
      'DELETE',
      'http://platform/api/zolt-agent/projects/a%2Fb/files',
      ['Authorization', 'Accept', 'Content-Type'],
      '{"path":"x y"}',
    ],
    [
      'POST',
      'http://platform/api/zolt-agent/projects/p/files/blob?path=art%2Fmy%20cat.png',
      ['Authorization', 'Content-Type'],
      new Uint8Array([1]),
    ],
    [
      'GET',
      'http://platform/api/zolt-agent/projects/p/versions?limit=2&sourceTurnId=turn+1',
      ['Authorization', 'Accept'],
      undefined,
    ],
  ]);
});

it.each<[string, number, (client: QarnApiClient) => Promise<unknown>]>([
  ['a deleted file', 200, (client) => client.deleteFile('p', 'a')],
  ['a deleted project', 200, (client) => client.deleteProject('p')],
  ['a refused download', 404, (client) => client.downloadBlob('p', 'a').catch(() => undefined)],
])(
  'reads the whole response about %s, so that `fetchImpl` can remove its listeners',
  async (_, status, ask) => {
    // An empty string still gives the response a body; with null, `bodyUsed` would stay false even
    // after reading.
    const response = new Response('', { status });
    await ask(clientFor(response));
    expect(response.bodyUsed).toBe(true);
  },
);

it('reads a long list, whatever its texts contain and wherever the network splits it', async () => {
  // Quotes, brackets and backslashes inside strings must not be taken for JSON structure.
  const texts = ['"},{"', '\\', '\\"', '한글 \u{1f600}', '[{', '\n\\\\'];
  const files = Array.from({ length: 9000 }, (_, index) => ({
    path: `${index}`,
    content: `${texts[index % texts.length]}${'x'.repeat(index % 90)}${texts[(index >> 3) % texts.length]}`,
    tags: [{ name: 'a' }, { name: 'b' }],
  })) as unknown as RemoteFile[];
  // The nested object before `files` and the second list after it must not mix with the wanted
  // records.
  const bytes = new TextEncoder().encode(
    JSON.stringify({ page: { size: { max: 1 }, next: 7 }, files, more: [{}] }),
  );
  let at = 0;
  const stream = new ReadableStream({
    pull(controller) {
      // Pieces of 1 to 1500 bytes, the same in every run: the first has 1 byte, the second 420.
      // Cuts can fall inside an escape or a multi-byte character.
      const end = at + 1 + ((at * 7919) % 1500);
      controller.enqueue(bytes.slice(at, end));
      at = end;
      if (at >= bytes.length) controller.close();
    },
  });
  expect(await clientFor(new Response(stream)).listFiles('p')).toEqual(files);
  expect(await clientFor(Response.json({})).listFiles('p')).toEqual([]);
  expect(await clientFor(Response.json({ files: [] })).listFiles('p')).toEqual([]);
  const page = clientFor(new Response('<html>'));
  await expect(page.listFiles('p')).rejects.toMatchObject({ failure: { code: 'unreachable' } });
});
