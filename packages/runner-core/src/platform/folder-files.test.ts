import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createFolderFiles } from './folder-files';

const disk = vi.hoisted(() => ({ linkError: undefined as string | undefined, refusals: 0 }));
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const link = (...call: Parameters<typeof fs.link>) =>
    disk.linkError ? call[2](Object.assign(new Error(), { code: disk.linkError })) : fs.link(...call);
  const refusing =
    (act: 'open' | 'unlink') =>
    (...call: unknown[]) => {
      const isChange = act === 'unlink' || Number(call[1]) & fs.constants.O_WRONLY;
      if (!isChange || disk.refusals-- <= 0) return Reflect.apply(fs[act], fs, call);
      (call.at(-1) as (error: Error) => void)(Object.assign(new Error(), { code: 'EBUSY' }));
    };
  return { ...fs, link, open: refusing('open'), unlink: refusing('unlink') };
});

const MAX_BYTES = 100;

let base: string;
let root: string;
beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'folder-files-'));
  root = join(base, 'project');
  mkdirSync(join(root, 'src'), { recursive: true });
  writeFileSync(join(root, 'src', 'a.txt'), 'a');
  writeFileSync(join(base, 'key'), 'secret');
});
afterEach(() => rmSync(base, { recursive: true }));

const denyEnv = (relative: string) => relative === '.env';
const read = async (name: string) =>
  new TextDecoder().decode(await createFolderFiles(root, denyEnv).read(join(root, name), MAX_BYTES));
const replace = (name: string, text: string) =>
  createFolderFiles(root, denyEnv).replace(join(root, name), text);
const remove = (name: string) => createFolderFiles(root, denyEnv).remove(join(root, name));

it('reads, replaces and removes files, also through links within the folder', async () => {
  symlinkSync('src', join(root, 'linked'));
  symlinkSync('src/a.txt', join(root, 'link.txt'));
  expect([await read('linked/a.txt'), await read('link.txt')]).toEqual(['a', 'a']);

  chmodSync(join(root, 'src', 'a.txt'), 0o751);
  await replace('link.txt', 'b');
  await replace('linked/new/deep/c.txt', 'c');
  expect([await read('src/a.txt'), await read('src/new/deep/c.txt')]).toEqual(['b', 'c']);
  expect(statSync(join(root, 'src', 'a.txt')).mode & 0o777).toBe(0o751);

  await remove('link.txt');
  await remove('linked/a.txt');
  expect(readdirSync(root).sort()).toEqual(['linked', 'src']);
  expect(readdirSync(join(root, 'src'))).toEqual(['new']);
});

it('creates new files but never overwrites one, even on a Windows memory stick without hard links', async () => {
  disk.linkError = 'EISDIR';
  const create = (text: string) => createFolderFiles(root).create(join(root, 'new.txt'), text);
  expect([await create('first'), await create('second')]).toEqual([true, false]);
  expect([await read('new.txt'), readdirSync(root)]).toEqual(['first', ['new.txt', 'src']]);
  disk.linkError = undefined;
});

it('retries on Windows while another program reads the file', async () => {
  const { platform } = process;
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'win32' });
  disk.refusals = 2;
  await replace('src/a.txt', 'b');
  expect(await read('src/a.txt')).toBe('b');
  disk.refusals = 2;
  expect(await createFolderFiles(root).create(join(root, 'new.txt'), 'new')).toBe(true);
});

