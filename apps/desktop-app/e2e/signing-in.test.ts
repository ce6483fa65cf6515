import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMenu, projectOf, send, turnEnds } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
/** Programs that take the place of the system's; the one that opens addresses notes them down. */
let programs: string;

beforeEach(async () => {
  programs = await mkdtemp(join(tmpdir(), 'zolt-programs-'));
  for (const name of ['xdg-open', 'open']) {
    await writeFile(join(programs, name), `#!/bin/sh\necho "$1" >>'${programs}/addresses'\n`, {
      mode: 0o755,
    });
  }
});
afterEach(async () => {
  await app.stop();
  await rm(programs, { recursive: true });
});

test('a student signs in with the browser, which leaves no readable token, and is signed out for good', async () => {
  const env = { PATH: programs + delimiter + process.env.PATH, ZOLT_TOKEN: '' };
  app = await launchApp({ env });
  await app.page.getByRole('button', { name: 'Sign in' }).dblclick();
  const opened = join(programs, 'addresses');
  await expect.poll(() => existsSync(opened) && readFile(opened, 'utf8')).toMatch(/connect\?.+\n/);
  const address = (await readFile(opened, 'utf8')).trim();
  const connectPage = await (await fetch(address)).text();
  const choice = /href="([^"]+)">Sam</.exec(connectPage)?.[1]?.replaceAll('&amp;', '&') ?? '';
  const landing = await fetch(new URL(choice, address));
  expect(await landing.text()).toContain('Please return to the Zolt app.');
  await projectOf(app.page);
  expect(await readFile(opened, 'utf8')).toBe(`${address}\n`); // the second click opened nothing
  await app.quit();

  const { tokens } = app.services.accounts.newcomer;
  expect(await filesHolding(tokens, app.home)).toEqual([]);

  app = await launchApp({ after: app, env });
  await projectOf(app.page);
  expect(existsSync(join(app.home, 'app-data', 'zolt-token.bin'))).toBe(true);
  await openMenu(app.page.getByRole('button', { name: 'Sam' }));
  await app.page.getByRole('button', { name: 'Sign out' }).click();
  await app.page.getByRole('button', { name: 'Sign in' }).waitFor();
  expect(existsSync(join(app.home, 'app-data', 'zolt-token.bin'))).toBe(false);
  await app.quit();

  app = await launchApp({ after: app, env });
  await app.page.getByRole('button', { name: 'Sign in' }).waitFor();
});

test('the folders and conversations that were kept for a sign-in are found again in the account', async () => {
  const services = await startLocalServices();
  services.disturb(({ path }) => (path === '/v2/me' ? 'lost' : undefined)); // nobody knows the account yet
  app = await launchApp({ services });
  const freeFolder = await projectOf(app.page);
  await send(app.page, 'write notes.txt: Free');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await turnEnds(app.page);
  await app.page.evaluate(`zolt.createSyncProject({ name: 'Game', slug: 'game' })`);
  await app.page.reload();
  await send(app.page, 'write plan.txt: Build a game');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await turnEnds(app.page);
  await app.quit();

  services.disturb(() => undefined);
  app = await launchApp({ after: app });
  const project = await projectOf(app.page);
  expect(project).toBe(join(app.home, 'zolt-projects', 'acct-local-sam', 'game'));
  expect(await readFile(join(project, 'plan.txt'), 'utf8')).toBe('Build a game');
  await app.page.locator('.conversation').getByText('write plan.txt: Build a game').waitFor();
  await app.page.evaluate('zolt.setActiveSyncProject(null)');
  await app.page.reload();
  await app.page.locator('.conversation').getByText('write notes.txt: Free').waitFor();
  expect(await readFile(join(await projectOf(app.page), 'notes.txt'), 'utf8')).toBe('Free');
  expect(existsSync(dirname(freeFolder))).toBe(false);
});

async function filesHolding(secrets: string[], folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  expect(files.length).toBeGreaterThan(0);
  const contents = await Promise.all(files.map((file) => readFile(file, 'latin1')));
  return files.filter((_, index) => secrets.some((secret) => contents[index]?.includes(secret)));
}
