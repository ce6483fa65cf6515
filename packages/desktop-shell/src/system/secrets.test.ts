/*
 * Checks sealing and opening with a system key, with a key file, and with a mix of both. The tests
 * share one folder, so a key file made by one test is used again by the next. Each `createSecrets`
 * call starts with no remembered key, as a restarted app would.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { createSecrets } from './secrets';

const folder = mkdtempSync(join(tmpdir(), 'secrets-'));
afterAll(() => rmSync(folder, { recursive: true }));

const noKeyStore = () => Promise.reject(new Error('There is no key store.'));
const keyStore = () => Promise.resolve(new Uint8Array(32).fill(7));
const decode = (bytes: Uint8Array) => Buffer.from(bytes).toString('latin1');

it('uses a key file that only its owner can read if there is no key store', async () => {
  // An empty file does not have the 32 bytes of a key, so sealing replaces it with a new one.
  writeFileSync(join(folder, 'secrets.key'), ''); // as after a power cut
  const sealed = await createSecrets(folder, noKeyStore).seal('token-가나다');
  expect(decode(sealed)).not.toContain('token');
  expect(await createSecrets(folder, noKeyStore).open(sealed)).toBe('token-가나다');
  // The temporary file was renamed, not copied, so only the key remains.
  expect(readdirSync(folder)).toEqual(['secrets.key']);
  if (process.platform !== 'win32') expect(statSync(join(folder, 'secrets.key')).mode & 0o777).toBe(0o600);
  // The mark at the start of the sealed bytes selects the key file, so the key store is not asked.
  expect(await createSecrets(folder, keyStore).open(sealed)).toBe('token-가나다'); // the key store has become available
});

it('reads a locked key store only once, and does not write the store’s key to the folder', async () => {
  const lockedStore = vi.fn(noKeyStore);
  const withoutStore = createSecrets(folder, lockedStore);
  const secrets = createSecrets(folder, keyStore);
  const sealed = await secrets.seal('second');
  await expect(withoutStore.open(sealed)).rejects.toThrow('There is no key store.');
  expect(await secrets.open(await withoutStore.seal('first'))).toBe('first');
  // Opening and sealing both needed the system key, but the second call got the remembered
  // rejection.
  expect(lockedStore).toHaveBeenCalledTimes(1);
  expect(await secrets.open(sealed)).toBe('second');
  expect(readFileSync(join(folder, 'secrets.key'))).not.toEqual(Buffer.alloc(32, 7));
  await expect(createSecrets(folder, noKeyStore).open(sealed)).rejects.toThrow('There is no key store.');
});

it('returns null for bytes that were never sealed, and rejects if sealed bytes were changed', async () => {
  const secrets = createSecrets(folder, keyStore);
  expect(await secrets.open(Buffer.from('a plain token'))).toBe(null);
  const sealed = await secrets.seal('token');
  // The last byte belongs to the encrypted text, so flipping one bit breaks the authentication tag
  // while the mark still matches.
  sealed[sealed.length - 1] = (sealed.at(-1) ?? 0) ^ 1;
  await expect(secrets.open(sealed)).rejects.toThrow();
});
