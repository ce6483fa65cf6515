/*
 * Runs the whole main process on a test computer and talks to its web office over HTTP, as a
 * paired page would. Several starts on one computer stand for restarts with the same stored data.
 * The tests cover pairing, the life of the page's token and the folders in which a web page may
 * work.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { startCommand } from '@zolt/agent-runtime/tools/shell/command-process';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sampleMission } from '../testing/sample-mission';
import { createTestComputer, type RunningMain, type TestComputer } from '../testing/start-main';

const PAGE = 'https://office.example';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

const start = (port = 0) =>
  computer.start({
    env: { ZOLT_OFFICE_ORIGINS: PAGE, ZOLT_OFFICE_PORT: `${port}` },
    // Button 0 is "allow" in the pairing dialog, so pairing succeeds without a person.
    answerMessage: () => ({ button: 0, isChecked: false }),
  });

async function call(
  { ask }: RunningMain,
  method: 'GET' | 'POST',
  path: string,
  token?: string,
  body?: unknown,
) {
  // The app is asked for its port on each call, because port 0 leaves the choice to the system.
  const office = await ask('GET_OFFICE_STATUS');
  if (office.state !== 'open') throw new Error(office.state);
  const headers = { origin: PAGE, ...(token && { authorization: `Bearer ${token}` }) };
  return fetch(`http://127.0.0.1:${office.port}${path}`, {
    method,
    headers,
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
}

async function pair(app: RunningMain): Promise<string> {
  return ((await (await call(app, 'POST', '/pair')).json()) as { token: string }).token;
}

it('stops the agent’s programs before a web page receives its token', async () => {
  const app = await start();
  const command = startCommand('sleep 60', { cwd: computer.folder, env: process.env });
  let hasEnded = false;
  void command.ended.then(() => {
    hasEnded = true;
  });
  // Array elements are evaluated in order, so `hasEnded` is read after the pairing response has
  // arrived.
  expect([(await call(app, 'POST', '/pair')).status, hasEnded]).toEqual([200, true]);
});

it('still accepts a page after a restart if it was paired after a sign-out', async () => {
  const app = await start();
  await app.ask('SIGN_OUT');
  const token = await pair(app);
  expect((await call(await start(), 'GET', '/history', token)).status).toBe(200);
});

it('rejects paired pages whose token a stranger on the office’s port may have seen', async () => {
  const token = await pair(await start());
  // Claims to be the daemon but sends no proof, so the app treats it as a stranger and replaces
  // the token.
  const stranger = createServer((_, response) => {
    response.setHeader('connection', 'close').end('{"host":"daemon"}'); // or the call below would reuse the connection
  }).listen(0, '127.0.0.1');
  await once(stranger, 'listening');
  stranger.on('request', ({ method }) => method === 'POST' && stranger.close()); // frees the port when the app asks
  const app = await start((stranger.address() as AddressInfo).port);
  expect((await call(app, 'GET', '/history', token)).status).toBe(401);
  // A further start also rejects the old token, so the revocation outlasts the process that made
  // it.
  expect((await call(await start(), 'GET', '/history', token)).status).toBe(401);
});

it('sends no message from a web page into a folder with a mission', async () => {
  const app = await start();
  const token = await pair(app);
  const say = async () => (await call(app, 'POST', '/chat', token, { text: 'Hello' })).status;
  const { workspaceRoot: free } = await app.ask('APP_INFO');
  await app.ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  await app.ask('LEARNING_START_MISSION', sampleMission);
  expect(await say()).toBe(202);
  // The message was accepted, but the app has moved back to the folder that was open before the
  // project.
  expect((await app.ask('APP_INFO')).workspaceRoot).toBe(free);

  await app.ask('CANCEL_TURN');
  // Now the mission starts while the free folder is open, and the message is refused with 409
  // instead.
  await app.ask('LEARNING_START_MISSION', sampleMission);
  await vi.waitFor(async () => expect(await say()).toBe(409));
});
