import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { canConfine } from '@zolt/sandbox/testing/can-confine';
import type { Page } from 'playwright';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

/** Prints its URL as development servers do. */
const SERVER = `
require('node:http')
  .createServer((request, response) => response.end('Hi from the server'))
  .listen(0, '127.0.0.1', function () {
    console.log('Ready on http://127.0.0.1:' + this.address().port);
  });
`;

/** For tests that need the sandbox. A command offers "Always allow" only if it is sandboxed. */
const itIfSandboxed = it.skipIf(!canConfine);

let app: RunningApp;
let page: Page;
let project: string;

async function start(after?: RunningApp): Promise<void> {
  app = await launchApp(after && { after });
  page = app.page;
  project = await waitForProjectFolder(page);
}

beforeEach(() => start());
afterEach(() => app.stop());

it('shows the change and asks before writing a file, and writes nothing if denied', async () => {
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
  await waitForTurnEnd(page);

  await send(page, 'publish');
  await answer('Allow');
  await page.getByText('choose New project, and build it there').waitFor();
});

itIfSandboxed('does not ask again after "Always allow", even after a restart', async () => {
  await writeFile(join(project, 'count.txt'), 'one');
  await send(page, 'edit count.txt: one => two');
  await answer('Always allow');
  await send(page, 'run ls');
  await answer('Always allow');

  await app.quit();
  await start(app);
  await send(page, 'edit count.txt: two => three');
  await waitForTurnEnd(page);
  expect(await readFile(join(project, 'count.txt'), 'utf8')).toBe('three');
  await send(page, 'run ls');
  await waitForTurnEnd(page);

  await send(page, 'run ls -a');
  await answer('Deny');
});

it('keeps an approval card through a reload, and removes it when the turn is cancelled', async () => {
  await send(page, 'write a.txt: A');
  const lines = await readCard();
  await page.reload();
  expect(await readCard()).toEqual(lines);
  await answer('Allow');
  expect(await readFile(join(project, 'a.txt'), 'utf8')).toBe('A');

  await send(page, 'write b.txt: B');
  await readCard();
  await page.getByRole('button', { name: 'Stop' }).first().click();
  await waitForTurnEnd(page);
  expect(await page.getByRole('button', { name: 'Allow' }).count()).toBe(0);
  await page.reload();
  await page.getByText('write b.txt: B').waitFor();
  expect(await page.getByRole('button', { name: 'Allow' }).count()).toBe(0);
  expect(existsSync(join(project, 'b.txt'))).toBe(false);
});

itIfSandboxed('runs commands in a sandbox that lets them work on the project only', async () => {
  const cardOfCommand = async () => {
    await send(page, 'run ls');
    const lines = await readCard();
    await answer('Deny');
    return lines;
  };
  // On a busy machine, the sandbox may start long after the page has loaded.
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

it('starts a reachable server, and stops it on command and when the app quits', async () => {
  await writeFile(join(project, 'server.js'), SERVER);
  const serve = async () => {
    await send(page, 'serve node server.js; echo ended');
    await answer('Allow');
    const findUrl = () =>
      page.evaluate<string>(`zolt.listBackgroundShells().then((shells) => shells.at(-1).previewUrl ?? '')`);
    await expect.poll(findUrl).not.toBe(''); // the turn can end before a slow server prints its URL
    const url = await findUrl();
    expect(await (await fetch(url)).text()).toBe('Hi from the server');
    return url;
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

/** Returns the lines of the approval card. */
async function readCard(): Promise<string[]> {
  const card = page.locator('.approval-card');
  await card.waitFor(); // the card may be in the DOM before it is visible
  const text = await card.innerText();
  return text.split('\n').filter((line) => line !== '');
}

/** Clicks a button of the approval card and waits until the turn ends. */
async function answer(choice: 'Deny' | 'Always allow' | 'Allow'): Promise<void> {
  await page.getByRole('button', { name: choice, exact: true }).click();
  await waitForTurnEnd(page);
}

it.runIf(process.platform === 'linux')('leaves no process behind when the app is killed', async () => {
  await send(page, 'run setsid sleep 600 & sleep 1');
  await answer('Allow');
  await waitForTurnEnd(page);
  const findProcesses = () => {
    const mark = `ZOLT_RUNS_FOR=${app.pid}`;
    return execSync(`grep -lsxzF ${mark} /proc/[0-9]*/environ || true`, { encoding: 'utf8' });
  };
  expect(findProcesses()).not.toBe('');
  await app.kill();
  await vi.waitFor(() => expect(findProcesses()).toBe(''));
});
