import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ensureBuilt } from './build-step';

let folderPath: string;

beforeAll(installNodeRunnerPlatform);
beforeEach(() => {
  folderPath = mkdtempSync(join(tmpdir(), 'zolt-build-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folderPath, { recursive: true });
});

test.each(['{', '{}', '{"scripts":{"build":" "}}'])('builds nothing for %s', async (manifest) => {
  writeFileSync(join(folderPath, 'package.json'), manifest);
  expect(await ensureBuilt({ folderPath })).toEqual({ didInstall: false, didBuild: false });
});

test('aborts a build that never finishes, with the processes that it started', async () => {
  const build =
    "node -e \"require('child_process').spawn('sleep', ['60'], {stdio: 'inherit'}); require('fs').writeFileSync('started', '')\"";
  writeFileSync(join(folderPath, 'package.json'), JSON.stringify({ scripts: { build } }));
  mkdirSync(join(folderPath, 'node_modules'));
  const stop = new AbortController();
  const built = ensureBuilt({ folderPath, signal: stop.signal });
  await vi.waitFor(() => expect(existsSync(join(folderPath, 'started'))).toBe(true));
  stop.abort(new Error('stopped'));
  await expect(built).rejects.toThrow('stopped');
});

test('installs missing packages, hides the student’s token from the build, and reports what failed', async () => {
  vi.stubEnv('ZOLT_TOKEN', 'secret');
  const build = 'node -e "console.log(12); process.exit(process.env.ZOLT_TOKEN ? 1 : 3)"';
  writeFileSync(join(folderPath, 'package.json'), JSON.stringify({ scripts: { build } }));
  const onProgress = vi.fn();
  await expect(ensureBuilt({ folderPath, onProgress })).rejects.toThrow(/^npm run build exit 3\n(.*\n)*12$/);
  expect(onProgress.mock.calls).toEqual([['install'], ['build']]);
});