it('reads and changes regular files only, and none that are denied or outside the folder', async () => {
  writeFileSync(join(root, '.env'), 'secret');
  writeFileSync(join(root, 'large.txt'), 'x'.repeat(MAX_BYTES + 1));
  symlinkSync('.env', join(root, 'settings.txt'));
  symlinkSync(join(base, 'key'), join(root, 'key.txt'));
  symlinkSync(join(base, 'gone'), join(root, 'gone.txt'));
  symlinkSync('/dev/zero', join(root, 'zero.txt'));
  symlinkSync(base, join(root, 'outside'));
  execFileSync('mkfifo', [join(root, 'pipe.txt')]);

  const outside = 'it lies outside the workspace';
  const denied = 'it is blocked by the workspace policy';
  const cases: [name: string, reading: string, writing: string][] = [
    ['key.txt', outside, outside],
    ['outside/key', outside, outside],
    ['zero.txt', outside, outside],
    ['gone.txt', 'ENOENT', 'ELOOP'],
    ['settings.txt', denied, denied],
    ['pipe.txt', 'it is not a regular file', 'ENXIO'],
    ['src', 'it is not a regular file', 'EISDIR'],
  ];
  for (const [name, reading, writing] of cases) {
    await expect(read(name), name).rejects.toThrow(reading);
    await expect(replace(name, 'x'), name).rejects.toThrow(writing);
  }
  await expect(read('large.txt')).rejects.toThrow('it is 101 bytes; max 100');
  await expect(remove('outside/key')).rejects.toThrow(outside);
  expect([readFileSync(join(base, 'key'), 'utf8'), readdirSync(base).sort()]).toEqual([
    'secret',
    ['key', 'project'],
  ]);
});

it('stays in the folder while another program keeps redirecting a link', async () => {
  const elsewhere = join(base, 'elsewhere');
  mkdirSync(elsewhere);
  writeFileSync(join(elsewhere, 'a.txt'), 'secret');
  const retargetLink = (target: string) => {
    symlinkSync(target, join(root, 'next'));
    renameSync(join(root, 'next'), join(root, 'link'));
  };
  let isDone = false;
  const retargeting = (async () => {
    for (let count = 0; !isDone; count++) {
      retargetLink(count % 2 === 0 ? 'src' : elsewhere);
      // Pauses regularly, so that the file operations below make progress even with a single processor core.
      await (count % 16 === 0 ? delay(1) : new Promise(setImmediate));
    }
  })();

  const seen = new Set<string>();
  for (let round = 0; round < 300; round++) {
    seen.add(await read('link/a.txt').catch(() => 'refused'));
    await replace('link/a.txt', 'b').catch(() => undefined);
    await replace('link/b.txt', 'b').catch(() => undefined);
    await remove('link/b.txt').catch(() => undefined);
  }
  isDone = true;
  await retargeting;
  expect(seen).toContain('b');
  expect(seen).not.toContain('secret');
  expect(readdirSync(elsewhere)).toEqual(['a.txt']);
  expect(readFileSync(join(elsewhere, 'a.txt'), 'utf8')).toBe('secret');
});

it('deletes old temporary files that a killed process left behind', async () => {
  const [old, young] = ['.zolt-00000000000a.tmp', '.zolt-00000000000b.tmp'];
  for (const name of [old, young]) writeFileSync(join(root, name), 'half');
  utimesSync(join(root, old), 1, 1);
  await replace('new.txt', 'new');
  expect(readdirSync(root).sort()).toEqual([young, 'new.txt', 'src']);
});

it('creates a file only if its name is free, and leaves no temporary files behind', async () => {
  const files = createFolderFiles(root, denyEnv);
  const target = join(root, 'images', 'cat.png');
  const made = await Promise.all(['first', 'second'].map((text) => files.create(target, text)));
  expect(made.toSorted()).toEqual([false, true]);
  expect(readFileSync(target, 'utf8')).toBe(made[0] ? 'first' : 'second');
  expect(readdirSync(join(root, 'images'))).toEqual(['cat.png']);

  symlinkSync(join(base, 'elsewhere'), join(root, 'dead'));
  expect(await files.create(join(root, 'dead'), 'x')).toBe(false);
  await expect(files.create(join(root, '.env'), 'x')).rejects.toThrow('policy');
});

it('streams large files, but none from outside the folder', async () => {
  const files = createFolderFiles(root, denyEnv);
  writeFileSync(join(root, 'film'), 'x'.repeat(200_000));
  let length = 0;
  const { size, bytes } = await files.stream(join(root, 'film'), 1_000);
  for await (const piece of bytes) length += piece.length;
  expect([size, length]).toEqual([200_000, 199_000]);
  symlinkSync(join(base, 'key'), join(root, 'leak'));
  await expect(files.stream(join(root, 'leak'))).rejects.toThrow('outside');
});
