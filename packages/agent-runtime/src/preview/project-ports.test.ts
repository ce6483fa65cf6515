import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { endAllCommands } from '../tools/shell/background-shells';
import { executeTerminalRun } from '../tools/shell/terminal-tools';
import { ensureDevPreview, serversOf, stopDevPreview } from './dev-preview';
import { initProjectPorts, portsOf, setProjectPorts } from './project-ports';
import { isServedByProject } from './project-server';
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
  ['static pages', ensureStaticPreview, stopStaticPreview],
  ['a development server', ensureDevPreview, stopDevPreview],
])(
  'a project with %s keeps its port, and uses another port only while its own is taken',
  async (_kind, ensure, stop) => {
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
  },
);

test('a server that the agent starts replaces the one on the same port, even the student’s, but other commands do not', async () => {
  setProjectPorts(initProjectPorts(folder));
  const cats = join(folder, 'cats');
  const dogs = join(folder, 'dogs');
  const { url } = (await ensureDevPreview(cats)) as { url: string };
  const { port } = new URL(url);
  const run = (command: string, workspaceRoot = cats) => {
    const place = { workspaceRoot, userDataDir: folder, toolUseId: 'call', backgroundGraceMs: 60_000 };
    return executeTerminalRun({ command, background: true }, place);
  };
  await run(`echo http://localhost:3001 ws://localhost:${port} && sleep 60`);
  await run(`echo http://localhost:${portsOf(cats).data} && sleep 60`);
  expect(serversOf(cats)).toEqual([url, 'http://localhost:3001']);
  const isThere = [{ text: expect.stringContaining('stillRunning: true') }];
  for (const _again of [false, true])
    expect(await run(`echo http://localhost:${port} && PORT=${port} node server.js`)).toMatchObject(isThere);
  expect(serversOf(cats)).toEqual([`http://localhost:${port}`, 'http://localhost:3001']);
  await expect.poll(() => isServedByProject(url, cats)).toBe(true);
  expect(await isServedByProject(url, dogs)).toBe(false);
  await run(`echo http://localhost:${port} has crashed && sleep 60`, dogs);
  expect(await isServedByProject(url, cats)).toBe(true);
  await endAllCommands();
});

test('a moved folder keeps its ports', () => {
  const ports = initProjectPorts(folder);
  const { files, dev } = ports.portsOf('/cats');
  ports.followFolders(new Map([['/cats', '/lions']]));
  const later = initProjectPorts(folder);
  expect(later.portsOf('/lions').files).toBe(files);
  expect([files - 1, files, dev, dev + 1].map(later.isOfProject)).toEqual([false, true, true, false]);
});
