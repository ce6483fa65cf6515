import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { canConfine } from '@zolt/sandbox/testing/can-confine';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { detectDevCommand, ensureDevPreview, probeHttp, stopDevPreview } from './dev-preview';

const folders: string[] = [];

function project(manifest: object | string, server = ''): string {
  const root = mkdtempSync(join(tmpdir(), 'zolt-dev-'));
  folders.push(root);
  writeFileSync(
    join(root, 'package.json'),
    typeof manifest === 'string' ? manifest : JSON.stringify(manifest),
  );
  writeFileSync(join(root, 'server.js'), server);
  return root;
}

/** Responds with its process id and some of its environment variables. */
const SERVER = `
  const { PORT, BROWSER, ZOLT_TOKEN } = process.env;
  const answer = JSON.stringify({ pid: process.pid, BROWSER, ZOLT_TOKEN });
  require('node:http').createServer((_, response) => response.end(answer)).listen(PORT, '127.0.0.1');
`;
const served = (server = SERVER) => project({ scripts: { dev: 'node server.js' } }, server);

beforeAll(installNodeRunnerPlatform);
afterEach(stopDevPreview);
afterAll(() => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

test.each([
  [{ scripts: { dev: 'next dev', start: 'node .' } }, { script: 'dev', isVite: false }],
  [{ scripts: { dev: 5, start: 'node .' } }, { script: 'start', isVite: false }],
  [{ scripts: { dev: 'node_modules/.bin/vite --open' } }, { script: 'dev', isVite: true }],
  [{ scripts: { dev: 'invite people' } }, { script: 'dev', isVite: false }],
  [
    { scripts: { dev: 'astro dev' }, devDependencies: { vite: '8' } },
    { script: 'dev', isVite: true },
  ],
  [{ scripts: { build: 'vite build' } }, undefined],
  ['{ "scripts": ', undefined],
])('detects the start command in %j', async (manifest, expected) => {
  expect(await detectDevCommand(project(manifest))).toEqual(expected);
});

test('starts only one server for overlapping calls, and hides the tokens of the app from it', async () => {
  process.env.ZOLT_TOKEN = 'secret';
  const root = served();
  const first = ensureDevPreview(root);
  const { url } = (await ensureDevPreview(root)) as { url: string };
  delete process.env.ZOLT_TOKEN;
  expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/$/);
  expect(await (await fetch(url)).json()).toEqual({ pid: expect.any(Number), BROWSER: 'none' });
  expect(await first).toEqual({ url });

  await stopDevPreview();
  expect(await probeHttp(url)).toBe(false);
});

test.skipIf(!canConfine)(
  'keeps a server from reading the data of the app and from writing outside its project',
  async () => {
    const userDataDir = project({});
    const data = JSON.stringify(join(userDataDir, 'package.json'));
    const root = served(`
    const { readFileSync, writeFileSync } = require('node:fs');
    const succeeds = (attempt) => { try { attempt(); return true; } catch { return false; } };
    const answer = [() => readFileSync(${data}), () => writeFileSync('../outside', ''), () => writeFileSync('own', '')];
    require('node:http')
      .createServer((_, response) => response.end(JSON.stringify(answer.map(succeeds))))
      .listen(process.env.PORT, '127.0.0.1');`);
    const { url } = (await ensureDevPreview(root, userDataDir)) as { url: string };
    expect(await (await fetch(url)).json()).toEqual([false, false, true]);
  },
);

test('replaces the server when another folder opens, and reports no error for the old one', async () => {
  const silent = ensureDevPreview(served('setInterval(() => {}, 1000)'));
  const next = await ensureDevPreview(served());
  expect(await silent).toBeNull();
  expect(next).toEqual({ url: expect.any(String) });
});

test('reports why a server did not start', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const output = `console.log('x'.repeat(3000) + '\\x1b[2J'); require('a-package-that-is-missing')`;
  const { error } = (await ensureDevPreview(served(output))) as { error: string };
  expect(error).toMatch(/^의존성 설치가 필요할 수 있어요 \(npm install\)\.\n/);
  expect(error).toContain("Cannot find module 'a-package-that-is-missing'");
  expect(error.length).toBeLessThan(2_100);
  expect(error).not.toContain('\x1b');
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(error));
  warn.mockRestore();
});

test('detects missing packages in any system language', async () => {
  const manifest = {
    scripts: { dev: 'echo vite: 명령을 찾을 수 없습니다; exit 1' },
    dependencies: { vite: '8' },
  };
  expect(await ensureDevPreview(project(manifest))).toMatchObject({
    error: expect.stringMatching(/npm install/),
  });
});
