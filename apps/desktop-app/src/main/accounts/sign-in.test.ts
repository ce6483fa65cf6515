/*
 * Runs the sign-in flow over real HTTP on the loopback interface, with `fetch` in the role of the
 * browser. `begin` starts a flow and reads the state and the callback address from the URL that
 * the flow opens. The tests then call that address and check both the response and the final
 * result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { performSignInFlow, SIGN_IN_TIMEOUT_MS } from './sign-in';

const signInUrl = 'https://platform.test/connect?state=old&lang=ko';
const showUrl = vi.fn();
beforeEach(() => vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => {
  vi.useRealTimers();
  showUrl.mockClear();
});

/** Starts a sign-in and returns the URL that the browser was asked to open. */
async function begin(openUrl: (url: string) => Promise<void> = async () => {}) {
  let opened = '';
  const result = performSignInFlow({
    signInUrl,
    openUrl(url) {
      opened = url;
      return openUrl(url);
    },
    showUrl,
  });
  await vi.waitFor(() => expect(opened).not.toBe(''));
  const page = new URL(opened);
  const { state = '', callback = '' } = Object.fromEntries(page.searchParams);
  // The promise sits inside an object because an async function that returned it directly would
  // wait until the sign-in ends.
  return { result, page, state, callback };
}

test('accepts the token only from the page that it opened', async () => {
  const { result, page, state, callback } = await begin();
  // The flow replaces the old value, which leaves one state; 16 random bytes make 22 base64url
  // characters.
  expect(page.searchParams.getAll('state')).toEqual([expect.stringMatching(/^[\w-]{22}$/)]);
  expect(page.searchParams.get('lang')).toBe('ko');

  const { origin } = new URL(callback);
  // The appended underscore makes the state differ even if it holds no lowercase letters.
  const refused = [
    [404, `${origin}//`],
    [404, `${callback}/?state=${state}&token=t`],
    [400, `${callback}?token=t`],
    [400, `${callback}?state=${state.toUpperCase()}_&token=t`],
    [400, `${callback}?state=${state}&token=`],
  ] as const;
  for (const [status, address] of refused) expect((await fetch(address)).status).toBe(status);

  // `%2B` decodes to a plus sign; a bare `+` in a query would become a space.
  const response = await fetch(`${callback}?state=${state}&token=a%2Bb`);
  expect([response.status, await response.text()]).toEqual([200, expect.stringContaining('로그인 완료')]);
  expect(await result).toEqual({ ok: true, token: 'a+b' });
  await expect(fetch(callback)).rejects.toThrow();
});

test('gives the student the URL when no browser opens, and keeps waiting', async () => {
  const { result, page, state, callback } = await begin(() => Promise.reject(new Error('no browser')));
  await vi.waitFor(() => expect(showUrl.mock.calls).toEqual([[page.href]]));
  await fetch(`${callback}?state=${state}&token=t`);
  expect(await result).toEqual({ ok: true, token: 't' });
});

test('fails after a timeout, and at once without a valid URL', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { result, state, callback } = await begin();
  vi.advanceTimersByTime(SIGN_IN_TIMEOUT_MS);
  expect(await result).toEqual({ ok: false, reason: 'timeout' });
  // After a timeout the server keeps answering. It checks the state before the timeout, so the
  // correct state is needed to get 410 instead of 400.
  const late = await fetch(`${callback}?state=${state}&token=t`);
  expect([late.status, await late.text()]).toEqual([410, expect.stringContaining('시간이 지났어요')]);

  const nowhere = performSignInFlow({ signInUrl: 'platform', openUrl: async () => {}, showUrl });
  expect(await nowhere).toMatchObject({ ok: false, reason: 'internal' });
});
