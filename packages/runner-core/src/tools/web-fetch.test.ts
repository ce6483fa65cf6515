import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { executeWebFetch } from './web-fetch';

/**
 * Never aborted, for the tests that do not cancel.
 */
const idle = new AbortController().signal;
let site = '';
let sites = 0;

beforeEach(() => {
  vi.useFakeTimers();
  site = `https://site${++sites}.test`; // a new host for each test, because they share one cache
});
afterEach(() => vi.useRealTimers());

type Page = Omit<ResponseInit, 'headers'> & {
  body?: string | ReadableStream | Uint8Array<ArrayBuffer>;
  type?: string;
  url?: string;
};

/** Answers every request with the same page. */
function serving({ body = '', type = 'text/plain', url = '', ...init }: Page) {
  // Builds a new response per call, because a body can be read only once.
  return vi.fn<typeof fetch>(async () => {
    const response = new Response(body, { ...init, headers: { 'Content-Type': type } });
    // A constructed response has an empty, read-only `url`, so it is defined on the object itself.
    return Object.defineProperty(response, 'url', { value: url });
  });
}

/**
 * Returns the text or the error message alike, after checking that the item's type agrees with
 * `failed`.
 */
async function read(url: string, fetchImpl: typeof fetch, { prompt = 'Why?', signal = idle } = {}) {
  const { content, failed } = await executeWebFetch({ url, prompt }, signal, fetchImpl);
  const [item] = content;
  expect(item?.type).toBe(failed ? 'error' : 'text');
  return item?.type === 'text' ? item.text : item?.type === 'error' ? item.message : undefined;
}

it('answers from the cache for 15 minutes, with the new prompt', async () => {
  const fetchImpl = serving({ body: '{"a":1}', type: 'application/json', url: `${site}/b` });
  const page = (prompt: string, cache: string) =>
    `URL: ${site}/a#x\nFinal URL (after redirect): ${site}/b\nPrompt: ${prompt}\nCache: ${cache}\n\n---\n{"a":1}`;

  // Parsing trims nothing away from the path but lowers the host and drops the default port 443,
  // so this spelling shares its cache key with `${site}/a#x`. The fragment stays part of the key.
  expect(await read(` ${site.toUpperCase()}:443/a#x `, fetchImpl)).toBe(page('Why?', 'MISS'));
  // The entry is now 899,999 ms old, just below the limit of 900,000 ms. One more millisecond
  // makes it stale.
  vi.advanceTimersByTime(15 * 60_000 - 1);
  // An aborted signal does not matter here, because the cache is consulted before the signal is
  // used.
  const signal = AbortSignal.abort();
  expect(await read(`${site}/a#x`, fetchImpl, { prompt: 'How?', signal })).toBe(
    page('How?', 'HIT (within 15 min)'),
  );
  expect(fetchImpl).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1);
  expect(await read(`${site}/a#x`, fetchImpl)).toBe(page('Why?', 'MISS'));
});

// The suggested address leaves out the user name, password and fragment but keeps the port and
// query.
it.each([
  { url: '  ', message: 'web_fetch: url is empty.' },
  { url: ' my page ', message: 'web_fetch: invalid URL: my page' },
  {
    url: 'http://me:pw@a.test:81/b?c=d#e',
    message: 'web_fetch refuses non-HTTPS URLs. Retry with https://a.test:81/b?c=d',
  },
])('refuses "$url" without a request', async ({ url, message }) => {
  const fetchImpl = serving({});
  expect(await read(url, fetchImpl)).toBe(message);
  expect(fetchImpl).not.toHaveBeenCalled();
});

