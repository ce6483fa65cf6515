/*
 * Tests `fetchUnlessSilent` from both sides: slow transfers must survive, and silent ones must be
 * aborted. The slow case uses a fake `fetch` with fake timers, so that its long pauses take no
 * real time. The others use real local servers, which are closed when their test finishes.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fetchUnlessSilent } from './silent-line';

const LIMIT_MS = 300;
const PAUSE_MS = 50;
/** More than the system buffers: sending stalls if the server reads nothing. */
const LARGE = 24 * 1024 * 1024;

async function serve(handle: (request: IncomingMessage, response: ServerResponse) => unknown) {
  const server = createServer(handle);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

async function answerSlowly(response: ServerResponse, pieces: number): Promise<void> {
  for (let piece = 0; piece < pieces; piece++) {
    response.write('x');
    await wait(PAUSE_MS);
  }
}

test('does not time out while a slow connection sends or receives data', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // One millisecond short of the limit. Two pauses make 598 ms, so the test passes only if the
  // limit of 300 ms is restarted between them.
  const pause = () => vi.advanceTimersByTimeAsync(LIMIT_MS - 1);
  const slowLine: typeof fetch = async (_, init) => {
    let length = 0;
    const pieces = init?.body as ReadableStream<Uint8Array>;
    // The body of 500,000 bytes exceeds 64 KiB, so it comes as a stream of 8 pieces, with a pause
    // after each.
    for await (const piece of pieces) {
      length += piece.length;
      await pause();
    }
    const answer = async function* () {
      for (const digit of String(length)) {
        await pause();
        yield Buffer.from(digit);
      }
    };
    init?.signal?.throwIfAborted();
    return new Response(ReadableStream.from(answer()));
  };
  const response = await fetchUnlessSilent(LIMIT_MS, slowLine)('/', {
    method: 'POST',
    body: 'x'.repeat(500_000),
  });
  expect(await response.text()).toBe('500000');
});

test.each<[string, Parameters<typeof serve>[0]]>([
  ['accepts no more data', () => {}],
  ['never answers', (request) => request.resume()],
  [
    'stops in the middle of its response',
    async (request, response) => {
      request.resume();
      await answerSlowly(response, 2);
    },
  ],
])('times out if the server %s', async (_, handle) => {
  const url = await serve(handle);
  // Only the first handler declares no parameters, so only it gets the large body. Sending must
  // stall before the last piece: after that, 524,288 / 10, about 52,429 ms, would be added to the
  // limit.
  const body = new Uint8Array(handle.length === 0 ? LARGE : 1);
  const asked = fetchUnlessSilent(LIMIT_MS)(url, { method: 'POST', body }).then((response) =>
    response.text(),
  );
  await expect(asked).rejects.toThrow('no sign of life');
});

test('the caller can abort the request during the response', async () => {
  // The response is never ended, so `text()` stays pending until the caller aborts. The limit of
  // 60 s is too long to interfere.
  const url = await serve((_, response) => response.write('x'));
  const caller = new AbortController();
  const response = await fetchUnlessSilent(60_000)(url, { signal: caller.signal });
  const text = response.text();
  caller.abort(new Error('changed my mind'));
  await expect(text).rejects.toThrow('changed my mind');
});
