/*
 * Creates and lists the keys of a project, and serves a small script at a public address. The full
 * key appears only in the answer to the POST; the record keeps its prefix and status.
 */
import { randomBytes } from 'node:crypto';
import type { ProjectKeyRecord } from '@zolt/sync-engine/platform/platform-records';
import type { PublicRoute, Route } from '../http';
import type { Memory } from '../memory';
import { PROJECT_PATH, type ProjectStore } from './projects';

const KEYS = new RegExp(`^${PROJECT_PATH}/keys$`);

/** Routes for the public keys with which published pages use the platform. A new key revokes the old ones. */
export function keyRoutes(store: ProjectStore, memory: Memory): (Route | PublicRoute)[] {
  const keys = memory.record<Record<string, ProjectKeyRecord[]>>('keys', () => ({}));
  return [
    {
      method: 'GET',
      path: KEYS,
      answer(request, _response, id = '') {
        store.open(request, id);
        return { keys: keys.value[id] ?? [] };
      },
    },
    {
      method: 'POST',
      path: KEYS,
      answer(request, _response, id = '') {
        store.open(request, id);
        const key = `zpk_${randomBytes(18).toString('hex')}`;
        // The prefix is `zpk_` and the first 8 of the 36 hex digits.
        const keyPrefix = key.slice(0, 12);
        // The old entries stay in the list as revoked and the new one goes to the end, so at most
        // the last key is active.
        const revoked = (keys.value[id] ?? []).map((old) => ({ ...old, status: 'revoked' }));
        keys.value[id] = [...revoked, { status: 'active', keyPrefix }];
        keys.changed();
        return { key, keyPrefix };
      },
    },
    {
      method: 'GET',
      path: /^\/sdk\/v1\/zolt\.js$/,
      isPublic: true,
      answer(_request, response) {
        response.writeHead(200, { 'Content-Type': 'text/javascript' }).end('window.zolt = { init() {} };\n');
      },
    },
  ];
}
