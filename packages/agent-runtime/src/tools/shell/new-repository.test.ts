import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { checkSandboxAvailability } from '@zolt/sandbox/preparation';
import { afterEach, beforeEach, expect, it, test } from 'vitest';
import { disarmLeftRepository, watchForRepository } from './new-repository';
import { startConfined } from './shell-sandbox';

let base: string;
let root: string;

beforeEach(() => {
  installNodeRunnerPlatform();
  base = mkdtempSync(join(tmpdir(), 'zolt-repository-'));
  root = join(base, 'game');
  mkdirSync(join(root, '.zolt'), { recursive: true });
});
afterEach(() => rmSync(base, { recursive: true }));

const put = (path: string, text: string) => {
  mkdirSync(join(base, path, '..'), { recursive: true });
  writeFileSync(join(base, path), text);
};

test.skipIf(!checkSandboxAvailability().active)(
  'a new repository starts no program of the command that made it',
  async () => {
    const command = [
      'git init -q',
      'git config user.name "Kim Minji"',
      'git remote add origin https://a.example/game.git',
      'git config core.fsmonitor "touch ran"',
      'git config alias.st "!touch ran"',
      'git config core.hooksPath hooks',
      'echo "[core] sshCommand = touch ran" >> .git/config',
      'printf "#!/bin/sh\\ntouch ran\\n" > .git/hooks/pre-commit',
      'chmod +x .git/hooks/pre-commit',
    ];
    const { child } = await startConfined(command.join(' && '), root, { workspaceRoot: root });
    expect(await child.ended).toBe(0);
    expect(readdirSync(join(root, '.git/hooks'))).toEqual([]);
    const settings = readFileSync(join(root, '.git/config'), 'utf8');
    expect(settings).toMatch(/^\[core\]\n\trepositoryformatversion = 0\n/);
    expect(settings).toContain(
      '[user]\n\tname = Kim Minji\n[remote "origin"]\n\turl = https://a.example/game.git\n',
    );
    expect(settings).not.toMatch(/touch|hooksPath/);
    expect(readdirSync(join(root, '.zolt'))).toEqual(['.gitignore']);
  },
);

test.skipIf(!checkSandboxAvailability().active)(
  'a repository in a folder of the project starts no program either, whether it is new or was there before',
  async () => {
    for (const name of ['old', 'new']) {
      const arm = `mkdir -p ${name} && cd ${name} && git init -q && git config core.fsmonitor "touch ran"`;
      if (name === 'old') execFileSync('git', ['init', '-q', join(root, name)]);
      const { child } = await startConfined(arm, root, { workspaceRoot: root });
      await child.ended;
      const settings = readFileSync(join(root, name, '.git/config'), 'utf8');
      expect(settings).toContain('repositoryformatversion');
      expect(settings).not.toContain('touch');
    }
  },
);

it('leaves a repository alone that was there before, and one that it only leads to', async () => {
  put('elsewhere/hooks/pre-commit', 'own');
  const settle = await watchForRepository(root);
  symlinkSync(join(base, 'elsewhere'), join(root, '.git'));
  await settle();
  expect(existsSync(join(root, '.git'))).toBe(false);
  expect(existsSync(join(base, 'elsewhere/hooks/pre-commit'))).toBe(true);

  put('game/.git/hooks/pre-commit', 'own');
  await (await watchForRepository(root))();
  await disarmLeftRepository(root);
  expect(existsSync(join(root, '.git/hooks/pre-commit'))).toBe(true);
});

it('disarms what a command has made before the app was killed', async () => {
  put('game/.zolt/repositories', '[]');
  put('game/.git/hooks/pre-commit', 'touch ran');
  put('game/.git/config', '[core]\n\tfsmonitor = touch ran\n');
  await disarmLeftRepository(root);
  expect(readdirSync(join(root, '.git/hooks'))).toEqual([]);
  expect(readFileSync(join(root, '.git/config'), 'utf8')).not.toContain('touch');
  expect(readdirSync(join(root, '.zolt'))).toEqual([]);
});