it.each([
  ['text/plain; charset=euc-kr', ''],
  ['text/html', '<meta charset="euc-kr">'],
  [
    'text/html; charset=utf-8',
    '<meta http-equiv="Content-Type" content="text/html; charset=ks_c_5601-1987">',
  ],
])('decodes Korean pages in older encodings (%s, %s)', async (type, meta) => {
  // These bytes are not valid UTF-8, so strict decoding fails and the charset names are searched,
  // header first. A name of utf-8 is skipped, which lets the meta tag win in the last case.
  const page = Buffer.concat([Buffer.from(meta), Buffer.from([0xb0, 0xed, 0xbe, 0xe7, 0xc0, 0xcc])]);
  expect(await read(site, serving({ body: new Uint8Array(page), type }))).toMatch(/고양이$/);
});

it('reports failures and redirects to another host, and does not cache them', async () => {
  const url = `${site}/`;
  expect(await read(url, serving({ status: 404, statusText: 'Not Found' }))).toBe(
    `web_fetch: HTTP 404 Not Found for ${url}`,
  );
  expect(await read(url, serving({ url: 'https://other.test/x' }))).toBe(
    `web_fetch: ${url} redirected to a different host (other.test). ` +
      'Retry with the redirected URL if you trust it: https://other.test/x',
  );
  expect(await read(url, async () => Promise.reject(new Error('no route')))).toBe(
    'web_fetch failed: no route',
  );
  // The same address was asked for three times before, so a MISS with the new body shows that none
  // of those results was stored.
  expect(await read(url, serving({ body: 'back' }))).toMatch(/Cache: MISS\n\n---\nback$/);
});

it('follows redirects, but only to HTTPS', async () => {
  const asked: unknown[] = [];
  // The keys are request paths and the values are `location` headers. A path that is not listed
  // answers with the page itself.
  const ways: Record<string, string> = {
    '/old': 'new?a=1',
    '/moved': 'https://other.test/',
    '/local': 'http://127.0.0.1:3000/delete?all',
    '/plain': `http://${new URL(site).host}/page`,
    '/round': '/round',
  };
  const fetchImpl: typeof fetch = async (url, init) => {
    asked.push(url);
    expect(init?.redirect).toBe('manual');
    const location = ways[new URL(`${url}`).pathname];
    return location ? new Response('', { status: 302, headers: { location } }) : new Response('cats');
  };
  expect(await read(`${site}/old`, fetchImpl)).toMatch(/\/new\?a=1\n.*cats$/s);
  const elsewhere = (path: string, host: string) =>
    `web_fetch: ${site}${path} redirected to a different host (${host}). ` +
    `Retry with the redirected URL if you trust it: ${ways[path]}`;
  expect(await read(`${site}/moved`, fetchImpl)).toBe(elsewhere('/moved', 'other.test'));
  // The host is compared before the protocol, so a plain HTTP target on another host gets the
  // message about hosts. Only `/plain`, which stays on the same host, gets the HTTPS refusal.
  expect(await read(`${site}/local`, fetchImpl)).toBe(elsewhere('/local', '127.0.0.1:3000'));
  expect(await read(`${site}/plain`, fetchImpl)).toBe(
    `web_fetch refuses non-HTTPS URLs. Retry with ${site}/page`,
  );
  expect(await read(`${site}/round`, fetchImpl)).toBe('web_fetch failed: too many redirects');
  // Refused targets must not even be requested.
  expect(asked.filter((url) => !`${url}`.startsWith('https:'))).toEqual([]);
});

it('stops when cancelled or when no headers arrive in time, but waits for a slow body', async () => {
  // Settles only when its signal aborts, as a server that never answers would.
  const never: typeof fetch = (_url, init) =>
    new Promise((_, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal?.reason)));
  const abort = new AbortController();
  const cancelled = read(site, never, { signal: abort.signal });
  const timedOut = read(site, never);
  abort.abort('the student pressed stop');
  expect(await cancelled).toBe('web_fetch: request was cancelled or timed out.');
  // Exactly the time allowed for the headers. The first request had already ended through the
  // caller's signal, and both endings share one message.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await timedOut).toBe('web_fetch: request was cancelled or timed out.');

  // The headers arrive at once and stop the timer, so a body that takes 60 seconds, three times
  // the header limit, is still read.
  const slow = new ReadableStream<Uint8Array>({
    start(body) {
      setTimeout(() => {
        body.enqueue(new TextEncoder().encode('at last'));
        body.close();
      }, 60_000);
    },
  });
  const answer = read(site, serving({ body: slow }));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await answer).toMatch(/at last$/);
});

