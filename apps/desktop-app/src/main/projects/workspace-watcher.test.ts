import { mkdirSync, writeFileSync } from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createWorkspaceWatcher, DEBOUNCE_MS, type WorkspaceWatcher } from './workspace-watcher';

let folder: string;
let watcher: WorkspaceWatcher;
const onChanged = vi.fn();
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'zolt-watched-'));
  for (const name of ['one', 'two']) await mkdir(join(folder, name));
  await writeFile(join(folder, 'two', '.zoltignore'), 'notes.txt\n');
  onChanged.mockReset();
  watcher = createWorkspaceWatcher(onChanged);
});
afterEach(async () => {
  await watcher.watchWorkspace('');
  await rm(folder, { recursive: true });
});

it('reports several changes at once, and only from the folder that is watched now', async () => {
  const [one, two] = [join(folder, 'one'), join(folder, 'two')];
  await Promise.all([one, two, one, two].map(watcher.watchWorkspace));
  await writeFile(join(one, 'a.txt'), 'a');
  await writeFile(join(two, 'notes.txt'), 'ignored');
  await wait(2 * DEBOUNCE_MS);
  expect(onChanged).not.toHaveBeenCalled();

  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(two, name), name);
  await vi.waitFor(() => expect(onChanged).toHaveBeenCalledOnce());
  expect(onChanged).toHaveBeenCalledWith('data');

  await watcher.watchWorkspace('');
  await writeFile(join(two, 'c.txt'), 'c');
  await wait(2 * DEBOUNCE_MS);
  expect(onChanged).toHaveBeenCalledOnce();
});

it('reports whether only data files have changed', async () => {
  const one = join(folder, 'one');
  await watcher.watchWorkspace(one);
  const write = async (...names: string[]) => {
    onChanged.mockReset();
    for (const name of names) writeFileSync(join(one, name), name);
    await vi.waitFor(() => expect(onChanged).toHaveBeenCalled());
    return onChanged.mock.lastCall;
  };
  expect(await write('index.html', 'scores.json')).toEqual([undefined]);
  mkdirSync(join(one, 'saves'));
  expect(await write('saves/scores.json.tmp', 'chat.db-journal')).toEqual(['data']);
});

it('reports how long ago a file changed, even if the clock was set back since', async () => {
  const two = join(folder, 'two');
  await watcher.watchWorkspace(two);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 9 * 3_600_000 });
  await writeFile(join(two, 'a.txt'), 'a');
  await vi.waitFor(() => expect(onChanged).toHaveBeenCalled());
  vi.useRealTimers();
  expect(watcher.sinceChange()).toBeGreaterThanOrEqual(DEBOUNCE_MS - 1);
});
