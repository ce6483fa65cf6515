import { writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, expect, it } from 'vitest';
import { send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

it('syncs the project of the account, and saves a version when a turn changes files', async () => {
  const services = await startLocalServices({ firstProject: 'My first project' });
  app = await launchApp({ services, env: { ZOLT_SYNC_QUIET_MS: '200' } });
  const folder = await waitForProjectFolder(app.page);
  expect(basename(folder)).toBe('my-first-project');
  const [project] = services.platform.projectsOf(services.accounts.newcomer);
  if (!project) throw new Error('no project');
  const files = () => services.platform.filesOf(project);

  await writeFile(join(folder, 'notes.txt'), 'By the student');
  await expect.poll(files).toEqual({ 'notes.txt': 'By the student' });

  await send(app.page, 'write index.html: <h1>Cats</h1>');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(app.page);
  await expect.poll(files).toEqual({ 'notes.txt': 'By the student', 'index.html': '<h1>Cats</h1>' });
  const version = project.versions.find(({ source }) => source === 'ai_turn');
  const before = project.versions.find(({ id }) => id === version?.parentVersionId);
  expect(Object.keys(before?.files ?? {})).toEqual(['notes.txt']);
  expect(Object.keys(version?.files ?? {})).toEqual(['notes.txt', 'index.html']);
});

it('syncs a file that was edited right before the app quits', async () => {
  const services = await startLocalServices({ firstProject: 'Cat cafe' });
  app = await launchApp({ services });
  const folder = await waitForProjectFolder(app.page);
  await writeFile(join(folder, 'notes.txt'), 'The last line');
  const status = app.page.locator('#sync-status');
  await expect.poll(() => status.textContent()).toBe('Not synced');
  await app.quit();
  const [project] = services.platform.projectsOf(services.accounts.newcomer);
  expect(project && services.platform.filesOf(project)).toEqual({ 'notes.txt': 'The last line' });
});
