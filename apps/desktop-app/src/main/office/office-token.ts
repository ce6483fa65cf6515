import { randomUUID } from 'node:crypto';
import type { TokenStore } from '../accounts/token-store';

/** What paired pages prove themselves with; it lasts until the person signs out. */
export function readOfficeToken(tokens: TokenStore): Promise<string> {
  return tokens.loadOrCreateOfficeToken(() => randomUUID().replaceAll('-', ''));
}
