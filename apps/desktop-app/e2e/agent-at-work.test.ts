import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { canConfine } from '@zolt/sandbox/testing/can-confine';
import type { Page } from 'playwright';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { projectOf, send, turnEnds } from './chat';
import { launchApp, type RunningApp } from './launch';

/** Prints its address as development servers do. */
const SERVER = `
require('node:http')
  .createServer((request, response) => response.end('Hi from the server'))
  .listen(0, '127.0.0.1', function () {
    console.log('Ready on http://127.0.0.1:' + this.address().port);
  });
`;

/** Elsewhere the card offers to allow a command only once. */
const whereConfined = it.skipIf(!canConfine);

let app: RunningApp;
let page: Page;
let project: string;

async function start(after?: RunningApp): Promise<void> {
  app = await launchApp(after && { after });
  page = app.page;
  project = await projectOf(page);
}

beforeEach(() => start());
afterEach(() => app.stop());

it('asks before it writes, with the change in sight, and takes no for an answer', async () => {
  await send(page, 'write hello.html: <h1>Hi</h1>');
  expect(await readCard()).toEqual([
    '📝 Create file',
    'Target: hello.html',
    'hello.html',
    '+1',
    '+',
    '<h1>Hi</h1>',
    'Deny',
    'Always allow',
    'Allow',
  ]);
  await answer('Deny');
  await page.getByText("All right, I won't do it.").waitFor();
  expect(existsSync(join(project, 'hello.html'))).toBe(false);

  await send(page, 'write hello.html: <h1>Hi</h1>');
  await answer('Allow');
  expect(await readFile(join(project, 'hello.html'), 'utf8')).toBe('<h1>Hi</h1>');
  await turnEnds(page);

  await send(page, 'publish');
  await answer('Allow');
  await page.getByText('choose New project, and build it there').waitFor();
});

whereConfined('asks no second time for what is always allowed, also after a restart', async () => {
  await writeFile(join(project, 'count.txt'), 'one');
  await send(page, 'edit count.txt: one => two');
  await answer('Always allow');
  await send(page, 'run ls');
  await answer('Always allow');

  await app.quit();
  await start(app);
  await send(page, 'edit count.txt: two => three');
  await turnEnds(page);
  expect(await readFile(join(project, 'count.txt'), 'utf8')).toBe('three');
  await send(page, 'run ls');
  await turnEnds(page);

  await send(page, 'run ls -a');
  await answer('Deny');
});

it('keeps a waiting card through a reload, and drops it with the turn', async () => {
  await send(page, 'write a.txt: A');
  const lines = await readCard();
  await page.reload();
  expect(await readCard()).toEqual(lines);
  await answer('Allow');
  expect(await readFile(join(project, 'a.txt'), 'utf8')).toBe('A');

  await send(page, 'write b.txt: B');
  await readCard();
  await page.getByRole('button', { name: 'Stop' }).first().click();
  await turnEnds(page);
  expect(await page.getByRole('button', { name: 'Allow' }).count()).toBe(0);
  await page.reload();
  await page.getByText('write b.txt: B').waitFor();
  expect(await page.getByRole('button', { name: 'Allow' }).count()).toBe(0);
  expect(existsSync(join(project, 'b.txt'))).toBe(false);
});

whereConfined('runs commands that can work in the project and nowhere else', async () => {
  const cardOfCommand = async () => {
    await send(page, 'run ls');
    const lines = await readCard();
    await answer('Deny');
    return lines;
  };
  // The sandbox starts after the page, which on a busy machine takes a while.
  await expect.poll(cardOfCommand, { timeout: 30_000 }).toContain('🛡️ Runs inside this project folder only');

  const run = async (command: string) => {
    await send(page, `run ${command}`);
    await answer('Allow');
    return page.locator('.message.assistant').last().innerText();
  };
  const work = await run('mkdir src && echo hi > src/a.txt && git init -q && git add . && git status -s');
  expect(work).toMatch(/^I ran the command[\s\S]*A {2}src\/a\.txt/);

  const ownFile = join(app.home, 'app-data', 'own.txt');
  await writeFile(ownFile, 'only for the app');
  for (const command of ['touch ../outside.txt', 'touch .zolt/notes.txt', `cat '${ownFile}'`]) {
    expect(await run(command)).toMatch(/^That did not work/);
  }
  expect(await page.getByText('only for the app').count()).toBe(0);
  expect(existsSync(join(project, '../outside.txt'))).toBe(false);
  expect(existsSync(join(project, '.zolt/notes.txt'))).toBe(false);
});

it('starts a server that answers from outside, and ends it for good', async () => {
  await writeFile(join(project, 'server.js'), SERVER);
  const serve = async () => {
    await send(page, 'serve node server.js; echo ended');
    await answer('Allow');
    const findAddress = () =>
      page.evaluate<string>(`zolt.listBackgroundShells().then((shells) => shells.at(-1).previewUrl ?? '')`);
    await expect.poll(findAddress).not.toBe(''); // the agent does not wait for a slow server
    const address = await findAddress();
    expect(await (await fetch(address)).text()).toBe('Hi from the server');
    return address;
  };

  const first = await serve();
  await send(page, 'stop');
  await page.getByText('I stopped the server').waitFor();
  await expect.poll(() => fetch(first).catch(() => 'gone')).toBe('gone');
  expect(await page.evaluate('zolt.listBackgroundShells()')).toMatchObject([{ status: 'killed' }]);

  const second = await serve();
  await app.quit();
  await expect(fetch(second)).rejects.toThrow();
});

/** What the card says that asks for consent, line by line. */
async function readCard(): Promise<string[]> {
  const card = page.locator('.approval-card');
  await card.waitFor(); // it may be there before it shows
  const text = await card.innerText();
  return text.split('\n').filter((line) => line !== '');
}

/** Presses a button of the card, and waits until the agent has nothing left to do. */
async function answer(choice: 'Deny' | 'Always allow' | 'Allow'): Promise<void> {
  await page.getByRole('button', { name: choice, exact: true }).click();
  await turnEnds(page);
}

it.runIf(process.platform === 'linux')('leaves no program behind when it is killed', async () => {
  await send(page, 'run setsid sleep 600 & sleep 1');
  await answer('Allow');
  await turnEnds(page);
  const programs = () => {
    const mark = `ZOLT_RUNS_FOR=${app.pid}`;
    return execSync(`grep -lsxzF ${mark} /proc/[0-9]*/environ || true`, { encoding: 'utf8' });
  };
  expect(programs()).not.toBe('');
  await app.kill();
  await vi.waitFor(() => expect(programs()).toBe(''));
});
