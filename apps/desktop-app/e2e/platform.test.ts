import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { get } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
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
  const [, address = ''] =
    /Your project is online: (\S+)/.exec((await readFrom(app.page, 'publish')).join('\n')) ?? [];
  const { host, port } = new URL(address);
  const [site] = await once(get({ host: '127.0.0.1', port, headers: { host } }), 'response'); // as browsers find the name
  expect(await text(site)).toBe('<h1>Cats</h1>');

  await send(app.page, 'picture of a cat');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await turnEnds(app.page);
  expect(existsSync(join(folder, 'images', 'a-cat.png'))).toBe(true);
});
