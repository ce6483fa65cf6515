import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { buildSandboxPolicy } from './policy';
import {
  checkSandboxAvailability,
  defaultSrtWinPath,
  ensureProtectedPathsExist,
  type MachineDeps,
} from './preparation';

const machine = (deps: Partial<MachineDeps>): Partial<MachineDeps> => ({
  env: {},
  pathExists: () => true,
  ...deps,
});
const linuxWith = (...programs: string[]) => ({
  platform: 'linux',
  env: { PATH: ':/sbin:/usr/bin' },
  pathExists: (path: string) => programs.includes(path),
});
const windows = { platform: 'win32', env: { ZOLT_WINDOWS_SANDBOX: '1' } };

test.each<[string, Partial<MachineDeps>, string | undefined, string | undefined]>([
  [
    'switched off',
    { platform: 'darwin', env: { ZOLT_SANDBOX: '0' } },
    'disabled_by_env',
    'ZOLT_SANDBOX=0 is set.',
  ],
  ['another value of the switch', { platform: 'darwin', env: { ZOLT_SANDBOX: 'off' } }, undefined, undefined],
  [
    'macOS without its tool',
    { platform: 'darwin', pathExists: () => false },
    'missing_dependency',
    '/usr/bin/sandbox-exec is missing.',
  ],
  ['Linux with both programs', linuxWith('/usr/bin/bwrap', '/sbin/socat'), undefined, undefined],
  [
    'Linux with one program',
    linuxWith('/usr/bin/bwrap'),
    'missing_dependency',
    'Install socat to enable the sandbox.',
  ],
  ['Linux with none', linuxWith(), 'missing_dependency', 'Install bwrap and socat to enable the sandbox.'],
  [
    'Windows',
    { platform: 'win32' },
    'needs_setup',
    'Windows sandboxing needs a one-time setup by an administrator.',
  ],
  ['Windows, set up', { ...windows, srtWinPath: 'C:\\srt-win.exe' }, undefined, undefined],
  [
    'Windows, set up, without the executable',
    { ...windows, srtWinPath: undefined },
    'missing_dependency',
    'srt-win.exe is missing from this build.',
  ],
  [
    'another system',
    { platform: 'freebsd' },
    'unsupported_platform',
    'Shell sandboxing is not available on this platform yet.',
  ],
])('availability: %s', (_, deps, reason, detail) => {
  expect(checkSandboxAvailability(machine(deps))).toEqual(
    reason === undefined
      ? { active: true, platform: deps.platform }
      : { active: false, platform: deps.platform, reason, detail },
  );
});

test('finds the executable for Windows in the installed runtime', () => {
  expect(existsSync(defaultSrtWinPath() as string)).toBe(true);
});

test('makes the folders to protect, but no repository', () => {
  const root = mkdtempSync(join(tmpdir(), 'zolt-preparation-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const policy = buildSandboxPolicy({ workspaceRoot: root });

  const ignored = () => readFileSync(join(root, '.zolt/.gitignore'), 'utf8');
  ensureProtectedPathsExist(policy);
  expect(ignored()).toBe('*\n');
  expect(existsSync(join(root, '.git'))).toBe(false);
  mkdirSync(join(root, '.git'));
  writeFileSync(join(root, '.zolt/.gitignore'), ''); // as after a power cut
  ensureProtectedPathsExist(policy);
  expect(ignored()).toBe('*\n');
  expect(existsSync(join(root, '.git/hooks'))).toBe(true);

  const gone = join(root, 'gone');
  ensureProtectedPathsExist(buildSandboxPolicy({ workspaceRoot: gone }));
  expect(existsSync(gone)).toBe(false);
});
