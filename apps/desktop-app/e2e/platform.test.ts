import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { get } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, expect, it } from 'vitest';
import { readFrom, send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

let app: RunningApp;
afterEach(() => app.stop());

it('publishes the project and creates a picture once the student allows it', async () => {
  const services = await startLocalServices({ firstProject: 'Cat cafe' });
  app = await launchApp({ services });
  const folder = await waitForProjectFolder(app.page);
  await writeFile(join(folder, 'index.html'), '<h1>Cats</h1>');

  const chooser = app.page.waitForEvent('filechooser');
  await app.page.getByRole('button', { name: 'Attach photos & files' }).click();
  const buffer = Buffer.from(PIXEL, 'base64');
  await (await chooser).setFiles([{ name: 'my-room.png', mimeType: 'image/png', buffer }]);
  await app.page.getByRole('button', { name: 'Remove attachment: my-room.png' }).waitFor();
  await send(app.page, 'publish');
  await app.page.getByText('Put your project online with a link anyone can open').waitFor();
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(app.page);
  const [, url = ''] =
    /Your project is online: (\S+)/.exec((await readFrom(app.page, 'publish')).join('\n')) ?? [];
  const { host, port } = new URL(url);
  const visit = async (path: string) => {
    // Connects to 127.0.0.1 directly: browsers resolve `*.localhost` to it, but Node may not.
    const request = get({ host: '127.0.0.1', port, path, headers: { host } });
    const [answer] = await once(request, 'response');
    return [answer.statusCode, await text(answer)];
  };
  expect(await visit('/')).toEqual([200, '<h1>Cats</h1>']);
  expect(existsSync(join(folder, 'images', 'my-room.png'))).toBe(true);
  expect(await visit('/images/my-room.png')).toEqual([404, expect.anything()]);

  await send(app.page, 'picture of a cat');
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(app.page);
  expect(existsSync(join(folder, 'images', 'a-cat.png'))).toBe(true);
});
