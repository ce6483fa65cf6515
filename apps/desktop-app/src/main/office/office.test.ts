import { startCommand } from '@zolt/agent-runtime/tools/shell/command-process';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createTestComputer, type RunningMain, type TestComputer } from '../testing/start-main';

const PAGE = 'https://office.example';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

const start = () =>
  computer.start({
    env: { ZOLT_OFFICE_ORIGINS: PAGE },
    answerMessage: () => ({ button: 0, isChecked: false }),
  });

async function call({ ask }: RunningMain, method: 'GET' | 'POST', path: string, token?: string) {
  const office = await ask('GET_OFFICE_STATUS');
  if (office.state !== 'open') throw new Error(office.state);
  const headers = { origin: PAGE, ...(token && { authorization: `Bearer ${token}` }) };
  return fetch(`http://127.0.0.1:${office.port}${path}`, { method, headers });
}

it('ends the programs of the agent before it gives a page its token', async () => {
  const app = await start();
  const command = startCommand('sleep 60', { cwd: computer.folder, env: process.env });
  let hasEnded = false;
  void command.ended.then(() => {
    hasEnded = true;
  });
  expect([(await call(app, 'POST', '/pair')).status, hasEnded]).toEqual([200, true]);
});

it('still knows a page after the next start that was paired after a sign-out', async () => {
  const app = await start();
  await app.ask('SIGN_OUT');
  const { token } = (await (await call(app, 'POST', '/pair')).json()) as { token: string };
  expect((await call(await start(), 'GET', '/history', token)).status).toBe(200);
});
