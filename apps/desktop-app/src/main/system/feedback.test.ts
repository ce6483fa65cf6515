import { expect, it, vi } from 'vitest';
import { submitFeedback } from './feedback';

const refused = { ok: false, stored: false, notified: false };

it.each([
  [new Response(null, { status: 204 }), { ok: true, stored: false, notified: false }],
  [Response.json({ ok: false, stored: true }), { ok: false, stored: true, notified: false }],
  [Response.json({ error: 'who?' }, { status: 401 }), { ...refused, error: 'http_401' }],
  [
    new Response('Blocked', { status: 403, headers: { 'Content-Type': 'text/html' } }),
    { ...refused, error: 'network' },
  ],
  [new TypeError('fetch failed'), { ...refused, error: 'network' }],
])('turns the response %s into a result', async (answer, result) => {
  const fetchImpl = vi.fn<typeof fetch>(async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const cloud = { baseUrl: 'https://cloud.example/', token: 't', fetchImpl };
  expect(await submitFeedback(cloud, { message: 'Hi', appVersion: '1.0.0' })).toEqual(result);
  const [address, request] = fetchImpl.mock.calls[0] ?? [];
  expect(address).toBe('https://cloud.example/v2/feedback');
  expect(request).toMatchObject({ method: 'POST', body: '{"message":"Hi","appVersion":"1.0.0"}' });
});
