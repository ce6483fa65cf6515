import { once } from 'node:events';
import { existsSync } from 'node:fs';
import {
  cp,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  readlink,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { flushFile } from '@zolt/agent-runtime/storage/replace-file';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createTestComputer, type TestComputer } from '../testing/start-main';
import { moveFolderIntoWorkspace, planImport } from './folder-import';
import { removeCopied } from './move-across-disks';

vi.mock('@zolt/agent-runtime/storage/replace-file', { spy: true });

let computer: TestComputer;
let outside: string;
beforeEach(async () => {
  computer = await createTestComputer();
  outside = await mkdtemp(join(tmpdir(), 'zolt-outside-'));
  await writeFile(join(outside, 'game.js'), 'play()');
});
afterEach(async () => {
  await computer.close();
  await rm(outside, { recursive: true, force: true });
});

it('gives an imported folder an unused name among the projects', async () => {
  const base = computer.folder;
  for (const taken of ['app', 'app-2']) await mkdir(join(base, taken));
  expect(planImport(join(outside, 'app'), base).dest).toBe(join(base, 'app-3'));
  expect(planImport(join(outside, '[과제] 게임?'), base).dest).toBe(join(base, '-과제- 게임-'));
  expect(planImport('/', base).dest).toBe(join(base, 'project'));
  expect(planImport(join(base, 'app'), base)).toMatchObject({ alreadyManaged: true });
  expect(planImport(`${base}-2`, base)).toMatchObject({ alreadyManaged: false });
});

it('does not move a folder that contains the projects', async () => {
  const projects = join(outside, 'projects');
  for (const folder of [outside, '/']) {
    const plan = planImport(folder, projects);
    await expect(moveFolderIntoWorkspace(plan)).rejects.toThrow('folder_contains_projects');
  }
});

it('moves neither the app nor another account’s folders', async () => {
  const apps = join(outside, 'apps');
  await mkdir(join(apps, 'zolt'), { recursive: true });
  const theirs = join(computer.folder, 'zolt-projects', 'acct-ben', 'secret');
  await mkdir(theirs, { recursive: true });
  let chosen = apps;
  const { ask } = await computer.start({
    executablePath: join(apps, 'zolt'),
    env: { ZOLT_WORKSPACE_ROOT: '' },
    answerFolder: () => chosen,
    answerMessage: () => ({ button: 0, isChecked: false }),
  });
  await expect(ask('IMPORT_FOLDER')).rejects.toThrow('folder_contains_app');
  chosen = theirs;
  await expect(ask('IMPORT_FOLDER')).rejects.toThrow('folder_of_another_account');
});

it('deletes only files that match their copy on the other disk', async () => {
  const copy = join(outside, 'copy');
  const folder = join(outside, 'folder');
  for (const name of ['sub/same.txt', 'saved.txt', 'sub/new/late.txt']) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), 'old');
  }
  await cp(folder, copy, { recursive: true });
  await rm(join(copy, 'sub/new'), { recursive: true });
  await writeFile(join(folder, 'saved.txt'), 'new');
  await removeCopied(folder, copy);
  expect((await readdir(folder, { recursive: true })).sort()).toEqual([
    'saved.txt',
    'sub',
    'sub/new',
    'sub/new/late.txt',
  ]);
});

it.each([
  ['EIO', ['game.js']], // the disk fails
  ['EPERM', []], // Windows reports this for a read-only file
])('after the error %s while flushing a copy, the original folder still has %j', async (code, left) => {
  const copy = join(computer.folder, 'copy');
  await cp(outside, copy, { recursive: true });
  vi.mocked(flushFile).mockRejectedValueOnce(Object.assign(new Error(code), { code }));
  await removeCopied(outside, copy).catch(() => undefined); // the import ignores this error too
  expect(existsSync(outside) ? await readdir(outside) : []).toEqual(left);
});

it.runIf(existsSync('/dev/shm'))(
  'leaves no incomplete project when a move from another disk fails',
  async () => {
    const otherDisk = await mkdtemp('/dev/shm/zolt-');
    for (const name of ['a.txt', 'z.txt']) await writeFile(join(otherDisk, name), name);
    const socket = createServer().listen(join(otherDisk, 'm.sock')); // a socket cannot be copied
    await once(socket, 'listening');
    const plan = planImport(otherDisk, computer.folder);
    await expect(moveFolderIntoWorkspace(plan)).rejects.toThrow();
    expect(existsSync(plan.dest)).toBe(false);
    expect((await readdir(otherDisk)).sort()).toEqual(['a.txt', 'm.sock', 'z.txt']);
    socket.close();
    await rm(otherDisk, { recursive: true });
  },
);

