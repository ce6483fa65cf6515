import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { buildSystemPrompt, describeEnvironment } from './system-prompt';

test('the prompt is Korean and names the answer language only when that is English', () => {
  const options = { toolNames: ['workspace_read_file'], workspaceRoot: '/home/mina/game' };
  const korean = buildSystemPrompt({ ...options, responseLocale: 'ko', skills: [] });
  expect(korean).toContain('/home/mina/game');
  expect(korean).not.toContain('[스킬]');
  expect(buildSystemPrompt({ ...options, responseLocale: 'en' })).toBe(
    `${korean}\n\n# Response language\nAlways respond to the user in English, regardless of the language of these instructions or of the user's message, unless the user explicitly asks for another language. Keep code, file paths, identifiers, and command names unchanged.`,
  );

  const projectMemory = 'The game is about a cat.';
  const skills = [{ name: 'pixel-art', description: 'Draws.' }];
  const complete = buildSystemPrompt({ ...options, responseLocale: 'ko', skills, projectMemory });
  expect(complete).toContain('- pixel-art: Draws.');
  expect(complete).toContain(projectMemory);
});

describe('the environment', () => {
  const machine = { os: process.platform, arch: process.arch };
  let root: string;
  beforeEach(async () => {
    installNodeRunnerPlatform();
    root = await mkdtemp(join(tmpdir(), 'zolt-environment-'));
  });
  afterEach(() => rm(root, { recursive: true }));

  test.each([
    ['on a branch', 'ref: refs/heads/feature/login\n', { gitBranch: 'feature/login' }],
    ['detached', '3f786850e387550fdab836ed7e6dc881de23001b\n', {}],
  ])('names the git working tree around the folder, %s', async (_, head, branch) => {
    const folder = join(root, 'a/b/c');
    await mkdir(folder, { recursive: true });
    await mkdir(join(root, '.git'));
    await writeFile(join(root, '.git/HEAD'), head);
    expect(await describeEnvironment(folder)).toEqual({ ...machine, isGitRepo: true, ...branch });
  });

  test('does not wait for input if `.git/HEAD` is a pipe', async () => {
    await mkdir(join(root, '.git'));
    execFileSync('mkfifo', [join(root, '.git/HEAD')]);
    expect(await describeEnvironment(root)).toEqual({ ...machine, isGitRepo: true });
  });

  test('recognizes a linked working tree, and searches at most twelve folders', async () => {
    await writeFile(join(root, '.git'), 'gitdir: /elsewhere');
    const eleventh = join(root, ...Array(11).fill('d'));
    expect(await describeEnvironment(eleventh)).toEqual({ ...machine, isGitRepo: true });
    expect(await describeEnvironment(join(eleventh, 'd'))).toEqual({ ...machine, isGitRepo: false });
  });
});
