import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { startSwapping } from '@zolt/sync-engine/testing/swapped-folder';
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { persistImageAttachments } from '../conversations/attachment-store';
import { mediaIdOf } from '../conversations/media-store';
import { collectOutputManifest, MAX_BLOB_BYTES, type OutputManifestOptions } from './manifest';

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

const collect = (maxBytes = 1_000_000, options?: Partial<OutputManifestOptions>) =>
  collectOutputManifest({ folderPath: root, ignorer: new ZoltIgnorer(), maxBytes, ...options });

test('collects the files of the site without secrets and private notes, and equal contents only once', async () => {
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
    '.ENV.local': 'token',
    'Server.CERT': 'key',
    'ID_RSA.bak': 'key',
    'Secrets.json': 'token',
    '.aws/credentials': 'token',
    'server.PEM': 'key',
    'attachments/homework.pdf': 'marks',
    'wish.md': 'My brother must not win.',
    'earlier-index.html': 'My first game',
    '내 계획.md': 'private',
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

test('includes build output, and those attachments and notes that the site uses', async () => {
  write({
    'index.html':
      '<script src="dist/game.js"></script><img src="attachments/%EA%B3%A0%EC%96%91%EC%9D%B4.png">' +
      '<img src="attachments/내%20사진.png">',
    'dist/game.js': 'const rows = load("marks.csv"), names = ["rules.pdf", "how-to-play.md"]',
    'marks.csv': 'without names',
    'attachments/고양이.png': 'cat',
    'attachments/내 사진.png': 'me',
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
    'attachments/내 사진.png',
    'dist/game.js',
    'how-to-play.md',
    'index.html',
    'marks.csv',
  ]);
});

test('includes pictures from messages only if the site may use them', async () => {
  const pictures = ['room.png', 'named.png', 'cat-1.png', 'cat-2.png', 'dog-1.png', 'drawn-by-the-agent.png'];
  write({
    'index.html': '<img src="images/named.png"><!-- images/ holds the pictures -->',
    'game.js': 'cats.map((n) => "images/cat-" + n + ".png").concat("assets/images/")',
    ...Object.fromEntries(pictures.map((name) => [`images/${name}`, name])),
  });
  const sent = pictures.slice(0, -1).map((name) => mediaIdOf(Buffer.from(name).toString('base64')));
  const { files } = await collect(undefined, { sentPictures: new Set(sent) });
  const published = files.map(({ relPath }) => relPath).sort();
  expect(published.filter((path) => path.startsWith('images/'))).toEqual(
    ['cat-1.png', 'cat-2.png', 'drawn-by-the-agent.png', 'named.png'].map((name) => `images/${name}`),
  );
});

test('scans a long list of picture paths quickly', async () => {
  write({ 'index.html': 'hi', 'list.csv': './images/'.repeat(40_000) });
  const start = process.cpuUsage(); // CPU time, because other programs would distort the elapsed time
  await collect();
  expect(process.cpuUsage(start).user).toBeLessThan(2_000_000);
});

test('recognizes a picture from a message even on a computer without that conversation', async () => {
  write({ 'index.html': 'hi' });
  const data = Buffer.from('my room').toString('base64');
  const sent = { kind: 'image', mediaType: 'image/png', data } as const;
  expect(await persistImageAttachments(root, [sent])).toMatchObject([{ relativePath: expect.any(String) }]);
  expect((await collect()).files.map(({ relPath }) => relPath)).toEqual(['index.html']);
});

test.runIf(process.platform === 'linux')('leaves out a file whose name is not valid UTF-8', async () => {
  write({ 'index.html': 'hi' });
  writeFileSync(Buffer.concat([Buffer.from(`${root}/`), Buffer.from([0xb0, 0xed])]), 'from an old archive');
  expect((await collect()).files.map(({ relPath }) => relPath)).toEqual(['index.html']);
});

test('also publishes a file under the name by which pages find it on macOS and Windows', async () => {
  const [asTyped, asKept] = ['사진.png', '사진.png'.normalize('NFD')];
  write({ 'dist/Index.html': 'hi', [`dist/${asKept}`]: 'photo', 'dist/a/Index.html': 'page' });
  const { files, blobs } = await collect();
  expect(files.map(({ relPath }) => relPath).sort()).toEqual(
    ['Index.html', 'a/Index.html', 'index.html', asKept, asTyped].sort(),
  );
  expect(blobs.size).toBe(3);
});

test('publishes the files of a folder that "dist" links to', async () => {
  write({ '.output/public/index.html': 'hi', '.output/server.js': 'private' });
  symlinkSync('.output/public', join(root, 'dist'));
  const { outputDir, files } = await collect();
  expect([outputDir, ...files.map(({ relPath }) => relPath)]).toEqual(['dist', 'index.html']);
});

test('adds a start page with links to the other pages', async () => {
  write({ 'b/x.html': '', 'a/Q&A <1>.htm': '', 'c/50% #1?.html': '', 'notes.txt': 'n' });
  const { files, blobs, reason } = await collect();
  expect(reason).toBe('landing');
  const entry = files.at(-1);
  expect(entry?.relPath).toBe('index.html');
  const page = Buffer.from(blobs.get(entry?.sha256 ?? '') ?? []).toString();
  const links = [...page.matchAll(/href="([^"]*)"/g)].map(([, address]) => address);
  expect(links).toEqual(['./a/Q&amp;A &lt;1&gt;.htm', './b/x.html', './c/50%25 %231%3F.html']);
});

test('refuses what is too large, empty, missing or not part of the project', async () => {
  await expect(collect()).rejects.toThrow('empty_output');
  write({ 'index.html': 'x', 'film.mp4': '' });
  truncateSync(join(root, 'film.mp4'), MAX_BLOB_BYTES);
  expect((await collect(MAX_BLOB_BYTES + 1)).totalBytes).toBe(MAX_BLOB_BYTES + 1);
  await expect(collect(MAX_BLOB_BYTES)).rejects.toThrow('output_too_large');
  truncateSync(join(root, 'film.mp4'), MAX_BLOB_BYTES + 1);
  await expect(collect(10 * MAX_BLOB_BYTES)).rejects.toThrow(
    /^파일이 너무 큽니다: film.mp4 — 5.0MB \(배포 1파일 최대 5MB\). 이미지를 줄이거나 압축해 주세요.$/,
  );
  write({ 'music.wav': '' });
  truncateSync(join(root, 'music.wav'), 2 * MAX_BLOB_BYTES);
  await expect(collect(10 * MAX_BLOB_BYTES)).rejects.toThrow(/film.mp4 — .* 압축해 주세요\..*music.wav$/);

  write({ '.zolt/platform.json': 'key' });
  for (const place of [tmpdir(), join(root, '.zolt')]) {
    symlinkSync(place, join(root, 'dist'));
    const published = collect(undefined, { outputSubdir: 'dist' });
    await expect(published).rejects.toThrow('output_dir_missing: dist');
    rmSync(join(root, 'dist'));
  }
});

test.each(['outside the project', 'in the .zolt folder'])(
  'publishes no file %s while a program keeps replacing the site by a link',
  async (place) => {
    const elsewhere =
      place === 'in the .zolt folder' ? join(root, '.zolt') : mkdtempSync(join(tmpdir(), 'zolt-private-'));
    onTestFinished(() => rmSync(elsewhere, { recursive: true, force: true }));
    write({ 'dist/index.html': 'open' });
    mkdirSync(elsewhere, { recursive: true });
    writeFileSync(join(elsewhere, 'index.html'), 'secret');
    writeFileSync(join(elsewhere, 'secret-film'), '');
    truncateSync(join(elsewhere, 'secret-film'), MAX_BLOB_BYTES + 1); // too large, so that an error would name it
    const { stop } = await startSwapping(root, 'dist', elsewhere);

    const seen = new Set<string>();
    for (let round = 0; round < ROUNDS; round++) {
      const shown = await collect(undefined, { outputSubdir: 'dist' }).then(
        ({ files, blobs }) => [...files.map(({ relPath }) => relPath), ...blobs.values()].join(),
        String, // errors count too, because the agent can read them
      );
      seen.add(shown);
    }
    await stop();
    expect(seen).toContain('index.html,open');
    expect([...seen].filter((shown) => shown.includes('secret'))).toEqual([]);
  },
);
