import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ensureDevPreview, stopDevPreview } from './dev-preview';
import { initProjectPorts, setProjectPorts } from './project-ports';
import { ensureStaticPreview, stopStaticPreview } from './static-preview';

const SERVER = `require('node:http').createServer((_, response) => response.end()).listen(process.env.PORT, '127.0.0.1')`;

let folder: string;
beforeEach(() => {
  installNodeRunnerPlatform();
  folder = mkdtempSync(join(tmpdir(), 'zolt-ports-'));
  for (const name of ['cats', 'dogs']) {
    mkdirSync(join(folder, name));
    writeFileSync(join(folder, name, 'server.js'), SERVER);
    writeFileSync(join(folder, name, 'package.json'), '{ "scripts": { "dev": "node server.js" } }');
  }
});
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));

test.each([
  ['plain pages', ensureStaticPreview, stopStaticPreview],
  ['a development server', ensureDevPreview, stopDevPreview],
])('a project with %s keeps its port, and has another while that is taken', async (_kind, ensure, stop) => {
  const portOf = async (name: string) => {
    const answer = await ensure(join(folder, name));
    await stop();
    return Number(new URL((answer as { url: string }).url).port);
  };
  const restart = () => setProjectPorts(initProjectPorts(folder));
  restart();
  const cats = await portOf('cats');
  expect(await portOf('dogs')).not.toBe(cats);
  restart();
  expect(await portOf('cats')).toBe(cats);
  const other = createServer().listen(cats, '127.0.0.1');
  await once(other, 'listening');
  expect(await portOf('cats')).not.toBe(cats);
  other.close();
  await once(other, 'close');
  expect(await portOf('cats')).toBe(cats);
});

test('the ports go along with a folder that has moved', () => {
  const ports = initProjectPorts(folder);
  const { files, dev } = ports.portsOf('/cats');
  ports.followFolders(new Map([['/cats', '/lions']]));
  const later = initProjectPorts(folder);
  expect(later.portsOf('/lions').files).toBe(files);
  expect([files - 1, files, dev, dev + 1].map(later.isOfProject)).toEqual([false, true, true, false]);
});