it.runIf(existsSync('/dev/shm'))(
  'keeps modification times, links and project metadata in a move from another disk',
  async () => {
    const otherDisk = await mkdtemp('/dev/shm/zolt-');
    await mkdir(join(otherDisk, '.zolt'));
    await writeFile(join(otherDisk, '.zolt', 'workspace.json'), '{}');
    await writeFile(join(otherDisk, 'old.txt'), 'old');
    await utimes(join(otherDisk, 'old.txt'), 1000, 1000);
    await symlink('old.txt', join(otherDisk, 'link'));
    const plan = planImport(otherDisk, computer.folder);
    await moveFolderIntoWorkspace(plan);
    expect((await stat(join(plan.dest, 'old.txt'))).mtimeMs).toBe(1_000_000);
    expect(await readlink(join(plan.dest, 'link'))).toBe('old.txt');
    expect(await readFile(join(plan.dest, '.zolt', 'workspace.json'), 'utf8')).toBe('{}');
    expect(existsSync(otherDisk)).toBe(false);
  },
);

it('moves the chosen folder, even through a link, and only opens it the next time', async () => {
  let chosen = join(computer.folder, 'link');
  await symlink(outside, chosen);
  const answerMessage = () => ({ button: 0, isChecked: false });
  const { ask } = await computer.start({ answerFolder: () => chosen, answerMessage });
  const moved = await ask('IMPORT_FOLDER');
  if (moved.status !== 'moved') throw new Error(`the folder was ${moved.status}`);
  chosen = moved.workspaceRoot;
  try {
    expect(moved.from).toBe(outside);
    expect(basename(chosen)).toBe(basename(outside));
    expect(existsSync(outside)).toBe(false);
    expect(await readFile(join(chosen, 'game.js'), 'utf8')).toBe('play()');
    expect(await ask('APP_INFO')).toMatchObject({ workspaceRoot: chosen });
    expect(await ask('IMPORT_FOLDER')).toEqual({ status: 'opened', workspaceRoot: chosen });
  } finally {
    await rm(chosen, { recursive: true });
  }
});

it('reopens a folder without a project after a restart, and lists it among the projects', async () => {
  const env = { ZOLT_WORKSPACE_ROOT: '' };
  const answerMessage = () => ({ button: 0, isChecked: false });
  const first = await computer.start({ env, answerFolder: () => outside, answerMessage });
  await first.ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  await first.ask('IMPORT_FOLDER');
  const { workspaceRoot } = await first.ask('APP_INFO');
  await writeFile(join(workspaceRoot, 'game.js'), 'replay()');
  first.shell.app.quit();

  const { ask } = await computer.start({ env });
  const folder = async () => (await ask('APP_INFO')).workspaceRoot;
  expect([await folder(), await ask('SYNC_GET_ACTIVE')]).toEqual([workspaceRoot, null]);
  expect(await readFile(join(workspaceRoot, 'game.js'), 'utf8')).toBe('replay()');
  const projects = await ask('SYNC_LIST_LOCAL');
  expect(projects).toContainEqual(expect.objectContaining({ folderPath: workspaceRoot, projectId: null }));
  await ask('SYNC_SET_ACTIVE', projects.find(({ slug }) => slug === 'cats')?.projectId);
  expect(await folder()).not.toBe(workspaceRoot);
  await ask('IMPORT_FOLDER', workspaceRoot);
  expect(await folder()).toBe(workspaceRoot);
});

it('leaves the previous project, and reopens an imported folder’s own project', async () => {
  let chosen = outside;
  const answerMessage = () => ({ button: 0, isChecked: false });
  const { ask } = await computer.start({ answerFolder: () => chosen, answerMessage });
  const project = await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  const moved = await ask('IMPORT_FOLDER');
  if (moved.status !== 'moved') throw new Error(`the folder was ${moved.status}`);
  expect(await ask('SYNC_GET_ACTIVE')).toBe(null);

  chosen = project.folderPath;
  expect(await ask('IMPORT_FOLDER')).toMatchObject({ status: 'opened' });
  expect(await ask('SYNC_GET_ACTIVE')).toMatchObject(project);
  expect(await ask('APP_INFO')).toMatchObject({ workspaceRoot: project.folderPath });
});

it('moves nothing when the student declines or signs out first', async () => {
  let answer = async () => 1;
  const { ask } = await computer.start({
    answerFolder: () => outside,
    answerMessage: async () => ({ button: await answer(), isChecked: false }),
  });
  expect(await ask('IMPORT_FOLDER')).toEqual({ status: 'cancelled' });
  answer = async () => {
    await ask('SIGN_OUT');
    return 0;
  };
  await expect(ask('IMPORT_FOLDER')).rejects.toThrow('session_changed');
  expect(existsSync(outside)).toBe(true);
});