it('reports a body that breaks off', async () => {
  // Fails after the headers have arrived, so the error comes from reading the body and not from
  // the request.
  const broken = new ReadableStream({ pull: (body) => body.error(new Error('reset')) });
  expect(await read(site, serving({ body: broken }))).toBe('web_fetch: cannot read response body: reset');
});

it.each([
  { length: 30_000, end: 'x' },
  { length: 30_001, end: 'x […truncated]' },
])('keeps 30,000 of $length characters', async ({ length, end }) => {
  const text = await read(site, serving({ body: 'x'.repeat(length) }));
  // Takes the page text after the separator. With 30,001 characters, 30,000 remain and the marker
  // follows them.
  expect(text?.split('---\n')[1]).toBe('x'.repeat(29_999) + end);
});

it('does not split an emoji at the limit', async () => {
  // The emoji takes two UTF-16 units, which makes 30,001 in all. A cut at 30,000 would leave half
  // of it, so the text ends after the last x.
  expect(await read(site, serving({ body: `${'x'.repeat(29_999)}😀` }))).toMatch(/x \[…truncated\]$/);
});

it('stops reading an endless page', async () => {
  const cancel = vi.fn();
  // Each chunk has 80,000 bytes, so the limit of 5,242,880 falls inside the 66th. Comments yield
  // no text, yet the marker must appear because the body was cut.
  const chunk = new TextEncoder().encode('<!-- -->'.repeat(10_000));
  const endless = new ReadableStream({ pull: (body) => body.enqueue(chunk), cancel });
  expect(await read(site, serving({ body: endless, type: 'text/html' }))).toMatch(/---\n \[…truncated\]$/);
  // Leaving the read loop early cancels the stream.
  expect(cancel).toHaveBeenCalled();
});

it('accepts a response without a stream', async () => {
  // Without `body`, the text comes from `text()`; without a content type, it is not treated as
  // HTML.
  const response = { ok: true, url: '', headers: new Headers(), text: async () => 'plain' };
  expect(await read(site, async () => response as Response)).toMatch(/plain$/);
});

it('turns a page into readable text', async () => {
  const body = `<head><title>T</title><style>p{}</style></head><body><script>run()</script><h1>Cats &amp; dogs</h1>
    <p>See <a href="/more">more</a> <img alt="a cat" src="data:image/png;base64,AAAA"></p>
    <table><tr><th>Name</th><th>Age</th></tr><tr><td>Mimi</td><td colspan="99999999">3</td></tr></table>`;
  const text = await read(site, serving({ body, type: 'Text/HTML; charset=utf-8' }));
  // Every cell ends with a tab, the last in a row included. The huge `colspan` has no effect, and
  // the picture leaves only its `alt` text.
  expect(text?.split('---\n')[1]).toBe('Cats & dogs\n\nSee more [/more] a cat\n\nName\tAge\t\nMimi\t3\t');
});

it('converts a page of nothing but opening tags in reasonable time', async () => {
  vi.useRealTimers();
  const start = process.cpuUsage(); // CPU time, because elapsed time also grows when the machine is busy
  // These 4,500,000 bytes stay below the body limit, so only the cap on tags keeps the conversion
  // short.
  await read(site, serving({ body: '<b>'.repeat(1_500_000), type: 'text/html' }));
  // `cpuUsage` counts in microseconds, so this allows 10 seconds.
  expect(process.cpuUsage(start).user).toBeLessThan(10_000_000);
});
