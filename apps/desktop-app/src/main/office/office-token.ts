import { randomUUID } from 'node:crypto';
import { createSerialChain } from '@zolt/agent-runtime/serial-chain';
import type { TokenStore } from '../accounts/token-store';

/** The token that authenticates paired web pages. It stays the same after a restart, until all pairings are revoked. */
export interface OfficeToken {
  /** Returns the same promise until the token changes. */
  read(): Promise<string>;
  /** Sets a new token, also for the next start. Deletes the old one from the disk at once. */
  replace(token: string): void;
}

export function createOfficeToken(tokens: TokenStore, given?: string): OfficeToken {
  const files = createSerialChain(); // writes in order, so that the newest token is stored last
  let current = given === undefined ? undefined : Promise.resolve(given);
  return {
    read() {
      current ??= files.run(() => tokens.loadOrCreateOfficeToken(newOfficeToken));
      return current;
    },
    replace(token) {
      current = Promise.resolve(token);
      tokens.clearOfficeToken();
      files
        .run(() => tokens.storeOfficeToken(token))
        .catch((error) => console.warn('[ZOLT] paired pages have to ask again after the next start:', error));
    },
  };
}

export function newOfficeToken(): string {
  return randomUUID().replaceAll('-', '');
}
