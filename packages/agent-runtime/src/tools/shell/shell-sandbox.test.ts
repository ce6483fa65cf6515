import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { checkSandboxAvailability } from '@zolt/sandbox/preparation';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startConfined } from './shell-sandbox';

test.skipIf(!checkSandboxAvailability().active)('no command reads the cookies of a browser', async () => {
  installNodeRunnerPlatform();
  const home = mkdtempSync(join(tmpdir(), 'zolt-home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  vi.stubEnv('HOME', home);
  const files = ['notes.txt', '.config/google-chrome/Default/Cookies', 'snap/firefox/common/cookies.sqlite'];
  for (const file of files) {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    writeFileSync(join(home, file), 'private');
  }
  const workspaceRoot = join(home, 'game');
  mkdirSync(workspaceRoot);
  const read = async (file: string) => {
    const { child } = await startConfined(`cat ~/'${file}'`, workspaceRoot, { workspaceRoot });
    return child.ended;
  };
  expect(await Promise.all(files.map(read))).toEqual([0, 1, 1]);
});
