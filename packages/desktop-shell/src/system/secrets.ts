import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ShellSecrets } from '../shell';

export const KEY_BYTES = 32;

const FILE_MARK = Buffer.from('sealed-f');
const SYSTEM_MARK = Buffer.from('sealed-s');
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Encrypts with a key from the system's key store. Without a key store, uses a key file in the folder, which only the
 * file's owner can read. Each sealed text records which key it needs, because the key store may become available later.
 */
export function createSecrets(folder: string, readSystemKey: () => Promise<Uint8Array>): ShellSecrets {
  let systemKey: Promise<Uint8Array> | undefined;

  /** Reads the key at most once, even if that fails: each attempt can make the user wait. */
  function findSystemKey(): Promise<Uint8Array> {
    systemKey ??= readSystemKey();
    return systemKey;
  }

  return {
    async seal(text) {
      const key = await findSystemKey().catch(() => null);
      return key ? seal(text, SYSTEM_MARK, key) : seal(text, FILE_MARK, readOrMakeKeyFile(folder));
    },
    async open(sealed) {
      const mark = Buffer.from(sealed.subarray(0, SYSTEM_MARK.length));
      if (mark.equals(SYSTEM_MARK)) return open(sealed, await findSystemKey());
      if (mark.equals(FILE_MARK)) return open(sealed, readFileSync(keyFile(folder)));
      return null;
    },
  };
}

function seal(text: string, mark: Buffer, key: Uint8Array): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, nonce);
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([mark, nonce, cipher.getAuthTag(), body]);
}

function open(sealed: Uint8Array, key: Uint8Array): string {
  const nonceEnd = SYSTEM_MARK.length + NONCE_BYTES;
  const bodyStart = nonceEnd + TAG_BYTES;
  const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(SYSTEM_MARK.length, nonceEnd));
  decipher.setAuthTag(sealed.subarray(nonceEnd, bodyStart));
  return decipher.update(sealed.subarray(bodyStart), undefined, 'utf8') + decipher.final('utf8');
}

function readOrMakeKeyFile(folder: string): Uint8Array {
  const file = keyFile(folder);
  // After a power cut, the file may be empty and useless as a key.
  if (existsSync(file) && statSync(file).size === KEY_BYTES) return readFileSync(file);
  writeFileSync(`${file}.tmp`, randomBytes(KEY_BYTES), { mode: 0o600, flush: true });
  renameSync(`${file}.tmp`, file);
  return readFileSync(file);
}

function keyFile(folder: string): string {
  return join(folder, 'secrets.key');
}
