/*
 * Tests the checks and the folder setup that come before sandboxed commands. Availability is
 * tested on simulated machines, whose platform, environment and existing paths are passed in. The
 * other two tests use real files, the last one in a temporary folder that is removed afterwards.
 */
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

/**
 * The empty environment keeps variables of the real machine, such as `ZOLT_SANDBOX`, from changing
 * the results.
 */
const machine = (deps: Partial<MachineDeps>): Partial<MachineDeps> => ({
  env: {},
  // By default each path exists, so a case must override this to simulate a missing program.
  pathExists: () => true,
  ...deps,
});
/**
 * Only the listed full paths exist. The PATH starts with an empty entry and has two folders, so
 * the search must get past entries that lack the program.
 */
const linuxWith = (...programs: string[]) => ({
  platform: 'linux',
  env: { PATH: ':/sbin:/usr/bin' },
  pathExists: (path: string) => programs.includes(path),
});
/**
 * Simulates Windows after the setup, which this variable signals. Cases add `srtWinPath`
 * themselves.
 */
const windows = { platform: 'win32', env: { ZOLT_WINDOWS_SANDBOX: '1' } };

test.each<[string, Partial<MachineDeps>, string | undefined, string | undefined]>([
  [
    'with ZOLT_SANDBOX=0',
    { platform: 'darwin', env: { ZOLT_SANDBOX: '0' } },
    'disabled_by_env',
    'ZOLT_SANDBOX=0 is set.',
  ],
  [
    'with another value of ZOLT_SANDBOX',
    { platform: 'darwin', env: { ZOLT_SANDBOX: 'off' } },
    undefined,
    undefined,
  ],
  [
    'macOS without sandbox-exec',
    { platform: 'darwin', pathExists: () => false },
    'missing_dependency',
    '/usr/bin/sandbox-exec is missing.',
  ],
  ['Linux with bwrap and socat', linuxWith('/usr/bin/bwrap', '/sbin/socat'), undefined, undefined],
  [
    'Linux without socat',
    linuxWith('/usr/bin/bwrap'),
    'missing_dependency',
    'Install socat to enable the sandbox.',
  ],
  [
    'Linux without bwrap and socat',
    linuxWith(),
    'missing_dependency',
    'Install bwrap and socat to enable the sandbox.',
  ],
  [
    'Windows before the setup',
    { platform: 'win32' },
    'needs_setup',
    'Windows sandboxing needs a one-time setup by an administrator.',
  ],
  ['Windows after the setup', { ...windows, srtWinPath: 'C:\\srt-win.exe' }, undefined, undefined],
  [
    'Windows without srt-win.exe',
    { ...windows, srtWinPath: undefined },
    'missing_dependency',
    'srt-win.exe is missing from this build.',
  ],
  [
    'an unsupported system',
    { platform: 'freebsd' },
    'unsupported_platform',
    'Shell sandboxing is not available on this platform yet.',
  ],
])('checks whether the sandbox is available: %s', (_, deps, reason, detail) => {
  // A row without a reason expects an active sandbox, and then the result must have no reason or
  // detail either.
  expect(checkSandboxAvailability(machine(deps))).toEqual(
    reason === undefined
      ? { active: true, platform: deps.platform }
      : { active: false, platform: deps.platform, reason, detail },
  );
});

test('finds srt-win.exe in the installed runtime', () => {
  expect(existsSync(defaultSrtWinPath() as string)).toBe(true);
});

test('creates the protected folders, but no git repository and no missing project', () => {
  const root = mkdtempSync(join(tmpdir(), 'zolt-preparation-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const policy = buildSandboxPolicy({ workspaceRoot: root });

  // Reads the file anew on each call, so that the second check sees the repaired content.
  const ignored = () => readFileSync(join(root, '.zolt/.gitignore'), 'utf8');
  ensureProtectedPathsExist(policy);
  expect(ignored()).toBe('*\n');
  expect(existsSync(join(root, '.git'))).toBe(false);
  // With a repository present, the second call must add `hooks`. The first call had to leave
  // `.git` absent.
  mkdirSync(join(root, '.git'));
  writeFileSync(join(root, '.zolt/.gitignore'), ''); // as after a power cut
  ensureProtectedPathsExist(policy);
  expect(ignored()).toBe('*\n');
  expect(existsSync(join(root, '.git/hooks'))).toBe(true);

  // The project folder itself must not be created as a side effect of creating `.zolt` inside it.
  const gone = join(root, 'gone');
  ensureProtectedPathsExist(buildSandboxPolicy({ workspaceRoot: gone }));
  expect(existsSync(gone)).toBe(false);
});
