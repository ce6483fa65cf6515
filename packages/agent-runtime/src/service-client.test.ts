import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { readFromService } from './service-client';
import { keepTidyingMemory } from './testing/tidy-memory';

test('a service that stays silent is given up, also when memory is tidied up meanwhile', async () => {
  const silent = createServer(() => {}).listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const baseUrl = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  const stopTidying = keepTidyingMemory();

  expect(await readFromService({ baseUrl, token: 't' }, '/', 300)).toBeUndefined();
  stopTidying();
  silent.closeAllConnections();
  silent.close();
});
