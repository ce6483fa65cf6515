import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { fetchUnlessSilent, readFromService } from './service-client';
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

test('a service that stays silent is given up, also when memory is tidied up meanwhile', async () => {
  const stopTidying = keepTidyingMemory();

  expect(await readFromService({ baseUrl, token: 't' }, '/', 300)).toBeUndefined();
  stopTidying();
});

test('an upload may take its time before the service has to answer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const givenUp: string[] = [];
  const ask = (body: string) =>
    fetchUnlessSilent(baseUrl, { method: 'POST', body }).catch(() => givenUp.push(body.slice(0, 5)));
  void ask('large'.repeat(100_000));
  const small = ask('small');
  vi.advanceTimersByTime(31_000);
  await small;
  expect(givenUp).toEqual(['small']);
});
