/*
 * Starts the app on a test computer and checks what carries over from one sign-in to the next: the
 * student's work, paired web pages, the mission and the stored token. A further start on the same
 * computer finds the data that the earlier one left, while `computer.services` plays the platform
 * and can be told to lose answers. Tests either pass another token to `start` or go through the
 * browser with `signIn`.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Account } from '@zolt/local-services/accounts';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sampleMission } from '../testing/sample-mission';
import { createTestComputer, type TestComputer } from '../testing/start-main';

const PAGE = 'https://office.example';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

async function start(token = computer.services.token) {
  const env = { ZOLT_WORKSPACE_ROOT: '', ZOLT_OFFICE_ORIGINS: PAGE };
  const answerMessage = () => ({ button: 0, isChecked: false });
  const app = await computer.start({ token, env, answerMessage });
  app.window.finishLoading();
  return app;
}

/** Signs in through the browser, even while another account is signed in. */
async function signIn({ shell, ask }: Awaited<ReturnType<typeof start>>, { id, name }: Account) {
  // Counted before asking, because addresses of earlier sign-ins stay in the list.
  const earlier = shell.opened.length;
  await ask('START_SIGN_IN');
  await vi.waitFor(() => expect(shell.opened).toHaveLength(earlier + 1));
  const before = shell.persons.length;
  await fetch(`${shell.opened.at(-1)}&account=${id}`);
  // Both checks are needed. When the same account signs in again, the name matches before anything
  // has happened, and a new entry in `persons` comes before the session is ready.
  await vi.waitFor(async () => {
    expect(shell.persons.length).toBeGreaterThan(before);
    expect(await ask('GET_PROFILE')).toMatchObject({ name });
  });
}

it('finds a student’s work again after a sign-in during which the service did not return their account', async () => {
  const { services } = computer;
  // While this answer is lost the account id stays unknown, so the work is stored under a hash of
  // the token.
  services.disturb(({ path }) => (path === '/v2/me' ? 'lost' : undefined));
  const first = await start();
  const { workspaceRoot } = await first.ask('APP_INFO');
  expect(first.shell.persons).toEqual([null]); // null clears only cookies: other data may be the student's own
  await writeFile(join(workspaceRoot, 'cats.txt'), 'meow');
  await first.ask('SEND_MESSAGE', { text: 'hello' });
  const run = await first.ask('LEARNING_START_MISSION', sampleMission);
  services.disturb(() => undefined);
  await first.ask('GET_USAGE');
  const account = join(computer.folder, 'data', 'zolt-account.json');
  // Repeats until the file can be read, since quitting earlier could lose the account id that
  // links the work to its owner.
  await vi.waitFor(() => readFile(account));
  await first.shell.app.quit();

  const { ask, shell } = await start(services.accounts.signIn(services.accounts.newcomer));
  // The id is known now, so `accountKeyFor` builds the key from it instead of from the token.
  expect(shell.persons).toEqual([expect.stringMatching(/^acct:/)]);
  const found = await ask('APP_INFO');
  expect(found.workspaceRoot).not.toBe(workspaceRoot);
  expect(await readFile(join(found.workspaceRoot, 'cats.txt'), 'utf8')).toBe('meow');
  expect((await ask('GET_HYDRATED_HISTORY')).messages[0]).toMatchObject({ text: 'hello' });
  expect(await ask('LEARNING_GET_ACTIVE')).toMatchObject(run);
});

it('revokes the paired web pages of the previous account, even after a restart', async () => {
  const { services } = computer;
  const statusFor = async ({ ask }: Awaited<ReturnType<typeof start>>, path: string, init: RequestInit) => {
    const office = await ask('GET_OFFICE_STATUS');
    if (office.state !== 'open') throw new Error(office.state);
    return fetch(`http://127.0.0.1:${office.port}${path}`, init);
  };
  const first = await start();
  const paired = await statusFor(first, '/pair', { method: 'POST', headers: { origin: PAGE } });
  const { token } = (await paired.json()) as { token: string };
  const headers = { origin: PAGE, authorization: `Bearer ${token}` };
  const read = async (app: typeof first) => (await statusFor(app, '/history', { headers })).status;
  expect(await read(first)).toBe(200);
  // A new process has no current account, so the session compares with the last account id on
  // disk. The same key keeps the pairing, while Ben's differs and revokes it.
  expect(await read(await start())).toBe(200);
  expect(await read(await start(services.accounts.signIn(services.accounts.add('Ben'))))).toBe(401);
});

it('restores a mission when the same account signs in again, but not for another account', async () => {
  const { accounts } = computer.services;
  const app = await start();
  const run = await app.ask('LEARNING_START_MISSION', sampleMission);
  await signIn(app, accounts.newcomer); // the same account signs in again
  expect(await app.ask('LEARNING_GET_ACTIVE')).toMatchObject(run);
  await signIn(app, accounts.add('Ben'));
  expect(await app.ask('LEARNING_GET_ACTIVE')).toBeNull();
});

it('tells the page why a sign-in failed when the projects folder cannot be created', async () => {
  const projects = join(computer.folder, 'zolt-projects');
  await writeFile(projects, ''); // a file in place of the projects folder
  const { ask } = await start();
  // The failed activation does not make `start` throw. The session is cleared with a report of the
  // error, which the page reads here.
  expect(await ask('GET_AUTH_STATE')).toMatchObject({ signedIn: false, problem: expect.anything() });
  await rm(projects);
  // Signing out clears the session without a new problem, so the old report must be gone too.
  await ask('SIGN_OUT');
  expect(await ask('GET_AUTH_STATE')).toEqual({ signedIn: false, source: 'none' });
});

it('does not sign in the previous account at the next start when the new token could not be stored', async () => {
  const { services } = computer;
  const app = await start('');
  await signIn(app, services.accounts.add('Mina'));
  await mkdir(join(computer.folder, 'data', 'zolt-token.bin.tmp')); // makes storing the next token fail
  await signIn(app, services.accounts.add('Ben'));
  // The stored token is cleared before the next one is written, so the failed write leaves neither
  // Mina's token nor Ben's.
  expect(await (await start('')).ask('GET_AUTH_STATE')).toMatchObject({ signedIn: false });
});
