import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { guessMimeType, looksLikeText } from './file-kinds';
import { readStamp } from './folder-scan';
import { ZoltIgnorer } from './ignorer';
import { hashSnapshot, readLocalFile, walkProjectFiles } from './project-files';
import type { ProjectFolder } from './project-folder';
import { isNameForDisk } from './project-paths';
import { deleteLocalFile, placeFile, receiveFile } from './project-writes';
import {
  createWorkspaceFolder,
  listLocalProjects,
  readBaseManifest,
  readWorkspaceMeta,
} from './workspace-store';

/** Simulates a program that has a file open on Windows: the next `blockedAttempts` tries to replace the file fail. */
const reader = vi.hoisted(() => ({ blockedAttempts: 0, onBlocked: () => {}, name: '' }));
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const renameSync: typeof fs.renameSync = (from, to) => {
    if (reader.blockedAttempts === 0 || !String(from).includes(reader.name)) return fs.renameSync(from, to);
    reader.blockedAttempts -= 1;
    reader.onBlocked();
    throw Object.assign(new Error('EPERM'), { code: 'EPERM' });
  };
  return { ...fs, renameSync };
});

let folder: string;
let project: ProjectFolder;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-project-'));
  project = { path: folder, hold: holdFolder };
});
afterEach(() => rmSync(folder, { recursive: true }));

it.each([
  { path: 'empty.png', bytes: '', isText: true, mimeType: 'image/png' },
  { path: 'photo.PNG', bytes: 'x', isText: false, mimeType: 'image/png' },
  { path: '.png', bytes: 'x', isText: true, mimeType: 'image/png' },
  { path: 'icon.svg', bytes: '<svg/>', isText: true, mimeType: 'image/svg+xml' },
  { path: 'Makefile', bytes: '\ufeffall:\n\t\f\r', isText: true, mimeType: 'text/plain' },
  { path: 'go', bytes: '가', isText: true, mimeType: 'text/x-go' },
  { path: 'dir.old/notes', bytes: '\u001b[0m', isText: false, mimeType: 'application/octet-stream' },
  { path: 'a.txt', bytes: 'a\0', isText: false, mimeType: 'text/plain' },
  { path: 'latin', bytes: Buffer.from([0xe9]), isText: false, mimeType: 'application/octet-stream' },
])('detects $path as $mimeType', ({ path, bytes, isText, mimeType }) => {
  expect(looksLikeText(Buffer.from(bytes), path)).toBe(isText);
  expect(guessMimeType(path, isText)).toBe(mimeType);
});

it('reads the files that take part in sync, follows no link, and hashes the bytes on disk', async () => {
  mkdirSync(join(folder, '.zolt'));
  mkdirSync(join(folder, 'dist'));
  for (const path of ['.zolt/workspace.json', '.zolt-0123456789ab.tmp', 'dist/x', 'b.txt'])
    writeFileSync(join(folder, path), '\ufeffhi');
  symlinkSync('b.txt', join(folder, 'link'));
  const snapshots = await walkProjectFiles(project, new ZoltIgnorer(['!.zolt/']));
  expect(snapshots).toEqual([
    { relPath: 'b.txt', content: '\ufeffhi', sizeBytes: 5, mimeType: 'text/plain' },
  ]);
  expect(snapshots.map(hashSnapshot)).toEqual([
    '7611e336d2b333aa772acee003373474c86cd9ce975c10d66a4b0156e8641dca',
  ]);
  expect(await readLocalFile(project, '../x', 1)).toBeNull();
});

