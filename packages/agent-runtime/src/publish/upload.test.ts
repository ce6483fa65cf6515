/*
 * Runs `publishDirectToQarn` against a local HTTP server that replies from the `answers` table and
 * logs each request as one string. A test fills `answers` before it publishes, then checks the
 * result, the request log or the error. The server is new for each test, while the log is shared
 * and emptied first.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { publishDirectToQarn } from './upload';

let server: Server;
let baseUrl: string;
const requests: string[] = [];
/** Responses by method and last part of the path, such as "POST begin". A list has one response for each request. */
let answers: Record<string, [status: number, body: unknown] | [status: number, body: unknown][]>;

beforeEach(async () => {
  requests.length = 0;
  server = createServer(async (request, response) => {
    const body = (await request.setEncoding('utf8').toArray()).join('');
    const name = `${request.method} ${request.url?.split('/').at(-1)}`;
    requests.push(`${name} ${request.headers.authorization ?? '-'} ${body}`);
    const answer = answers[name];
    // A list of responses starts with an array, a single response with its status number. Only
    // lists are used up by `shift`; a single response serves any number of requests.
    const [status, content] = (Array.isArray(answer?.[0]) ? answer.shift() : answer) as [number, unknown];
    response.writeHead(status).end(typeof content === 'string' ? content : JSON.stringify(content));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(() => void server.close());

const files = [{ relPath: 'index.html', sha256: 'aa', sizeBytes: 2, contentType: 'text/html' }];
const done = { url: 'https://maze.example', shortShareId: 'maze', deploy: {} };
const publish = (onUploadProgress = vi.fn()) =>
  publishDirectToQarn({
    baseUrl: `${baseUrl}/`,
    token: 'secret',
    projectId: 'p/1',
    files,
    blobs: new Map([['aa', Buffer.from('hi')]]),
    subdomain: ' maze ',
    onUploadProgress,
  });
const slots = () => ({ uploads: [{ sha256: 'aa', signedUrl: `${baseUrl}/blob` }] });

test('uploads missing files without the token, and publishes again if the platform has lost them', async () => {
  // The 400 still counts as stored, because its text matches "duplicate". The first commit then
  // loses the blob, which makes `publishDirectToQarn` start over once.
  answers = {
    'POST begin': [200, slots()],
    'PUT blob': [400, 'Duplicate object'],
    'POST commit': [
      [409, { error: 'blobs_missing', missing: ['aa'] }],
      [200, done],
    ],
  };
  const onProgress = vi.fn();
  expect(await publish(onProgress)).toEqual(done);
  // The "-" shows that the upload carried no Authorization header. The subdomain arrives trimmed,
  // and only with the commit.
  const round = [
    `POST begin Bearer secret ${JSON.stringify({ files })}`,
    'PUT blob - hi',
    `POST commit Bearer secret ${JSON.stringify({ files, subdomain: 'maze' })}`,
  ];
  expect(requests).toEqual([...round, ...round]);
  // Progress starts again at 0 in the second round, since each round counts its own uploads.
  expect(onProgress.mock.calls).toEqual([
    [0, 1],
    [1, 1],
    [0, 1],
    [1, 1],
  ]);
});

// A 502 whose body is not JSON is reported by its status. "bb" fails before any PUT, as `blobs`
// holds only "aa". A 409 counts as lost blobs only if it has `missing`; the last case gets it in
// both rounds, so the second error reaches the caller.
test.each([
  [{ 'POST begin': [403, { error: 'plan_limit' }] }, 'plan_limit'],
  [{ 'POST begin': [502, 'Bad gateway'] }, 'http_502'],
  [{ 'POST begin': [200, { uploads: [{ sha256: 'bb', signedUrl: '' }] }] }, 'blob_bytes_missing: bb'],
  [{ 'POST begin': [200, { uploads: [] }], 'POST commit': [409, { error: 'busy' }] }, 'busy'],
  [{ 'POST begin': [200, { uploads: [] }], 'POST commit': [409, { missing: ['aa'] }] }, 'blobs_missing'],
] as const)('reports why a publish failed: %j', async (given, message) => {
  answers = structuredClone(given) as unknown as typeof answers;
  await expect(publish()).rejects.toThrow(message);
});

test('distinguishes a refused upload from a lost connection', async () => {
  answers = { 'POST begin': [200, slots()], 'PUT blob': [500, 'full'] };
  await expect(publish()).rejects.toThrow('blob_upload_failed: http_500');
  // Waits until the port is closed, so that the next publish already fails at its "begin" request.
  // Ending the open connections lets `close` call back without waiting for them.
  await new Promise((resolve) => {
    server.close(resolve);
    server.closeAllConnections();
  });
  // The last dot demands some text after the dash, so the message must also tell the underlying
  // cause.
  await expect(publish()).rejects.toThrow(/^network_unreachable: fetch failed — ./);
});
