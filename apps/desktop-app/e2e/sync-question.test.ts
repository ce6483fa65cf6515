import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startLocalServices } from '@zolt/local-services/local-services';
import { createQarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import { afterEach, expect, it } from 'vitest';
import { waitForProjectFolder } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

it('keeps both versions of a conflicting file until the student chooses one, even after a restart', async () => {
  const services = await startLocalServices({ firstProject: 'Cat cafe' });
  const env = { ZOLT_SYNC_QUIET_MS: '200' };
  app = await launchApp({ services, env });
  const file = join(await waitForProjectFolder(app.page), 'a.txt');
  const [stored] = services.platform.projectsOf(services.accounts.newcomer);
  if (!stored) throw new Error('There is no project.');
  const inCloud = () => services.platform.filesOf(stored)['a.txt'];
  await writeFile(file, 'first');
  await expect.poll(inCloud).toBe('first');

  const atSchool = createQarnApiClient({ baseUrl: services.webUrl, token: services.token });
  const content = 'at school';
  const sent = { content, storageObjectPath: null, sizeBytes: content.length, mimeType: 'text/plain' };
  await atSchool.upsertFile(stored.project.id, { path: 'a.txt', ...sent });
  await writeFile(file, 'at home');
  const question = () => app.page.getByRole('dialog', { name: 'Changes to a.txt conflict.' });
  await question().waitFor();
  await app.page.keyboard.press('Escape');
  await question().waitFor({ state: 'detached' });
  await app.quit();
  expect([await readFile(file, 'utf8'), inCloud()]).toEqual(['at home', 'at school']);

  app = await launchApp({ after: app, env });
  await question().waitFor();
  await app.page.getByRole('button', { name: 'Keep cloud' }).click();
  await expect.poll(() => readFile(file, 'utf8')).toBe('at school');
});
