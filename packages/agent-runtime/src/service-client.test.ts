/*
 * Checks that `readFromService` gives up on a server that accepts requests but never responds,
 * while `keepTidyingMemory` runs.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readFromService } from './service-client';
import { keepTidyingMemory } from './testing/tidy-memory';

const silent = createServer(() => {});
let baseUrl: string;
beforeAll(async () => {
  silent.listen(0, '127.0.0.1');
  await once(silent, 'listening');
  baseUrl = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
});
afterAll(() => {
  silent.closeAllConnections();
  silent.close();
});

test('times out on a silent service, even if garbage is collected meanwhile', async () => {
  const stopTidying = keepTidyingMemory();

  // After 300 ms the abort makes the request throw, which `readFromService` turns into undefined.
  // If the timeout signal were collected first, this promise would stay pending.
  expect(await readFromService({ baseUrl, token: 't' }, '/', 300)).toBeUndefined();
  stopTidying();
});
