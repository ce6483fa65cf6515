import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  importWorkspaceFiles,
  listWorkspaceDir,
  readWorkspaceFile,
  saveUnderFreeName,
} from './workspace-files';

let base: string;
let root: string;

beforeAll(installNodeRunnerPlatform);
beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'zolt-files-'));
  root = join(base, 'project');
  mkdirSync(root);
});
afterEach(() => rmSync(base, { recursive: true }));

function write(files: Record<string, string | Uint8Array>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  }
}

const encode = (name: string, content = name) => ({
  name,
  dataBase64: Buffer.from(content).toString('base64'),
});

test('lists what the student may see, folders first', async () => {
  write({
    'b.txt': '',
    '.gitignore': '',
    '.env': '',
    'src/app.ts': '',
    ' /app.ts': '',
    'dist/x.js': '',
    'a/.git/config': '',
  });
  symlinkSync(base, join(root, 'outside'));
  const names = async (path: string) =>
    (await listWorkspaceDir(root, path)).entries.map((entry) => entry.path);
  expect(await names('.')).toEqual([' ', 'a', 'src', '.gitignore', 'b.txt']);
  expect(await names('a/')).toEqual([]);
  expect(await names('src')).toEqual(['src/app.ts']);
  expect(await names(' ')).toEqual([' /app.ts']);
  await expect(listWorkspaceDir(root, 'outside')).rejects.toThrow('심볼릭 링크');
  await expect(listWorkspaceDir(root, 'gone')).rejects.toThrow('경로를 확인할 수 없습니다.');
  expect(await listWorkspaceDir('', '')).toEqual({ path: '', entries: [], truncated: false });
});

test('shows texts and pictures, and says when a file is neither or too large', async () => {
  write({
    'long.txt': `${'x'.repeat(199_999)}🙂🙂`,
    'late-zero.txt': `${'x'.repeat(5_000)}\0`,
    'program.bin': 'ab\0c',
    'Cat.PNG': 'png',
    'film.txt': '',
  });
  truncateSync(join(root, 'film.txt'), 300_000);
  const text = { content: '', truncated: false, tooLarge: false, binary: false };
  expect(await readWorkspaceFile(root, './long.txt')).toEqual({
    ...text,
    path: 'long.txt',
    content: 'x'.repeat(199_999),
    truncated: true,
  });
  expect((await readWorkspaceFile(root, 'late-zero.txt')).content).toHaveLength(5_001);
  expect(await readWorkspaceFile(root, 'program.bin')).toMatchObject({ ...text, binary: true });
  expect(await readWorkspaceFile(root, 'film.txt')).toMatchObject({ ...text, tooLarge: true });
  expect((await readWorkspaceFile(root, 'Cat.PNG')).image).toEqual({
    mediaType: 'image/png',
    dataUrl: 'data:image/png;base64,cG5n',
  });
});

test('shows no secret, however its path is written or linked', async () => {
  write({ '.env': 'secret', 'a/credentials.json': 'secret', '.git/config': 'secret' });
  symlinkSync(join(root, '.env'), join(root, 'plain.txt'));
  symlinkSync(join(root, '.git'), join(root, 'folder'));
  for (const path of ['.env', '.env/.', 'a/credentials.json/x/..', 'plain.txt', 'folder/config']) {
    await expect(readWorkspaceFile(root, path), path).rejects.toThrow('이 파일은 탐색기에서 열 수 없습니다.');
  }
  await expect(listWorkspaceDir(root, 'folder')).rejects.toThrow('이 파일은 탐색기에서 열 수 없습니다.');
});

test('saves dropped files without replacing others, and lists those that it refused', async () => {
  write({ 'photo.PNG.part': 'of the student' });
  const { imported, errors } = await importWorkspaceFiles(root, [
    encode('photo.PNG', 'one'),
    encode('photo.PNG', 'two'),
    encode('C:\\temp\\..\\notes.txt'),
    encode('...hidden'),
    encode('my-secret.txt'),
    encode('empty.txt', ''),
    { name: 'odd.txt', dataBase64: '*' },
    encode('..'),
    null,
    encode(`${'긴'.repeat(90)}.txt`),
  ]);
  expect(imported.map(({ path }) => path)).toEqual([
    'images/photo.PNG',
    'images/photo-2.PNG',
    'notes.txt',
    'hidden',
  ]);
  expect(errors).toMatchObject([
    { name: 'my-secret.txt', reason: '이 위치에는 넣을 수 없어요.' },
    { name: 'empty.txt', reason: '빈 파일이에요.' },
    { name: 'odd.txt', reason: '파일을 읽지 못했어요.' },
    { name: '..', reason: '파일 이름이 올바르지 않아요.' },
    { name: '(이름 없음)', reason: '파일 이름이 올바르지 않아요.' },
    { failure: { code: 'fileNameRefused' } },
  ]);
  expect(readFileSync(join(root, 'images/photo-2.PNG'), 'utf8')).toBe('two');
  expect(readdirSync(join(root, 'images'))).toHaveLength(2);
});

test('overlapping imports keep all files, and save none outside the project', async () => {
  const same = () => importWorkspaceFiles(root, [encode('a.txt')]);
  const paths = (await Promise.all([same(), same(), same()])).flatMap(({ imported }) => imported[0]?.path);
  expect(paths.toSorted()).toEqual(['a-2.txt', 'a-3.txt', 'a.txt']);

  symlinkSync(base, join(root, 'images'));
  const { errors } = await importWorkspaceFiles(root, [encode('cat.png')]);
  expect(errors[0]?.reason).toContain('심볼릭 링크');
  await expect(saveUnderFreeName(root, 'images/new/cat.png', Buffer.from('x'))).rejects.toThrow(
    '심볼릭 링크',
  );
  expect(readdirSync(base)).toEqual(['project']);
});
