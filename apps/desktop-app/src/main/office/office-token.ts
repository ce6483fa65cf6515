import { randomUUID } from 'node:crypto';
import { createSerialChain } from '@zolt/agent-runtime/serial-chain';
import type { TokenStore } from '../accounts/token-store';

/** What paired pages prove themselves with: the same from one start to the next, until the person signs out. */
export interface OfficeToken {
  /** The same promise until the token changes. */
  read(): Promise<string>;
  /** Also for the next start. The old token is gone from the disk at once. */
  replace(token: string): void;
}

export function createOfficeToken(tokens: TokenStore, given?: string): OfficeToken {
  const files = createSerialChain(); // the token that was chosen last has to be the one that stays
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
