import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, expect, it } from 'vitest';
import { projectOf, readFrom, send, turnEnds } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

it('puts the project online and draws pictures for it, when the agent may', async () => {
  const services = await startLocalServices({ firstProject: 'Cat cafe' });
  app = await launchApp({ services });
  const folder = await projectOf(app.page);
  await writeFile(join(folder, 'index.html'), '<h1>Cats</h1>');

  await send(app.page, 'publish');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await turnEnds(app.page);
  expect((await readFrom(app.page, 'publish')).join('\n')).toContain('Your project is online');
  const [project] = services.platform.projectsOf(services.accounts.newcomer);
  const site = `${services.webUrl}/sites/${project?.project.shortShareId}/`;
  expect(await (await fetch(site)).text()).toBe('<h1>Cats</h1>');

  await send(app.page, 'picture of a cat');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await turnEnds(app.page);
  expect(existsSync(join(folder, 'images', 'a-cat.png'))).toBe(true);
});
