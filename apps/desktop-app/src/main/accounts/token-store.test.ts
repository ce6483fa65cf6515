/*
 * Checks the token store against real files in a temporary folder, with an in-memory shell that
 * supplies the encryption. Each test gets a new folder and store, and one overwrites the token
 * file directly to imitate what an earlier run left behind.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createTokenStore, type TokenStore } from './token-store';

let folder: string;
let store: TokenStore;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-tokens-'));
  store = createTokenStore(createMemoryShell({ userDataDir: join(folder, 'data') }));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('stores a token encrypted until the student signs out', async () => {
  expect(await store.loadToken()).toBeNull();
  await store.storeToken('secret-token');
  const file = join(folder, 'data', 'zolt-token.bin');
  expect(readFileSync(file, 'latin1')).not.toContain('secret');
  // No access for group or others: 0o600 & 0o077 is 0, whereas 0o644 would give 0o044.
  expect(statSync(file).mode & 0o077).toBe(0);
  expect(await store.loadToken()).toBe('secret-token');
  store.clearToken();
  // The second call finds no file and must be harmless.
  store.clearToken();
  expect(await store.loadToken()).toBeNull();
});

test('encrypts a token that an older version stored as plain text, and ignores unreadable ones', async () => {
  await store.storeToken('new');
  const file = join(folder, 'data', 'zolt-token.bin');
  const sealed = readFileSync(file);
  writeFileSync(file, ' old-token\n');
  expect(await store.loadToken()).toBe('old-token');
  // Reading has replaced the plain text with a sealed copy.
  expect(readFileSync(file, 'latin1')).not.toContain('old-token');
  // Neither a truncated seal nor bytes outside printable ASCII may be passed off as a plain-text
  // token.
  for (const unreadable of [sealed.subarray(0, -1), Buffer.from([0x76, 0x31, 0x30, 0x9c, 0xff, 0x07])]) {
    writeFileSync(file, unreadable);
    expect(await store.loadToken()).toBeNull();
  }
});

test('keeps the token for paired pages after a restart', async () => {
  const token = await store.loadOrCreateOfficeToken(() => 'first');
  expect([token, await store.loadOrCreateOfficeToken(() => 'second')]).toEqual(['first', 'first']);
  store.clearOfficeToken();
  expect(await store.loadOrCreateOfficeToken(() => 'second')).toBe('second');
});