it('replaces only the expected file, and leaves no temporary file', async () => {
  const stampOf = (path: string) => readStamp(join(folder, path));
  const place = async (path: string, text: string, stamp = stampOf(path)) =>
    placeFile(project, path, await receiveFile(project, [Buffer.from(text)]), { ...(stamp && { stamp }) });
  writeFileSync(join(folder, 'run.sh'), 'old');
  chmodSync(join(folder, 'run.sh'), 0o755);
  const old = stampOf('run.sh');
  expect(await place('run.sh', 'new')).toBe(true);
  expect(await place('run.sh', 'newer', old)).toBe(false);
  await expect(place('.', 'no file')).rejects.toThrow('invalid_local_path');
  await place('..drafts/a.txt', 'text');
  rmSync(join(folder, '..drafts'), { recursive: true });
  expect(statSync(join(folder, 'run.sh')).mode & 0o777).toBe(0o755);
  mkdirSync(join(folder, 'taken'));
  writeFileSync(join(folder, 'taken/mine.txt'), 'mine');
  await place('taken', 'text');
  expect(readFileSync(join(folder, 'taken-2/mine.txt'), 'utf8')).toBe('mine');
  expect(readdirSync(join(folder, '.zolt'))).toEqual([]);

  await deleteLocalFile(project, 'run.sh', { ...(old && { stamp: old }) });
  expect(readFileSync(join(folder, 'run.sh'), 'utf8')).toBe('new');
  const stamp = stampOf('run.sh');
  await deleteLocalFile(project, 'run.sh', { ...(stamp && { stamp }) });
  await deleteLocalFile(project, 'no/such/file', {});
  expect(readdirSync(folder).sort()).toEqual(['.zolt', 'taken', 'taken-2']);
});

it.each([
  ['linux', '한'.repeat(86), false],
  ['darwin', '한'.repeat(86), true],
  ['darwin', 'why?.txt', true],
  ['win32', 'why?.txt', false],
  ['win32', 'a/end./b.txt', false],
  ['win32', 'con.txt', false],
  ['win32', '../.npmrc', true],
] as const)('knows whether %s allows the file name "%s": %s', (platform, path, isPossible) => {
  expect(isNameForDisk(path, platform)).toBe(isPossible);
});

it('waits on Windows while a program has the file open, and replaces no edit made meanwhile', async () => {
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }));
  const path = join(folder, 'a.txt');
  writeFileSync(path, 'old');
  const place = async (text: string, isKept = false) => {
    const stamp = readStamp(path);
    return placeFile(project, 'a.txt', await receiveFile(project, [Buffer.from(text)]), {
      ...(stamp && { stamp }),
      isKept,
    });
  };
  reader.blockedAttempts = 2;
  expect([await place('new'), readFileSync(path, 'utf8')]).toEqual([true, 'new']);
  reader.blockedAttempts = 1;
  reader.onBlocked = () => writeFileSync(path, 'written in the editor');
  expect([await place('newer'), readFileSync(path, 'utf8')]).toEqual([false, 'written in the editor']);
  Object.assign(reader, { blockedAttempts: 1, onBlocked: () => {}, name: 'incoming-' });
  expect([await place('newest', true), readdirSync(folder)]).toEqual([false, ['.zolt', 'a.txt']]);
});

it('reads the metadata of a project, and also lists folders without metadata', async () => {
  mkdirSync(join(folder, 'loose'));
  const meta = {
    projectId: 'p',
    slug: 's',
    name: 'N',
    template: 't',
    visibility: 'v',
    lastPushedAt: null,
    lastPulledAt: null,
    metaVersion: 1,
  };
  const project = await createWorkspaceFolder(folder, 'game', meta);
  expect(readFileSync(join(project, '.zolt/workspace.json'), 'utf8')).toBe(JSON.stringify(meta, null, 2));
  expect(await listLocalProjects(folder)).toEqual([
    { slug: 'game', folderPath: project, meta },
    { slug: 'loose', folderPath: join(folder, 'loose'), meta: null },
  ]);
  writeFileSync(join(project, '.zolt/workspace.json'), '{"projectId":"p","slug":"s","name":null}');
  expect(await readWorkspaceMeta(project)).toMatchObject({
    name: 's',
    template: 'dynamic',
    visibility: 'shared',
  });
  writeFileSync(join(project, '.zolt/workspace.json'), '{"projectId":"p"}');
  expect(await readWorkspaceMeta(project)).toBeNull();
  writeFileSync(join(project, '.zolt/sync-manifest.json'), '{"files":');
  expect(await readBaseManifest(project)).toEqual({ manifestVersion: 1, files: {} });
});
