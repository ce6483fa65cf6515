import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { endAllCommands } from '../tools/shell/background-shells';
import { executeTerminalRun } from '../tools/shell/terminal-tools';
import { ensureDevPreview, stopDevPreview } from './dev-preview';
import { initProjectPorts, noteServer, setProjectPorts } from './project-ports';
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

test('a development server answers where the agent had it, for there the page has kept its notes', async () => {
  const cats = join(folder, 'cats');
  const ports = initProjectPorts(folder);
  const { dev } = ports.portsOf('/free');
  ports.setServer(cats, `https://localhost:${dev}/docs`);
  const later = initProjectPorts(folder);
  setProjectPorts(later);
  const startsAt = async (url: string) => {
    expect(await ensureDevPreview(cats)).toEqual({ url });
    await stopDevPreview();
  };
  await startsAt(`http://localhost:${dev}/`);

  const url = `http://localhost:${dev}/`;
  const startByAgent = (name: string) => {
    const source = `${SERVER.replace('process.env.PORT', `${dev}`)}.on('listening', () => console.log('${url}'))`;
    writeFileSync(join(folder, name, 'agent.js'), source);
    return executeTerminalRun(
      { command: 'node agent.js', background: true },
      { workspaceRoot: join(folder, name), userDataDir: folder, toolUseId: 'call' },
    );
  };
  const isThere = [{ text: expect.stringContaining(`preview URL: ${url}`) }];
  expect(await startByAgent('dogs')).toMatchObject(isThere);
  expect(await ensureDevPreview(cats)).toEqual({ url }); // it takes the place of another project's server
  expect(await startByAgent('cats')).toMatchObject(isThere); // and leaves it to the agent's own
  await endAllCommands();

  const other = createHttpServer((_, response) => response.end()).listen(dev, '::1'); // as Vite does
  await once(other, 'listening');
  await startsAt(`http://127.0.0.1:${later.portsOf(cats).dev}/`);
  other.close();
});

test('a second server of a project does not become its usual one', async () => {
  const ports = initProjectPorts(folder);
  setProjectPorts(ports);
  const usual = createHttpServer((_, response) => response.end()).listen(0, '127.0.0.1');
  await once(usual, 'listening');
  const url = `http://127.0.0.1:${(usual.address() as AddressInfo).port}/`;
  await noteServer('/cats', url);
  await noteServer('/cats', 'http://localhost:5174/');
  expect(ports.serverOf('/cats')).toBe(url);
  usual.close();
  await once(usual, 'close');
  await noteServer('/cats', 'http://localhost:5174/');
  expect(ports.serverOf('/cats')).toBe('http://localhost:5174/');
});

test('the addresses go along with a folder that has moved', () => {
  const ports = initProjectPorts(folder);
  const { files, dev } = ports.portsOf('/cats');
  ports.setServer('/cats', 'http://localhost:5173/');
  ports.followFolders(new Map([['/cats', '/lions']]));
  const later = initProjectPorts(folder);
  expect([later.portsOf('/lions').files, later.serverOf('/lions')]).toEqual([
    files,
    'http://localhost:5173/',
  ]);
  expect([files - 1, files, dev, dev + 1].map(later.isOfProject)).toEqual([false, true, true, false]);
});
