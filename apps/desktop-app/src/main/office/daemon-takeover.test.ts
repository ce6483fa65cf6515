import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it } from 'vitest';
import { takeOverFromDaemon } from './daemon-takeover';

it('waits for a daemon that has its hands full when it is asked to leave', async () => {
  const asked: unknown[] = [];
  const daemon = createServer(({ method }, response) => {
    asked.push(method);
    if (asked.length <= 2) response.end('{"host":"daemon"}');
    if (asked.length < 4) return;
    daemon.close();
    daemon.closeAllConnections();
  }).listen(0, '127.0.0.1');
  await once(daemon, 'listening');
  await takeOverFromDaemon((daemon.address() as AddressInfo).port);
  expect(asked).toEqual(['GET', 'POST', 'GET', 'GET']);
});
