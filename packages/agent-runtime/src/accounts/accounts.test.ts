/*
 * Runs the account store, the choice of the projects folder and the usage request against a fake
 * service. Each test gets a fresh temporary folder, in which the store keeps its JSON file. The
 * calls within a test build on each other: an account that one reply confirms is what a later
 * offline call finds, so their order matters.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { getDefaultWorkspaceRoot } from '@zolt/sync-engine/project/workspace-store';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { READ_TIMEOUT_MS, REFRESH_TIMEOUT_MS } from '../service-client';
import { type AccountStore, initAccountStore } from './account-store';
import { FETCH_TIMEOUT_MS, fetchUsage } from './profile';
import { LEGACY_SEGMENT_RE, resolveEffectiveBase } from './projects-base';

let folder: string;
let store: AccountStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-accounts-'));
  store = initAccountStore(folder);
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

/** A fake service that answers every request with this body. */
const answering = (body: unknown, status = 200) => ({
  baseUrl: 'http://cloud.test/',
  fetchImpl: async () => new Response(JSON.stringify(body), { status }),
});

/**
 * Resolves the folder through the shared store and sums it up in a short text. The folder name of
 * a token is 16 hex digits of its hash, so fixed words replace it; an `acct-` name does not match
 * the pattern and stays as it is.
 */
async function baseOf(token: string, service: ReturnType<typeof answering>): Promise<string> {
  const { base, offline } = await resolveEffectiveBase({ ...service, token }, store);
  expect(join(base, '..')).toBe(getDefaultWorkspaceRoot());
  const name = basename(base).replace(LEGACY_SEGMENT_RE, 'of the token');
  return `${name}${offline ? ', offline' : ''}`;
}

test('a known account finds its projects folder offline too, and never that of another account', async () => {
  const offline = answering({}, 503);
  expect(await baseOf('ann', offline)).toBe('of the token, offline');
  // The id loses its slash and colon, since only letters, digits, dots, underscores and hyphens
  // are kept for the folder name.
  expect(await baseOf('ann', answering({ accountId: 'user/42:x' }))).toBe('acct-user42x');
  expect(await baseOf('ann', offline)).toBe('acct-user42x, offline');
  // A blank id counts as no account. The service did answer, so this is not offline, and the
  // remembered account is not consulted.
  expect(await baseOf('ann', answering({ accountId: '  ' }))).toBe('of the token');
  expect(await baseOf('ben', offline)).toBe('of the token, offline');
  expect(await baseOf('ben', answering({ accountId: 'ben' }))).toBe('acct-ben');
  // The store caches the account of the last token only. Ben's sign-in replaced Ann's, so her
  // token leads to its own folder again.
  expect(await baseOf('ann', offline)).toBe('of the token, offline');
});

test('remembers the migrated folders as long as the account stays the same', () => {
  // Without a remembered account there is no record to add to, so this call stores nothing.
  store.markMigratedSegments(['a']);
  expect(store.getMigratedSegments()).toEqual([]);

  store.rememberAccountId('token 1', 'ann');
  store.markMigratedSegments(['b', 'c']);
  // Merging keeps the first position of each name: b, c and then a, b give b, c, a.
  store.markMigratedSegments(['a', 'b']);
  store.rememberAccountId('token 2', 'ann');
  expect(store.getMigratedSegments()).toEqual(['b', 'c', 'a']);
  expect([store.getCachedAccountId('token 1'), store.getCachedAccountId('token 2')]).toEqual([null, 'ann']);
  const stored = JSON.parse(readFileSync(join(folder, 'zolt-account.json'), 'utf8'));
  expect(Object.keys(stored)).toEqual([
    'tokenHash',
    'accountId',
    'updatedAt',
    'migratedSegments',
    'migrationCompletedAt',
    'unsettledTokens',
  ]);

  store.rememberAccountId('token 3', 'ben');
  expect(store.getMigratedSegments()).toEqual([]);
  // A record whose token hash is not a string is rejected as a whole, as if nothing were stored.
  writeFileSync(join(folder, 'zolt-account.json'), '{"tokenHash":1}');
  expect(store.getCachedAccountId('token 3')).toBeNull();
});

test('reads only valid usage values, and uses a short timeout', async () => {
  const usageOf = (body: unknown, status?: number) => fetchUsage({ ...answering(body, status), token: 't' });
  expect(await usageOf({ used: 5, cap: 9, unlimited: true, remaining: 4 })).toEqual({
    used: 5,
    cap: 9,
    unlimited: true,
    remaining: 4,
  });
  expect(await usageOf({ used: 5, unlimited: 'yes' })).toEqual({
    used: 5,
    cap: null,
    unlimited: false,
    remaining: null,
  });
  expect(await usageOf({ used: '12' })).toBeNull();
  expect(await usageOf({ used: 5 }, 401)).toBeNull();

  // A signal that is already aborted makes the request fail at once, so the test need not wait out
  // the real timeout.
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort());
  expect(await fetchUsage({ baseUrl: 'http://127.0.0.1:9', token: 't' })).toBeNull();
  expect(timeout).toHaveBeenCalledWith(FETCH_TIMEOUT_MS);
  timeout.mockRestore();
});

test('a known account does not wait long for a silent service', async () => {
  const timeout = vi.spyOn(AbortSignal, 'timeout');
  await baseOf('ann', answering({ accountId: 'ann' }));
  await baseOf('ann', answering({}, 503));
  // The first call meets an unknown token and gets the long read timeout. It stores the account,
  // so the second uses the refresh timeout.
  expect(timeout.mock.calls).toEqual([[READ_TIMEOUT_MS], [REFRESH_TIMEOUT_MS]]);
  timeout.mockRestore();
});
