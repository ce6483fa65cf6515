import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { canConfine } from '@zolt/sandbox/testing/can-confine';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { RunningCommand } from './command-process';
import { startConfined, startConfinedProgram } from './shell-sandbox';

const confined = test.skipIf(!canConfine);
beforeEach(installNodeRunnerPlatform);

confined("commands cannot delete the course's hidden files", async () => {
  const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-game-'));
  onTestFinished(() => rmSync(workspaceRoot, { recursive: true }));
  const tidyUp = async () => {
    const { child } = await startConfined('rm -rf .history .zolt-template old.txt; ls -A', workspaceRoot, {
      workspaceRoot,
    });
    await child.ended;
    return readdirSync(workspaceRoot).sort();
  };
  expect(await tidyUp(), 'nothing takes the place of what is not there yet').toEqual(['.zolt']);
  mkdirSync(join(workspaceRoot, '.history'));
  for (const file of ['.history/index.html', '.zolt-template', 'old.txt']) {
    writeFileSync(join(workspaceRoot, file), '');
  }
  expect(await tidyUp()).toEqual(['.history', '.zolt', '.zolt-template']);
  expect(readdirSync(join(workspaceRoot, '.history'))).toEqual(['index.html']);
});

confined('neither files that a command creates nor a later failure disables the sandbox', async () => {
  const base = mkdtempSync(join(tmpdir(), 'zolt-game-'));
  onTestFinished(() => rmSync(base, { recursive: true }));
  const workspaceRoot = join(base, 'game');
  mkdirSync(workspaceRoot);
  const run = async (command: string, userDataDir: string) => {
    const { child } = await startConfined(command, workspaceRoot, { workspaceRoot, userDataDir });
    return child.ended;
  };
  await run("mkdir 'x[1]' && ln -s 'x[1]' .history && ln -s .zolt-template .zolt-template", '');
  expect(await run('touch ../outside', '')).toBe(1);
  expect(await run('touch inside', base)).toBe(0);
  onTestFinished(() => void vi.stubEnv('ZOLT_SANDBOX', undefined));
  vi.stubEnv('ZOLT_SANDBOX', '0');
  await expect(run('touch ../outside', join(base, 'other'))).rejects.toThrow('Start the app again.');
  expect(readdirSync(base)).toEqual(['game']);
});

confined("commands cannot read or change the student's sign-in data", async () => {
  const home = mkdtempSync(join(tmpdir(), 'zolt-home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  vi.stubEnv('HOME', home);
  const files = [
    'notes.txt',
    '.config/editor/settings.json',
    '.cache/puppeteer/chrome',
    '.cache/gitstatus/gitstatusd-linux-x86_64', // readable but not writable, because new terminals may run it
    '.config/google-chrome/Default/Cookies',
    '.cache/google-chrome/Default/Cache/script',
    '.cache/Zolt/browser/Default/Code Cache/js/script',
    'snap/firefox/common/cookies.sqlite',
    '.thunderbird/profile/logins.json',
    '.local/share/TelegramDesktop/tdata/key_datas',
    '.minecraft/launcher_accounts.json',
    '.config/git/credentials',
    '.config/Messenger/Cookies',
    '.config/Messenger/Local Storage/leveldb/000003.log',
    '.config/browser/Default/Cookies',
    '.config/browser/Default/Local Storage/leveldb/000003.log',
    'snap/messenger/current/.config/Messenger/Local Storage/leveldb/000003.log',
    '.var/app/org.example.Messenger/config/Messenger/Local Storage/leveldb/000003.log',
  ];
  for (const file of files) {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    writeFileSync(join(home, file), 'private');
  }
  // A folder name with brackets must not disable the sandbox.
  mkdirSync(join(home, '.config/Game [beta]/Local Storage'), { recursive: true });
  const workspaceRoot = join(home, 'game');
  mkdirSync(workspaceRoot);
  const read = async (file: string) => {
    const command = `cat ~/'${file}'; code=$?; echo changed > ~/'${file}'; exit $code`;
    const { child } = await startConfined(command, workspaceRoot, { workspaceRoot });
    return child.ended;
  };
  expect(await Promise.all(files.map(read))).toEqual([0, 0, 0, 0, ...files.slice(4).map(() => 1)]);
  const changed = files.filter((file) => readFileSync(join(home, file), 'utf8') !== 'private');
  expect(changed).toEqual(['.cache/puppeteer/chrome']);
});

confined('a check also runs when Node or the app is installed in the home folder', async () => {
  const home = mkdtempSync(join(tmpdir(), 'zolt-home-'));
  const { execPath } = process;
  onTestFinished(() => {
    process.execPath = execPath;
    rmSync(home, { recursive: true });
  });
  process.execPath = join(home, '.nvm/bin/node');
  const workspaceRoot = join(home, 'game');
  for (const folder of [dirname(process.execPath), workspaceRoot]) mkdirSync(folder, { recursive: true });
  copyFileSync('/bin/sh', process.execPath);
  for (const place of [home, process.cwd()]) {
    vi.stubEnv('HOME', place);
    const check = await startConfinedProgram([process.execPath, '-c', 'exit 7'], { workspaceRoot });
    expect(await check.ended).toBe(7);
  }
});

test("on Windows, only the agent's commands run in PowerShell, which receives them unchanged", async () => {
  installNodeRunnerPlatform();
  const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-windows-'));
  const { platform } = process;
  onTestFinished(() => {
    Object.defineProperty(process, 'platform', { value: platform });
    rmSync(workspaceRoot, { recursive: true });
  });
  const powerShellFolder = 'System32/WindowsPowerShell/v1.0';
  mkdirSync(join(workspaceRoot, powerShellFolder), { recursive: true });
  for (const shell of [`${powerShellFolder}/powershell.exe`, 'cmd.exe']) {
    const tellLastArgument = '#!/bin/sh\nfor last; do :; done\nprintf %s "$last"\n';
    writeFileSync(join(workspaceRoot, shell), tellLastArgument, { mode: 0o755 });
  }
  vi.stubEnv('SystemRoot', workspaceRoot);
  vi.stubEnv('PATH', `${workspaceRoot}:${process.env.PATH}`);
  vi.stubEnv('ZOLT_SANDBOX', '0');
  Object.defineProperty(process, 'platform', { value: 'win32' });

  const outputOf = async (child: RunningCommand) => {
    let output = '';
    child.onOutput((_stream, text) => {
      output += text;
    });
    await child.ended;
    return output;
  };
  const run = async (command: string, isByAgent: boolean) =>
    outputOf((await startConfined(command, workspaceRoot, { workspaceRoot, isByAgent })).child);
  const command = `Write-Output "'한글'" # done`;
  const script = Buffer.from(await run(command, true), 'base64')
    .toString('utf16le')
    .split('\n');
  expect(script.indexOf(command)).toBeGreaterThan(0);
  expect(script.at(-1)).toContain('exit $LASTEXITCODE');
  expect(await run('echo npm', false)).toBe('"echo npm"');
  const check = await startConfinedProgram(['npx', 'vitest'], { workspaceRoot });
  expect(await outputOf(check)).toBe('"npx vitest"');
});
