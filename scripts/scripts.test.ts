import { spawnSync } from 'node:child_process';
import {
  chownSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

/** A temporary checkout with little more than the scripts. */
let checkout: string;

beforeEach(() => {
  checkout = mkdtempSync(join(tmpdir(), 'checkout-'));
  cpSync(import.meta.dirname, join(checkout, 'scripts'), { recursive: true });
  for (const folder of ['apps', 'packages', 'dev']) mkdirSync(join(checkout, folder));
  writeFileSync(join(checkout, 'package-lock.json'), '{}');
});

afterEach(() => rmSync(checkout, { recursive: true }));

function run(...args: string[]) {
  const env = { ...process.env, SUDO_UID: '1000' };
  const { status, stdout, stderr } = spawnSync(process.execPath, args, {
    cwd: checkout,
    env,
    encoding: 'utf8',
  });
  return { status, output: stdout + stderr };
}

const isRoot = process.getuid?.() === 0; // only root can change the owner of a folder

test.runIf(isRoot).each(['start', 'test'])('npm %s refuses sudo before it writes anything', (script) => {
  chownSync(checkout, 1000, 1000);
  const before = readdirSync(checkout);
  expect(run(`scripts/${script}.mjs`)).toEqual({
    status: 1,
    output: 'Type it again without sudo: what root writes here, you could not change afterwards.\n',
  });
  expect(readdirSync(checkout)).toEqual(before);
});

test('a dangling link, which editors create for an unsaved file, does not make the build stale', () => {
  symlinkSync('student@computer.123', join(checkout, 'apps/.#index.ts'));
  mkdirSync(join(checkout, 'dist'));
  const later = Date.now() / 1000 + 60;
  utimesSync(join(checkout, 'dist'), later, later);
  const script = `import { buildWhenStale } from './scripts/lib/app-build.mjs'; await buildWhenStale();`;
  expect(run('--input-type=module', '--eval', script)).toEqual({ status: 0, output: '' });
});
