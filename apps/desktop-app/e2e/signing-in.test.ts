import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMenu, send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
/** Folder with stand-ins for `xdg-open` and `open`, which log each URL instead of opening it. */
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

test('signing in with the browser leaves no readable token on disk, and signing out lasts', async () => {
  const env = { PATH: programs + delimiter + process.env.PATH, ZOLT_TOKEN: '' };
  app = await launchApp({ env });
  await app.page.getByRole('button', { name: 'Sign in' }).dblclick();
  const opened = join(programs, 'addresses');
  await expect.poll(() => existsSync(opened) && readFile(opened, 'utf8')).toMatch(/connect\?.+\n/);
  const url = (await readFile(opened, 'utf8')).trim();
  const connectPage = await (await fetch(url)).text();
  const choice = /href="([^"]+)">Sam</.exec(connectPage)?.[1]?.replaceAll('&amp;', '&') ?? '';
  const landing = await fetch(new URL(choice, url));
  expect(await landing.text()).toContain('Please return to the Zolt app.');
  await waitForProjectFolder(app.page);
  expect(await readFile(opened, 'utf8')).toBe(`${url}\n`); // the second click opened nothing
  await app.quit();

  const { tokens } = app.services.accounts.newcomer;
  expect(await filesHolding(tokens, app.home)).toEqual([]);

  app = await launchApp({ after: app, env });
  await waitForProjectFolder(app.page);
  expect(existsSync(join(app.home, 'app-data', 'zolt-token.bin'))).toBe(true);
  await openMenu(app.page.getByRole('button', { name: 'Sam' }));
  await app.page.getByRole('button', { name: 'Sign out' }).click();
  await app.page.getByRole('button', { name: 'Sign in' }).waitFor();
  expect(existsSync(join(app.home, 'app-data', 'zolt-token.bin'))).toBe(false);
  await app.quit();

  app = await launchApp({ after: app, env });
  await app.page.getByRole('button', { name: 'Sign in' }).waitFor();
});

test('folders and conversations created before the account is known move to the account', async () => {
  const services = await startLocalServices();
  services.disturb(({ path }) => (path === '/v2/me' ? 'lost' : undefined)); // the app cannot look up whose token it has
  app = await launchApp({ services });
  const freeFolder = await waitForProjectFolder(app.page);
  await send(app.page, 'write notes.txt: Free');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(app.page);
  await app.page.evaluate(`zolt.createSyncProject({ name: 'Game', slug: 'game' })`);
  await app.page.reload();
  await send(app.page, 'write plan.txt: Build a game');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(app.page);
  await app.quit();

  services.disturb(() => undefined);
  app = await launchApp({ after: app });
  const project = await waitForProjectFolder(app.page);
  expect(project).toBe(join(app.home, 'zolt-projects', 'acct-local-sam', 'game'));
  expect(await readFile(join(project, 'plan.txt'), 'utf8')).toBe('Build a game');
  await app.page.locator('.conversation').getByText('write plan.txt: Build a game').waitFor();
  await app.page.evaluate('zolt.setActiveSyncProject(null)');
  await app.page.reload();
  await app.page.locator('.conversation').getByText('write notes.txt: Free').waitFor();
  expect(await readFile(join(await waitForProjectFolder(app.page), 'notes.txt'), 'utf8')).toBe('Free');
  expect(existsSync(dirname(freeFolder))).toBe(false);
});

async function filesHolding(secrets: string[], folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  expect(files.length).toBeGreaterThan(0);
  const contents = await Promise.all(files.map((file) => readFile(file, 'latin1')));
  return files.filter((_, index) => secrets.some((secret) => contents[index]?.includes(secret)));
}
