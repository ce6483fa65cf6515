import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { startSwapping } from '@zolt/sync-engine/testing/swapped-folder';
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { collectOutputManifest, MAX_BLOB_BYTES } from './manifest';

const ROUNDS = 1_000;

let root: string;

beforeAll(installNodeRunnerPlatform);
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'zolt-manifest-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

function write(files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
}

const collect = (maxBytes = 1_000_000, folder?: { outputSubdir: string }) =>
  collectOutputManifest({ folderPath: root, ignorer: new ZoltIgnorer(), maxBytes, ...folder });

test('gathers what belongs to the site, each content once', async () => {
  write({
    'index.html': '<h1>hi</h1>',
    'js/app.JS': 'same',
    'js/copy.js': 'same',
    'secret-level.html': 'boo',
    LICENSE: 'free',
    'zolt.deploy.json': '{}',
    '.zolt/platform.json': 'key',
    '.history/old/index.html': 'old',
    'node_modules/x/index.js': 'x',
    '.npmrc': 'token',
    'api/credentials.json': 'token',
    'api/.env': 'token',
    'Secrets.json': 'token',
    '.aws/credentials': 'token',
    'server.PEM': 'key',
    'attachments/homework.pdf': 'marks',
    'wish.md': 'My brother must not win.',
  });
  symlinkSync('/etc/hostname', join(root, 'linked.txt'));
  const manifest = await collect();
  expect(
    Object.fromEntries(manifest.files.map(({ relPath, contentType }) => [relPath, contentType])),
  ).toEqual({
    'index.html': 'text/html; charset=utf-8',
    'js/app.JS': 'application/javascript; charset=utf-8',
    'js/copy.js': 'application/javascript; charset=utf-8',
    'secret-level.html': 'text/html; charset=utf-8',
    LICENSE: 'application/octet-stream',
  });
  expect(manifest.blobs.size).toBe(4);
  expect(manifest.totalBytes).toBe(11 + 4 + 4 + 3 + 4);
});

test('takes built files of the site, and attachments and notes that a page shows', async () => {
  write({
    'index.html':
      '<script src="dist/game.js"></script><img src="attachments/%EA%B3%A0%EC%96%91%EC%9D%B4.png">',
    'dist/game.js': 'const rows = load("marks.csv"), names = ["rules.pdf", "how-to-play.md"]',
    'marks.csv': 'without names',
    'attachments/고양이.png': 'cat',
    'attachments/rules.pdf': 'rules',
    'attachments/diary.txt': 'private',
    'attachments/marks.csv': 'with names',
    'attachments/s.csv': 'private',
    'README.md': 'The plan is in prd.md.',
    'how-to-play.md': 'Jump!',
    'prd.md': 'private',
  });
  expect((await collect()).files.map(({ relPath }) => relPath).sort()).toEqual([
    'README.md',
    'attachments/rules.pdf',
    'attachments/고양이.png',
    'dist/game.js',
    'how-to-play.md',
    'index.html',
    'marks.csv',
  ]);
});

test.runIf(process.platform === 'linux')('leaves out a file whose name is no text', async () => {
  write({ 'index.html': 'hi' });
  writeFileSync(Buffer.concat([Buffer.from(`${root}/`), Buffer.from([0xb0, 0xed])]), 'from an old archive');
  expect((await collect()).files.map(({ relPath }) => relPath)).toEqual(['index.html']);
});

test('puts a file online also under the name by which pages find it on the disks of Macs and Windows', async () => {
  const [asTyped, asKept] = ['사진.png', '사진.png'.normalize('NFD')];
  write({ 'dist/Index.html': 'hi', [`dist/${asKept}`]: 'photo', 'dist/a/Index.html': 'page' });
  const { files, blobs } = await collect();
  expect(files.map(({ relPath }) => relPath).sort()).toEqual(
    ['Index.html', 'a/Index.html', 'index.html', asKept, asTyped].sort(),
  );
  expect(blobs.size).toBe(3);
});

test('takes the files to which a link in the place of the site leads', async () => {
  write({ '.output/public/index.html': 'hi', '.output/server.js': 'private' });
  symlinkSync('.output/public', join(root, 'dist'));
  const { outputDir, files } = await collect();
  expect([outputDir, ...files.map(({ relPath }) => relPath)]).toEqual(['dist', 'index.html']);
});

test('adds a first page that leads to the others', async () => {
  write({ 'b/x.html': '', 'a/Q&A <1>.htm': '', 'notes.txt': 'n' });
  const { files, blobs, reason } = await collect();
  expect(reason).toBe('landing');
  const entry = files.at(-1);
  expect(entry?.relPath).toBe('index.html');
  const page = Buffer.from(blobs.get(entry?.sha256 ?? '') ?? []).toString();
  const links = [...page.matchAll(/href="([^"]*)"/g)].map(([, address]) => address);
  expect(links).toEqual(['./a/Q&amp;A &lt;1&gt;.htm', './b/x.html']);
});

test('refuses what is too large, empty, missing or not part of the project', async () => {
  await expect(collect()).rejects.toThrow('empty_output');
  write({ 'index.html': 'x', 'film.mp4': '' });
  truncateSync(join(root, 'film.mp4'), MAX_BLOB_BYTES);
  expect((await collect(MAX_BLOB_BYTES + 1)).totalBytes).toBe(MAX_BLOB_BYTES + 1);
  await expect(collect(MAX_BLOB_BYTES)).rejects.toThrow('output_too_large');
  truncateSync(join(root, 'film.mp4'), MAX_BLOB_BYTES + 1);
  await expect(collect(10 * MAX_BLOB_BYTES)).rejects.toThrow(
    '파일이 너무 큽니다: film.mp4 — 5.0MB (배포 1파일 최대 5MB).',
  );

  write({ '.zolt/platform.json': 'key' });
  for (const place of [tmpdir(), join(root, '.zolt')]) {
    symlinkSync(place, join(root, 'dist'));
    const published = collect(undefined, { outputSubdir: 'dist' });
    await expect(published).rejects.toThrow('output_dir_missing: dist');
    rmSync(join(root, 'dist'));
  }
});

test.each(['outside the project', 'in its notes'])(
  'shows nothing of what lies %s while a program swaps the site for a link',
  async (place) => {
    const elsewhere =
      place === 'in its notes' ? join(root, '.zolt') : mkdtempSync(join(tmpdir(), 'zolt-private-'));
    onTestFinished(() => rmSync(elsewhere, { recursive: true, force: true }));
    write({ 'dist/index.html': 'open' });
    mkdirSync(elsewhere, { recursive: true });
    writeFileSync(join(elsewhere, 'index.html'), 'secret');
    writeFileSync(join(elsewhere, 'secret-film'), '');
    truncateSync(join(elsewhere, 'secret-film'), MAX_BLOB_BYTES + 1); // would be named in an error
    const { stop } = await startSwapping(root, 'dist', elsewhere);

    const seen = new Set<string>();
    for (let round = 0; round < ROUNDS; round++) {
      const shown = await collect(undefined, { outputSubdir: 'dist' }).then(
        ({ files, blobs }) => [...files.map(({ relPath }) => relPath), ...blobs.values()].join(),
        String, // the agent reads it
      );
      seen.add(shown);
    }
    await stop();
    expect(seen).toContain('index.html,open');
    expect([...seen].filter((shown) => shown.includes('secret'))).toEqual([]);
  },
);
