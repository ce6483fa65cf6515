/*
 * Starts a real HTTP server behind `forOwnUser` and queries it from child processes, since the
 * check depends on which user owns the connecting socket. `serve` gives each test its own server
 * on a free port, and `paths` records which requests got through to the handler.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { promisify } from 'node:util';
import { expect, it, onTestFinished } from 'vitest';
import { forOwnUser } from './own-user';

const run = promisify(execFile);
const NOBODY = { uid: 65_534 };

async function serve() {
  const paths: (string | undefined)[] = [];
  const server = createServer(
    forOwnUser(({ url }, response) => {
      paths.push(url);
      response.end('secret');
    }),
  ).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  // A refused request gives "closed": the destroyed socket raises an unhandled error in the child,
  // which exits with a failure, so `run` rejects.
  const ask = (host: string, user = {}) =>
    run(
      process.execPath,
      ['-e', `require('http').get('http://${host}:${port}/', (answer) => answer.pipe(process.stdout))`],
      user,
    ).then(
      ({ stdout }) => stdout,
      () => 'closed',
    );
  return { port, paths, ask };
}

it('answers the same user, also through an IPv4 address mapped to IPv6', async () => {
  const { ask } = await serve();
  for (const host of ['127.0.0.1', '[::ffff:127.0.0.1]']) expect(await ask(host)).toBe('secret');
});

// Only root may start processes under another uid.
it.runIf(process.getuid?.() === 0)(
  'refuses other users, even if they have already disconnected',
  async () => {
    const { port, paths, ask } = await serve();
    for (const host of ['127.0.0.1', '[::ffff:127.0.0.1]']) expect(await ask(host, NOBODY)).toBe('closed');
    // Destroys the socket as soon as the request is written, so the check may run when the caller
    // is gone.
    const leave = `const socket = require('net').connect(${port}, '127.0.0.1', () => {
    socket.write('GET /left HTTP/1.1\\r\\nHost: localhost\\r\\n\\r\\n', () => socket.destroy());
  })`;
    await Promise.all(Array.from({ length: 10 }, () => run(process.execPath, ['-e', leave], NOBODY)));
    expect(await ask('127.0.0.1')).toBe('secret');
    // Neither the two refused requests nor the ten abandoned ones reached the handler.
    expect(paths).toEqual(['/']);
  },
);
