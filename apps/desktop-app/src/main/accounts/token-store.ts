import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { onceFree, replaceFile } from '@zolt/agent-runtime/storage/replace-file';
import type { DesktopShell } from '@zolt/desktop-shell/shell';

/** Keeps the tokens of whoever is signed in. Neither ever lies readable on the disk. */
export interface TokenStore {
  storeToken(token: string): Promise<void>;
  /** Null when there is none that can be used. */
  loadToken(): Promise<string | null>;
  clearToken(): void;
  /** What paired web pages prove themselves with: the same from one start to the next. */
  loadOrCreateOfficeToken(makeToken: () => string): Promise<string>;
  storeOfficeToken(token: string): Promise<void>;
  clearOfficeToken(): void;
}

const TOKEN_FILE = 'zolt-token.bin';
const OFFICE_TOKEN_FILE = 'zolt-office-token.bin';

const PLAIN_TOKEN = /^[\x21-\x7e]+$/;

export function createTokenStore({ app, secrets }: Pick<DesktopShell, 'app' | 'secrets'>): TokenStore {
  const pathOf = (name: string) => join(app.userDataDir, name);

  async function write(name: string, token: string): Promise<void> {
    mkdirSync(app.userDataDir, { recursive: true });
    replaceFile(pathOf(name), await secrets.seal(token), { mode: 0o600 });
  }

  async function read(name: string): Promise<string | null> {
    try {
      const bytes = readFileSync(pathOf(name));
      const sealed = await secrets.open(bytes);
      if (sealed !== null) return sealed || null;
      // Older versions wrote the token as it is where the system had no key store.
      const token = bytes.toString('utf8').trim();
      if (!PLAIN_TOKEN.test(token)) return null; // sealed by a key store that this version cannot ask
      await write(name, token);
      return token;
    } catch {
      return null; // the person signs in again, or the page is paired anew
    }
  }

  function clear(name: string): void {
    try {
      onceFree(() => rmSync(pathOf(name), { force: true })); // left there, it would sign in whoever comes next
      rmSync(`${pathOf(name)}.tmp`, { force: true }); // of a write that was cut short
    } catch (error) {
      console.warn('[ZOLT] a token file was not removed:', error);
    }
  }

  return {
    storeToken: (token) => write(TOKEN_FILE, token),
    loadToken: () => read(TOKEN_FILE),
    clearToken: () => clear(TOKEN_FILE),
    async loadOrCreateOfficeToken(makeToken) {
      const stored = await read(OFFICE_TOKEN_FILE);
      if (stored !== null) return stored;
      const token = makeToken();
      await write(OFFICE_TOKEN_FILE, token).catch(() => undefined); // it serves until the app ends
      return token;
    },
    storeOfficeToken: (token) => write(OFFICE_TOKEN_FILE, token),
    clearOfficeToken: () => clear(OFFICE_TOKEN_FILE),
  };
}
