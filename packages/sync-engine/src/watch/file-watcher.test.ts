import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { ZoltIgnorer } from '../project/ignorer';
import { startSharedProject } from '../testing/shared-project';
import { FileWatcher, type FileWatcherEvent } from './file-watcher';

const system = vi.hoisted(() => ({ hasWatches: true }));
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const watch = (...given: Parameters<typeof fs.watch>) => {
    if (!system.hasWatches) throw Object.assign(new Error('no watches left'), { code: 'ENOSPC' });
    return fs.watch(...given);
  };
  return { ...fs, watch };
});

const DEBOUNCE_MS = 100;

let root: string;
let watcher: FileWatcher;
let events: FileWatcherEvent[];

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'zolt-watch-'));
  write('src/deep/old.txt');
  write('node_modules/old.txt');
  events = [];
  watcher = watch(root);
});
afterEach(() => {
  watcher.stop();
  rmSync(root, { recursive: true, force: true });
});

it('reports files that are replaced by renaming, and folders that are created again or moved', async () => {
  watcher.start();
  write('outside.tmp');
  renameSync(join(root, 'outside.tmp'), join(root, 'src/deep/old.txt'));
  await seen('src/deep/old.txt');

  rmSync(join(root, 'src'), { recursive: true });
  write('src/deep/again.txt');
  await seen('src/deep/again.txt');
  write('src/deep/later.txt');
  await seen('src/deep/later.txt');

  renameSync(join(root, 'src'), join(root, 'lib'));
  await seen('lib/deep/later.txt');
  write('lib/deep/last.txt');
  await seen('lib/deep/last.txt');
});

it('misses no file that another process creates at full speed', async () => {
  watcher.start();
  const make = `
    const { mkdirSync, writeFileSync } = require('node:fs');
    for (let a = 0; a < 25; a++) for (let b = 0; b < 4; b++) {
      mkdirSync(a + '/' + b, { recursive: true });
      for (let c = 0; c < 7; c++) writeFileSync(a + '/' + b + '/' + c, '');
    }`;
  await promisify(execFile)(process.execPath, ['-e', make], { cwd: root });
  const files = Array.from(
    { length: 700 },
    (_, i) => `${Math.floor(i / 28)}/${Math.floor(i / 7) % 4}/${i % 7}`,
  );
  await vi.waitFor(() => expect(files.filter((path) => !changes().has(path))).toEqual([]));
});

it('reports "idle" once after several changes, and reports no ignored files', async () => {
  watcher.start();
  write('node_modules/new.txt');
  write('.zolt/sync-manifest.json');
  write('a.txt');
  write('src/b.txt');
  await vi.waitFor(() => expect(events.at(-1)).toEqual({ kind: 'idle' }));
  expect(new Set(watcher.drainPending())).toEqual(new Set(['a.txt', 'src/b.txt']));
  expect(events.filter(({ kind }) => kind === 'idle')).toHaveLength(1);

  watcher.flush();
  write('c.txt');
  await seen('c.txt');
  watcher.stop();
  events.length = 0;
  write('d.txt');
  await new Promise((resolve) => setTimeout(resolve, DEBOUNCE_MS * 2));
  expect(events).toEqual([]);
});

it('reports a folder that it cannot watch, and can be started again', async () => {
  const missing = join(root, 'missing');
  watcher = watch(missing);
  watcher.start();
  expect(events).toMatchObject([{ kind: 'error', error: { code: 'ENOENT' } }]);
  mkdirSync(missing);
  watcher.start();
  write('missing/a.txt');
  await seen('a.txt');
});

it('syncs edits even if the system has no watches left', async () => {
  system.hasWatches = false;
  onTestFinished(() => {
    system.hasWatches = true;
  });
  const cloud = await startSharedProject();
  onTestFinished(cloud.close);
  const computer = await cloud.openComputer(undefined, DEBOUNCE_MS);
  for (const content of ['first', 'second']) {
    computer.write({ 'a.txt': content });
    await vi.waitFor(() => expect(cloud.files()).toEqual({ 'a.txt': content }));
  }
  await vi.waitFor(async () => {
    const { length } = cloud.services.requests;
    await delay(3 * DEBOUNCE_MS);
    expect(cloud.services.requests).toHaveLength(length); // unchanged files are not sent again
  });
});

it.runIf(process.platform === 'linux')(
  'reports an error if no watch is left for a folder that it has paused',
  async () => {
    watcher.start();
    for (let i = 0; i < 700; i++) write(`${i}.txt`);
    system.hasWatches = false;
    onTestFinished(() => {
      system.hasWatches = true;
    });
    await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ kind: 'error' })));
  },
);

it.each([process.platform, 'darwin'])(
  'watches a folder again that was moved away and came back, as on %s',
  async (platform) => {
    const { platform: own } = process;
    onTestFinished(() => void Object.defineProperty(process, 'platform', { value: own }));
    Object.defineProperty(process, 'platform', { value: platform });
    const folder = join(root, 'src');
    watcher = watch(folder);
    watcher.start();
    renameSync(folder, join(root, 'elsewhere'));
    await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ kind: 'error' }));
    renameSync(join(root, 'elsewhere'), folder);
    await seen('deep');
    write('src/deep/new.txt');
    await seen('deep/new.txt');
  },
);

it('watches a folder that has replaced the original one', async () => {
  const folder = join(root, 'src');
  write('copy/old.txt');
  watcher = watch(folder);
  watcher.start();
  renameSync(folder, join(root, 'elsewhere'));
  renameSync(join(root, 'copy'), folder);
  await seen('old.txt');
  write('src/new.txt');
  await seen('new.txt');
});

it('keeps the main thread responsive while a program swaps folders, and reports later changes', async () => {
  watcher.start();
  const swap = `
    const { existsSync, renameSync } = require('node:fs');
    process.stdout.write('ready');
    for (const end = Date.now() + 20_000; !existsSync('stop'); ) {
      if (Date.now() > end) process.exit(1);
      for (let round = 0; round < 1000; round++) {
        renameSync('src', 'other');
        renameSync('other', 'src');
      }
    }`;
  const program = spawn(process.execPath, ['-e', swap], { cwd: root });
  const ended = once(program, 'exit');
  await once(program.stdout, 'data');
  await delay(1500);
  write('stop'); // on a blocked thread, this runs only after the program has given up
  expect(await ended).toEqual([0, null]);
  write('src/deep/after.txt');
  await seen('src/deep/after.txt');
});

function watch(rootPath: string): FileWatcher {
  const created = new FileWatcher({ rootPath, ignorer: new ZoltIgnorer(), debounceMs: DEBOUNCE_MS });
  created.onEvent((event) => events.push(event));
  return created;
}

function write(path: string) {
  mkdirSync(join(root, path, '..'), { recursive: true });
  writeFileSync(join(root, path), path);
}

function changes(): Set<string> {
  return new Set(events.flatMap((event) => (event.kind === 'change' ? [event.relPath] : [])));
}

function seen(path: string) {
  return vi.waitFor(() => expect(changes()).toContain(path));
}
