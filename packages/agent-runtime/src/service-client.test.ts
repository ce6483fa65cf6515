import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { readFromService } from './service-client';

test('a service that stays silent is given up, also when memory is tidied up meanwhile', async () => {
  const silent = createServer(() => {}).listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const baseUrl = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  setFlagsFromString('--expose_gc');
  const tidyUp = setInterval(runInNewContext('gc'), 20);

  expect(await readFromService({ baseUrl, token: 't' }, '/', 300)).toBeUndefined();
  clearInterval(tidyUp);
  silent.closeAllConnections();
  silent.close();
});
