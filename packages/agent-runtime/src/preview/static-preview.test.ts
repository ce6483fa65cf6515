import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { request as httpRequest } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { ensureStaticPreview, setLessonsRoot, stopStaticPreview } from './static-preview';

const folders: string[] = [];

beforeAll(installNodeRunnerPlatform);
afterEach(stopStaticPreview);
afterAll(() => {
  setLessonsRoot(null);
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

function folderOf(files: Record<string, string>): string {
  const root = mkdtempSync(join(tmpdir(), 'zolt-static-'));
  folders.push(root);
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  return root;
}

/** Sends the path unchanged, while `fetch` would normalize it. */
function ask(url: string, path: string, method = 'GET', headers: Record<string, string> = {}) {
  return new Promise<{ status?: number; type?: string; policy?: unknown; text: string }>(
    (resolve, reject) => {
      const { port } = new URL(url);
      const request = httpRequest({ port, host: '127.0.0.1', method, path, headers }, async (response) => {
        const text = (await response.setEncoding('utf8').toArray()).join('');
        const { 'content-type': type, 'content-security-policy': policy } = response.headers;
        const status = response.statusCode;
        resolve({ ...(status && { status }), ...(type && { type }), ...(policy && { policy }), text });
      });
      request.on('error', reject).end();
    },
  );
}

test('serves the files of a project, except those that are hidden, secret or outside', async () => {
  const root = folderOf({
    'index.html': 'home',
    'sub/index.html': 'sub',
    'A b.CSS': 'css',
    data: 'raw',
    '.env': 'secret',
    'dist/app.js': 'built',
  });
  symlinkSync('/etc/hostname', join(root, 'leak.txt'));
  symlinkSync(join(root, '.env'), join(root, 'env.txt'));
  const { url, hasIndex } = (await ensureStaticPreview(root)) ?? { url: '' };
  expect(hasIndex).toBe(true);
  const html = 'text/html; charset=utf-8';
  expect(await ask(url, '/?x#y')).toEqual({ status: 200, type: html, text: 'home' });
  expect(await ask(url, '/sub/', 'HEAD')).toEqual({ status: 200, type: html, text: '' });
  expect((await fetch(`${url}sub?a=/b`)).url).toBe(`${url}sub/?a=/b`); // relative links on the page need the slash
  expect(await ask(url, '/A%20b.CSS')).toMatchObject({ type: 'text/css; charset=utf-8', text: 'css' });
  expect(await ask(url, '/data')).toMatchObject({ type: 'application/octet-stream', text: 'raw' });
  const rest = await ask(url, '/data', 'GET', { range: 'bytes=1-' });
  expect(rest).toMatchObject({ status: 206, text: 'aw' });
  expect(await ask(url, '/data', 'GET', { range: 'bytes=3-' })).toEqual({ status: 416, text: '' });
  for (const [path, status] of Object.entries({
    '/missing': 404,
    '/.env': 403,
    '/env.txt': 403,
    '/leak.txt': 403,
    '/dist/app.js': 403,
    '/%2e%2e/x': 403,
    '/%zz': 403,
    '/__zolt/lessons/start.html': 403,
  })) {
    expect([path, (await ask(url, path)).status]).toEqual([path, status]);
  }
  expect(await ask(url, '/', 'POST')).toMatchObject({ status: 405, text: 'Method Not Allowed' });
  expect(await ask(url, '/', 'GET', { host: 'evil.example' })).toMatchObject({ status: 403 });
  for (const [mode, status] of Object.entries({ 'no-cors': 403, cors: 403, navigate: 200 })) {
    const headers = { 'sec-fetch-site': 'cross-site', 'sec-fetch-mode': mode };
    expect(await ask(url, '/', 'GET', headers)).toMatchObject({ status });
  }
});

test('finds a file however its name is encoded', async () => {
  const onMac = (name: string) => name.normalize('NFD');
  const { url = '' } =
    (await ensureStaticPreview(
      folderOf({
        [`${onMac('그림')}/${onMac('고양이')}.txt`]: 'cat',
        '할인 50%.txt': 'sale',
        '100%de.txt': 'all',
        [`${onMac('비밀')}/.env`]: 'secret',
      }),
    )) ?? {};
  const textOf = async (path: string) => (await fetch(new URL(path, url))).text();
  expect(await textOf('그림/고양이.txt')).toBe('cat');
  expect(await textOf(onMac('그림/고양이.txt'))).toBe('cat');
  for (const path of ['할인 50%.txt', '할인 50%25.txt']) expect(await textOf(path)).toBe('sale');
  expect(await textOf('100%de.txt')).toBe('all');
  expect(await textOf('비밀/.env')).toBe('Forbidden');
  expect(await textOf('할인 60%.txt')).toBe('Forbidden');
});

test.runIf(existsSync('/proc/self/fd'))(
  'closes a file even if the client does not read all of it',
  async () => {
    const root = folderOf({ 'film.mp4': 'x'.repeat(9_000_000) });
    const { url = '' } = (await ensureStaticPreview(root)) ?? {};
    await ask(url, '/film.mp4', 'HEAD');
    const left = connect(Number(new URL(url).port), '127.0.0.1');
    left.write('GET /film.mp4 HTTP/1.1\r\nHost: localhost\r\n\r\n');
    await once(left, 'data');
    left.destroy();
    const openFiles = () =>
      readdirSync('/proc/self/fd').filter((name) => {
        const place = `/proc/self/fd/${name}`;
        return existsSync(place) && readlinkSync(place).startsWith(root);
      });
    await expect.poll(openFiles).toEqual([]);
  },
);

test('serves lessons on the same origin, without access to the network', async () => {
  const lessons = folderOf({ 'start.html': 'lesson' });
  setLessonsRoot(lessons);
  const { url } = (await ensureStaticPreview(folderOf({}))) ?? { url: '' };
  const lesson = await ask(url, '/__zolt/lessons/start.html');
  expect(lesson).toMatchObject({ text: 'lesson', policy: expect.stringContaining("connect-src 'none'") });
});

test('runs only one server at a time, even for overlapping calls', async () => {
  const [one, two] = [folderOf({}), folderOf({ 'index.html': 'two' })];
  const [first, again, second] = await Promise.all([one, one, two].map(ensureStaticPreview));
  expect(again).toEqual(first);
  expect(first?.hasIndex).toBe(false);
  await expect(ask(first?.url ?? '', '/')).rejects.toThrow('ECONNREFUSED');
  expect((await ask(second?.url ?? '', '/')).text).toBe('two');
  expect(await ensureStaticPreview('')).toBeNull();
});
