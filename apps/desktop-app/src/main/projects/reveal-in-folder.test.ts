import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { revealInFolder } from './reveal-in-folder';

let folder: string;
beforeAll(async () => {
  installNodeRunnerPlatform();
  folder = await mkdtemp(join(tmpdir(), 'zolt-reveal-'));
  await mkdir(join(folder, 'project', 'Game.app'), { recursive: true });
  await writeFile(join(folder, 'project', '.env'), '');
  await writeFile(join(folder, 'private'), '');
  await symlink(folder, join(folder, 'project', 'out'));
});
afterAll(() => rm(folder, { recursive: true }));

it.each([
  ['', 'linux', 'open'],
  ['', 'darwin', 'open'],
  [' . ', 'linux', 'open'],
  [undefined, 'linux', 'open'],
  ['.env', 'linux', 'show .env'],
  ['Game.app', 'linux', 'open Game.app'],
  ['Game.app', 'darwin', 'show Game.app'],
  ['missing', 'linux', ''],
  ['..', 'linux', ''],
  ['out/private', 'linux', ''],
  ['out', 'linux', ''],
] as const)('%j on %s: %s', async (path, platform, expected) => {
  const root = join(folder, 'project');
  const done: string[] = [];
  const note = (verb: string) => (target: string) =>
    void done.push(`${verb} ${target.slice(root.length + 1)}`);
  const outside = { openFolder: async (target: string) => note('open')(target), showInFolder: note('show') };
  await revealInFolder({ outside } as unknown as DesktopShell, root, path, platform);
  expect(done.join().trim()).toBe(expected);
});

it('starts no app on macOS when the project folder itself looks like one', async () => {
  const outside = { openFolder: vi.fn(), showInFolder: vi.fn() };
  const project = join(folder, 'project', 'Game.app');
  await revealInFolder({ outside } as unknown as DesktopShell, project, '', 'darwin');
  expect(outside.openFolder).not.toHaveBeenCalled();
  expect(outside.showInFolder).toHaveBeenCalledWith(project);
});
