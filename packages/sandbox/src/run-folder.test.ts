import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { getRunFolder } from './run-folder';

let base: string;

beforeAll(() => {
  base = mkdtempSync(join(tmpdir(), 'zolt-temp-'));
  vi.stubEnv('TMPDIR', base);
});
afterAll(() => void execFileSync('rm', ['-rf', base]));

test('the app exits without an error, even if a command has left folders too deep to delete', () => {
  const onExit = vi.spyOn(process, 'once');
  const { forCommands } = getRunFolder();
  const nest = 'name=$(printf %0250d 0); for i in $(seq 20); do mkdir $name && cd -P $name; done';
  execFileSync('bash', ['-c', nest], { cwd: forCommands });

  const endings = onExit.mock.calls.filter(([event]) => String(event) === 'exit');
  expect(endings).toHaveLength(1);
  for (const [, removeFolder] of endings) removeFolder();
});

test('creates the folder for commands again if the system has deleted it', () => {
  execFileSync('rm', ['-rf', getRunFolder().path]);
  expect(existsSync(getRunFolder().forCommands)).toBe(true);
});
