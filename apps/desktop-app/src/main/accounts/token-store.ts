import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { onceFree, replaceFile } from '@zolt/agent-runtime/storage/replace-file';
import type { DesktopShell } from '@zolt/desktop-shell/shell';

/** Stores the sign-in token and the token for paired web pages, both encrypted. */
export interface TokenStore {
  storeToken(token: string): Promise<void>;
  /** Null if there is no usable token. */
  loadToken(): Promise<string | null>;
  clearToken(): void;
  /** Returns the token that authenticates paired web pages; it stays the same after a restart. */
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
      // Older versions stored plain text if the system had no key store.
      const token = bytes.toString('utf8').trim();
      if (!PLAIN_TOKEN.test(token)) return null; // sealed by a key store that this version does not support
      await write(name, token);
      return token;
    } catch {
      return null; // the student signs in again, or pairs the page again
    }
  }

  function clear(name: string): void {
    try {
      onceFree(() => rmSync(pathOf(name), { force: true })); // a leftover token would sign in the next user
      rmSync(`${pathOf(name)}.tmp`, { force: true }); // left over from an interrupted write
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
      await write(OFFICE_TOKEN_FILE, token).catch(() => undefined); // the token still works until the app exits
      return token;
    },
    storeOfficeToken: (token) => write(OFFICE_TOKEN_FILE, token),
    clearOfficeToken: () => clear(OFFICE_TOKEN_FILE),
  };
}
