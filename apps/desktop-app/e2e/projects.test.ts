import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, expect, test } from 'vitest';
import { send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

test('a student creates a project, undoes an answer, publishes, and switches back to an earlier project', async () => {
  const services = await startLocalServices({ firstProject: 'My first project' });
  app = await launchApp({ services, env: { ZOLT_SYNC_QUIET_MS: '200' } });
  const { page } = app;
  const menu = page.locator('#active-project');
  await menu.filter({ hasText: 'My first project' }).waitFor();
  const first = await waitForProjectFolder(page);

  await menu.click();
  await page.getByRole('button', { name: 'New project' }).click();
  await page.keyboard.type('Cat cafe');
  await page.keyboard.press('Enter');
  await page.locator('#active-project[aria-busy="false"]', { hasText: 'Cat cafe' }).waitFor();
  const folder = await waitForProjectFolder(page);
  expect(basename(folder)).toBe('cat-cafe');

  await writeFile(join(folder, 'menu.txt'), 'Tea');
  await send(page, 'write menu.txt: Fish');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(page);
  const restore = page.getByRole('button', { name: 'Back to before this answer' });
  await restore.waitFor();
  expect(await readFile(join(folder, 'menu.txt'), 'utf8')).toBe('Fish');
  await restore.click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Back to before this answer' }).click();
  await page.getByRole('button', { name: 'Restored' }).waitFor();
  expect(await readFile(join(folder, 'menu.txt'), 'utf8')).toBe('Tea');

  await writeFile(join(folder, 'index.html'), '<h1>Cats</h1>');
  await menu.click();
  await page.getByLabel('Deploy address name').fill('Café for cats');
  await page.getByRole('button', { name: 'Publish as a link' }).click();
  await page.locator('#messages').getByRole('link', { name: 'http://cafe-for-cats.localhost' }).waitFor();
  expect(await (await fetch(`${services.webUrl}/sites/cafe-for-cats/`)).text()).toBe('<h1>Cats</h1>');

  await page.getByRole('button', { name: 'Switch project' }).click();
  await page.getByRole('button', { name: /^My first project/ }).click();
  await page.locator('#active-project[aria-busy="false"]', { hasText: 'My first project' }).waitFor();
  expect(await waitForProjectFolder(page)).toBe(first);
});

test('a student can open a folder of their own, which cannot be published', async () => {
  const services = await startLocalServices({ firstProject: 'My first project' });
  app = await launchApp({ services });
  const { page, home } = app;
  const menu = page.locator('#active-project');
  await menu.filter({ hasText: 'My first project' }).waitFor();
  await mkdir(join(home, 'my game'));
  await writeFile(join(home, 'my game', 'rules.md'), 'Cats win.');

  await menu.click();
  await page.getByRole('button', { name: 'Open folder' }).click();
  await page.getByText('my game', { exact: true }).click();
  await page.getByText(join(home, 'my game')).waitFor();
  await page.getByRole('button', { name: 'Select', exact: true }).click();
  await page.getByRole('button', { name: 'Move and open' }).click();
  await page.locator('#active-project[aria-busy="false"]', { hasText: 'my game' }).waitFor();
  expect(await readFile(join(await waitForProjectFolder(page), 'rules.md'), 'utf8')).toBe('Cats win.');
  await menu.click();
  expect(await page.getByRole('button', { name: 'Publish as a link' }).isDisabled()).toBe(true);
  await page.reload();
  await menu.filter({ hasText: 'my game' }).waitFor();
});
