/*
 * Runs the cloud client against local services with scripted replies, or against an injected fetch
 * where a test must control bytes or time. The read helper drains one turn into an array, so a
 * failing turn shows up as a rejected promise. The services are started once and shared, so a test
 * scripts its reply before reading and looks at the newest request. Tests of time limits use fake
 * timers, which are undone after each test.
 */
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import type { FixedReply } from '@zolt/local-services/model-reply';
import type { ProviderEvent } from '@zolt/runner-core/engine-types';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { type CloudClientOptions, createZoltCloudClient, describeFetchError } from './cloud-client';

let services: LocalServices;
beforeAll(async () => {
  services = await startLocalServices();
});
afterAll(() => services.close());
afterEach(() => vi.useRealTimers());

const request = { model: 'm', systemPrompt: 's', tools: [], messages: [] };

async function read(
  options: Partial<CloudClientOptions> = {},
  signal = new AbortController().signal,
  extra = {},
): Promise<ProviderEvent[]> {
  // The address ends in two slashes, so these tests also need the client to cope with trailing
  // slashes. The spread comes last so that a test can replace any default.
  const client = createZoltCloudClient({
    baseUrl: `${services.cloudUrl}//`,
    token: services.token,
    conversationId: 'conv_1',
    client: { name: 'test', version: '1' },
    ...options,
  });
  const events: ProviderEvent[] = [];
  for await (const event of client.streamTurn({ ...request, ...extra }, signal)) events.push(event);
  return events;
}

it('sends exactly the given request, and passes on all events except heartbeats', async () => {
  // The line holding just a carriage return must count as empty and be skipped, while a line of
  // spaces is an error, as a later case shows.
  services.script([
    { type: 'heartbeat' },
    { type: 'line', text: '\r' },
    { type: 'assistant_text_delta', text: '안녕' },
    { type: 'stop', reason: 'end_turn' },
  ]);
  expect(await read({}, undefined, { reasoningEffort: 'low', onBehalfOf: 'someone' })).toEqual([
    { type: 'assistant_text_delta', text: '안녕' },
    { type: 'stop', reason: 'end_turn' },
  ]);
  const received = services.requests.at(-1);
  // Comparing the key list catches extra members as well as missing ones. The person acted for
  // must appear in the header below and not in the body.
  expect(Object.keys(received?.body as object)).toEqual([
    'conversationId',
    'client',
    'model',
    'systemPrompt',
    'tools',
    'messages',
    'reasoningEffort',
  ]);
  expect(received?.headers).toMatchObject({ 'zolt-protocol-version': '2', 'zolt-on-behalf-of': 'someone' });
});

it('reads characters and line ends that are split between chunks, and a last line without a line end', async () => {
  // The Korean character takes three bytes in UTF-8, so chunks of one byte split it as well as the
  // carriage return and line feed.
  const bytes = new TextEncoder().encode(
    '{"type":"assistant_text_delta","text":"가"}\r\n{"type":"stop","reason":"end_turn"}',
  );
  const body = new ReadableStream({
    start(controller) {
      for (const byte of bytes) controller.enqueue(new Uint8Array([byte]));
      controller.close();
    },
  });
  const events = await read({ fetchImpl: async () => new Response(body) });
  expect(events).toEqual([
    { type: 'assistant_text_delta', text: '가' },
    { type: 'stop', reason: 'end_turn' },
  ]);
});

// The patterns pin the exact cuts. A refusal of 600 characters keeps 500 and gains three dots,
// while a quoted line is cut to 199 characters plus an ellipsis, 200 in total. The four spaces
// expected for the blank line are the one after the colon and the three that were sent.
it.each<[string, FixedReply, RegExp]>([
  ['a refusal', { status: 401, body: 'unauthorized' }, /^ZOLT Cloud v2 request failed: 401 unauthorized$/],
  ['a long refusal', { status: 500, body: 'x'.repeat(600) }, /: 500 x{500}\.\.\.$/],
  ['a line of blanks', [{ type: 'line', text: '   ' }], /broke mid-response: .*non-JSON NDJSON line: {4}$/],
  ['an unknown event', [{ type: 'line', text: '{"type":"done"}' }], /unrecognized shape: \{"type":"done"\}$/],
  ['a long invalid line', [{ type: 'line', text: 'x'.repeat(9_999) }], /non-JSON NDJSON line: x{199}…$/],
  [
    'a line without end',
    [{ type: 'line', text: 'x'.repeat(5_000_000) }],
    /the service sent a line without end$/,
  ],
  ['a cut connection', [{ type: 'cut' }], /broke mid-response/],
])('fails with one clear error on %s', async (_case, reply, message) => {
  services.script(reply);
  await expect(read()).rejects.toThrow(message);
});

