import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findBrowser } from '@zolt/desktop-shell/find-browser';
import { startLocalServices } from '@zolt/local-services/local-services';
import { chromium } from 'playwright';
import { expect, it, onTestFinished } from 'vitest';
import { waitForProjectFolder } from './chat';
import { findFreePort, launchApp } from './launch';

it('lets a student work in an ordinary browser: pair, chat, approve, read files and switch projects', async () => {
  const services = await startLocalServices({ firstProject: 'Cat cafe' });
  const port = await findFreePort();
  const app = await launchApp({ services, env: { ZOLT_OFFICE_PORT: `${port}` } });
  onTestFinished(app.stop);
  await waitForProjectFolder(app.page);
  await app.page.evaluate("zolt.createSyncProject({ name: 'Dog park', slug: 'dog-park' })");
  const project = await waitForProjectFolder(app.page);
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '' });
  onTestFinished(() => browser.close());
  const office = await browser.newPage();

  // The app first has to get the list of allowed origins from the cloud service.
  await expect.poll(app.output).toContain('office origins');
  await office.goto(`${services.officeUrl}?port=${port}`);
  await office.getByRole('button', { name: 'Connect' }).click();
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();

  await office.getByRole('textbox', { name: 'Message' }).fill('write cats.txt: meow');
  await office.getByRole('button', { name: 'Send' }).click();
  await app.page.getByText('write cats.txt: meow').first().waitFor();
  await office.getByRole('button', { name: 'Allow' }).click();
  await office.getByText('I wrote the file').waitFor();
  expect(await readFile(join(project, 'cats.txt'), 'utf8')).toContain('meow');
  await office.getByRole('button', { name: 'cats.txt' }).click();
  await office.locator('#file', { hasText: 'meow' }).waitFor();

  await office.getByRole('combobox').selectOption('Cat cafe');
  await app.page.getByRole('button', { name: 'Cat cafe' }).waitFor();
  await office.getByRole('button', { name: 'cats.txt' }).waitFor({ state: 'detached' });
});
