import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { canConfine } from '@zolt/sandbox/testing/can-confine';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { executeGitDiff, MAX_DIFF_CHARS } from './git-diff';

let root: string;

beforeEach(() => {
  installNodeRunnerPlatform();
  root = mkdtempSync(join(tmpdir(), 'zolt-git-'));
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

const gitDiff = (workspaceRoot: string, signal?: AbortSignal) => executeGitDiff({ workspaceRoot }, signal);

function git(...args: string[]): string {
  const author = ['-c', 'user.name=Student', '-c', 'user.email=student@example.invalid'];
  return execFileSync('git', ['-C', root, ...author, ...args], { encoding: 'utf8', stdio: 'pipe' });
}

function commit(text: string): void {
  writeFileSync(join(root, 'notes.txt'), text);
  git('add', '--all');
  git('commit', '--quiet', '--message', 'Notes');
}

it('returns the unstaged changes, or a note that there are none', async () => {
  expect(await gitDiff(root)).toEqual([{ type: 'error', message: `'${root}' is not a git repository.` }]);

  const nothing = [{ type: 'text', text: '(no unstaged changes)' }];
  git('init', '--quiet');
  expect(await gitDiff(root)).toEqual(nothing);
  commit('one\n');
  expect(await gitDiff(root)).toEqual(nothing);

  writeFileSync(join(root, 'notes.txt'), 'two\n');
  expect(await gitDiff(root)).toEqual([{ type: 'text', text: expect.stringContaining('-one\n+two\n') }]);

  writeFileSync(join(root, 'notes.txt'), 'x'.repeat(MAX_DIFF_CHARS));
  const fullLength = git('diff').length;
  expect(await gitDiff(root)).toEqual([
    {
      type: 'text',
      text: expect.stringMatching(`x\n\\[\\.\\.\\.truncated; full diff is ${fullLength} chars\\]$`),
    },
  ]);
});

it('works with a git program that is installed in the home folder', async () => {
  git('init', '--quiet');
  commit('one\n');
  const home = mkdtempSync(join(tmpdir(), 'zolt-home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const program = execFileSync('which', ['git'], { encoding: 'utf8' }).trim();
  const script = `#!/bin/sh\ncase "$*" in *diff*) echo from home;; esac\nexec ${program} "$@"\n`;
  writeFileSync(join(home, 'git'), script, { mode: 0o755 });
  vi.stubEnv('HOME', home);
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`);
  expect(await gitDiff(root)).toEqual([{ type: 'text', text: 'from home\n' }]);
});

it('hides files that the agent may not read, but names changed pictures', async () => {
  git('init', '--quiet');
  writeFileSync(join(root, '.env'), 'KEY=one');
  writeFileSync(join(root, 'cat.png'), '\0one');
  commit('one\n');
  writeFileSync(join(root, '.env'), 'KEY=two');
  writeFileSync(join(root, 'cat.png'), '\0two');
  writeFileSync(join(root, 'notes.txt'), 'two\n');
  const [answer] = await gitDiff(root);
  expect(answer).toMatchObject({ text: expect.stringMatching(/cat\.png differ.*\+two/s) });
  expect(answer).toMatchObject({ text: expect.not.stringContaining('KEY') });
});

it('does not use a repository around the project', async () => {
  git('init', '--quiet');
  commit('one\n');
  writeFileSync(join(root, 'notes.txt'), 'two\n');
  const project = join(root, 'game');
  mkdirSync(join(project, '.git'), { recursive: true });
  expect(await gitDiff(project)).toEqual([
    { type: 'error', message: expect.stringMatching('^Failed to open git repo: ') },
  ]);
});

describe('a malicious project', () => {
  let project: string;
  beforeEach(() => {
    git('init', '--quiet');
    commit('one\n');
    project = join(root, 'project');
    writeFileSync(join(root, 'key.txt'), 'private\n');
    git('init', '--quiet', 'project');
    writeFileSync(join(project, 'key.txt'), 'mine\n');
    mkdirSync(join(project, 'in'));
    writeFileSync(join(project, 'in', 'key.txt'), 'mine\n');
    writeFileSync(join(project, '.gitattributes'), '');
    git('-C', 'project', 'add', '--all');
  });

  const repository = () => join(project, '.git');
  it.each<[string, () => void, RegExp]>([
    [
      'names its parent as the working tree',
      () => git('-C', 'project', 'config', 'core.worktree', root),
      /^\(no/,
    ],
    [
      'is a file that names another repository',
      () => {
        rmSync(repository(), { recursive: true });
        writeFileSync(repository(), `gitdir: ${join(root, '.git')}`);
      },
      /^Failed to open git repo: '\.git' names a repository elsewhere$/,
    ],
    [
      'links to the objects of another repository',
      () => {
        renameSync(join(repository(), 'objects'), join(repository(), 'aside'));
        symlinkSync(join(root, '.git', 'objects'), join(repository(), 'objects'));
      },
      /^Failed to open git repo: .*outside/,
    ],
    [
      'names a file outside in its index',
      () => {
        const index = join(repository(), 'index');
        const bytes = readFileSync(index, 'latin1').replace('in/key.txt', '../key.txt');
        writeFileSync(index, bytes, 'latin1');
      },
      /^Failed to open git repo: its index names '\.\.\/key\.txt'$/,
    ],
    [
      'has a named pipe instead of a configuration file',
      () => {
        rmSync(join(repository(), 'config'));
        execFileSync('mkfifo', [join(repository(), 'config')]);
      },
      /^Failed to open git repo: it is not a regular file$/,
    ],
  ])('reveals no private file when its repository %s', async (_, harm, expected) => {
    harm();
    const [result] = await gitDiff(project);
    const answer = result?.type === 'text' ? result.text : result?.type === 'error' && result.message;
    expect(answer).toMatch(expected);
  });

  it.skipIf(!canConfine)(
    'reveals no file of the home folder when a link replaces a folder during the diff',
    async () => {
      vi.stubEnv('HOME', root);
      const folder = join(project, 'in');
      writeFileSync(join(folder, 'key.txt'), 'changed\n');
      execFileSync('mkfifo', [join(folder, '.gitattributes')]);
      const result = gitDiff(project);
      const pipe = await open(join(folder, '.gitattributes'), 'w'); // waits until git is about to read the changed file
      renameSync(folder, join(project, 'aside'));
      symlinkSync(root, folder);
      await pipe.close();
      expect(await result).toEqual([{ type: 'error', message: expect.stringContaining('in/key.txt') }]);
    },
  );

  it('cannot make git hang: the diff stops when it is cancelled, or after 30 s', async () => {
    rmSync(join(project, '.gitattributes'));
    execFileSync('mkfifo', [join(project, '.gitattributes')]);
    writeFileSync(join(project, 'key.txt'), 'new\n');
    const turn = new AbortController();
    const failure = (reason: string) => [{ type: 'error', message: `git diff failed: ${reason}` }];
    const cancelled = gitDiff(project, turn.signal);
    const pipe = await open(join(project, '.gitattributes'), 'w'); // waits until git starts to read
    turn.abort();
    expect(await cancelled).toEqual(failure('the turn was cancelled'));

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const result = gitDiff(project);
    const passing = setInterval(() => vi.advanceTimersByTime(1_000), 20);
    expect(await result).toEqual(failure('git took too long'));
    clearInterval(passing);
    await pipe.close();
    vi.useRealTimers();
  });
});

it("runs no program from the project's git configuration", async () => {
  git('init', '--quiet');
  git('init', '--quiet', 'part');
  git('-C', 'part', 'commit', '--quiet', '--allow-empty', '--message', 'Part');
  writeFileSync(
    join(root, '.gitattributes'),
    'notes.txt filter=a=b diff=converted\nother.txt filter=own diff=outside\nthird.txt filter=\n',
  );
  writeFileSync(join(root, 'other.txt'), 'one\n');
  writeFileSync(join(root, 'third.txt'), 'one\n');
  commit('one\n');

  const trace = join(root, '.git', 'ran');
  const trap = (name: string) => `echo ${name} >> '${trace}'; cat #`;
  git('config', 'core.fsmonitor', trap('fsmonitor'));
  git('config', 'diff.converted.textconv', trap('textconv'));
  git('config', 'diff.outside.command', trap('command'));
  git('config', 'filter.a=b.clean', trap('clean'));
  git('config', 'filter.own.process', trap('process'));
  appendFileSync(join(root, '.git', 'config'), `[filter ""]\n\tclean = "${trap('nameless')}"\n`);
  git('config', 'diff.submodule', 'diff');
  writeFileSync(join(root, 'part', 'inner.txt'), 'inner\n');
  git('-C', 'part', 'add', '--all');
  git('-C', 'part', 'commit', '--quiet', '--message', 'Inner');
  git('-C', 'part', 'config', 'diff.external', trap('inner'));
  writeFileSync(join(root, 'notes.txt'), 'two\n');
  writeFileSync(join(root, 'other.txt'), 'two\n');
  writeFileSync(join(root, 'third.txt'), 'two\n');

  const [result] = await gitDiff(root);
  expect(existsSync(trace)).toBe(false);
  expect(JSON.stringify(result).match(/-one\\n\+two/g)).toHaveLength(3);

  git('diff'); // without the protection, git runs every trap
  const sprung = new Set(readFileSync(trace, 'utf8').trim().split('\n'));
  expect([...sprung].sort()).toEqual([
    'clean',
    'command',
    'fsmonitor',
    'inner',
    'nameless',
    'process',
    'textconv',
  ]);
});