// Status 400 is ambiguous, so its text decides: two of these texts mention length and the unknown
// model does not. For 413 and 429 the status is enough.
it.each([
  [413, '{"error":"payload_too_large"}', 'chatTooLong'],
  [400, 'context_length_exceeded', 'chatTooLong'],
  [400, 'prompt is too long: 210000 tokens', 'chatTooLong'],
  [400, 'unknown model', 'serviceTrouble'],
  [429, 'quota_exceeded', 'creditsUsedUp'],
])('tells the student what a refusal means: %i %s', async (status, body, code) => {
  services.script({ status, body });
  await expect(read()).rejects.toMatchObject({ failure: { code } });
});

it('always throws an abort error when the caller aborts', async () => {
  const controller = new AbortController();
  services.script([{ type: 'silence' }]);
  const reading = read({}, controller.signal);
  // Waits until the request has arrived, so that the abort hits a call in progress and not the
  // check at the start.
  await vi.waitFor(() => expect(services.requests.at(-1)?.body).toMatchObject({ model: 'm' }));
  controller.abort('user cancelled');
  await expect(reading).rejects.toMatchObject({ name: 'AbortError', message: 'user cancelled' });

  // The controller is already aborted here, so the turn must fail before fetch is called.
  const fetchImpl = vi.fn();
  await expect(read({ fetchImpl }, controller.signal)).rejects.toMatchObject({ name: 'AbortError' });
  expect(fetchImpl).not.toHaveBeenCalled();
});

/** Rejects once the request is aborted, like the real `fetch`. */
const untilAborted = (signal: AbortSignal | null | undefined) =>
  new Promise<never>((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));

it('restarts the timeout after each sent piece of a large message', async () => {
  vi.useFakeTimers();
  const sent = read(
    {
      async fetchImpl(_url, init) {
        const pieces = init?.body as ReadableStream<Uint8Array>;
        // Each piece takes 50 seconds of fake time. Two pieces already exceed the 60-second limit
        // unless taking a piece restarts it.
        for await (const _ of pieces) await vi.advanceTimersByTimeAsync(50_000);
        // Makes the injected fetch fail as a real one would if the limit had run out during the
        // upload.
        init?.signal?.throwIfAborted();
        return new Response('{"type":"stop","reason":"end_turn"}');
      },
    },
    undefined,
    { systemPrompt: 'x'.repeat(200_000) },
  );
  expect(await sent).toEqual([{ type: 'stop', reason: 'end_turn' }]);
});

it('times out after a minute without a response, and after 90 seconds without an event', async () => {
  vi.useFakeTimers();
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it happens.
  const noHeaders = expect(read({ fetchImpl: (_url, init) => untilAborted(init?.signal) })).rejects.toThrow(
    'timed out before headers arrived (60s).',
  );
  await vi.advanceTimersByTimeAsync(60_000);
  await noHeaders;

  // A placeholder until the stream's start callback, which runs during construction, puts the real
  // sender in its place.
  let say = (_line: string) => {};
  const body = new ReadableStream({
    start(controller) {
      say = (line) => controller.enqueue(new TextEncoder().encode(line));
    },
  });
  let settled = false;
  const silent = expect(
    read({ fetchImpl: async () => new Response(body) }).finally(() => (settled = true)),
  ).rejects.toThrow('stalled — no event for 90s.');
  // The heartbeat at 80 seconds moves the deadline to 170. At 160 the read must still be pending,
  // and the last 10 seconds end it.
  await vi.advanceTimersByTimeAsync(80_000);
  say('{"type":"heartbeat"}\n');
  await vi.advanceTimersByTimeAsync(80_000);
  expect(settled).toBe(false);
  await vi.advanceTimersByTimeAsync(10_000);
  await silent;
});

it('limits the wait for the text of an error response, and ends it at once when cancelled', async () => {
  vi.useFakeTimers();
  const fetchImpl = async () =>
    new Response(new ReadableStream({ pull: () => new Promise(() => {}) }), { status: 503 });
  // The body never delivers anything, so the message ends with the status and a space, followed by
  // empty text.
  const refused = expect(read({ fetchImpl })).rejects.toThrow(/failed: 503 $/);
  await vi.advanceTimersByTimeAsync(10_000);
  await refused;

  const controller = new AbortController();
  const cancelled = expect(read({ fetchImpl }, controller.signal)).rejects.toThrow('user cancelled');
  // One second is well below the 10-second limit for error text, so the rejection can only come
  // from the caller's abort.
  await vi.advanceTimersByTimeAsync(1_000);
  controller.abort('user cancelled');
  await cancelled;
});

it('describes a failure by its chain of causes', () => {
  const refused = Object.assign(new Error('connect ECONNREFUSED'), { code: 'ECONNREFUSED' });
  expect(describeFetchError(new TypeError('fetch failed', { cause: refused }))).toBe(
    'fetch failed → connect ECONNREFUSED (ECONNREFUSED) — is the ZOLT Cloud server running? Try `npm start`.',
  );
  // The two errors name each other as cause. The description must stop at the first repeat instead
  // of running until its cap.
  const loop = new Error('a');
  loop.cause = new Error('b', { cause: loop });
  expect(describeFetchError(loop)).toBe('a → b');
  expect(describeFetchError(undefined)).toBe('unknown error');
});
