import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { executeGitDiff, MAX_DIFF_CHARS } from './git-diff';

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'zolt-git-'));
});

afterEach(() => rmSync(root, { recursive: true }));

function git(...args: string[]): string {
  const author = ['-c', 'user.name=Student', '-c', 'user.email=student@example.invalid'];
  return execFileSync('git', ['-C', root, ...author, ...args], { encoding: 'utf8', stdio: 'pipe' });
}

function commit(text: string): void {
  writeFileSync(join(root, 'notes.txt'), text);
  git('add', '--all');
  git('commit', '--quiet', '--message', 'Notes');
}

it('gives the unstaged changes, and says when there are none', async () => {
  expect(await executeGitDiff(root)).toEqual([
    { type: 'error', message: `'${root}' is not a git repository.` },
  ]);

  git('init', '--quiet');
  commit('one\n');
  expect(await executeGitDiff(root)).toEqual([{ type: 'text', text: '(no unstaged changes)' }]);

  writeFileSync(join(root, 'notes.txt'), 'two\n');
  expect(await executeGitDiff(root)).toEqual([
    { type: 'text', text: expect.stringContaining('-one\n+two\n') },
  ]);

  writeFileSync(join(root, 'notes.txt'), 'x'.repeat(MAX_DIFF_CHARS));
  const fullLength = git('diff').length;
  expect(await executeGitDiff(root)).toEqual([
    {
      type: 'text',
      text: expect.stringMatching(`x\n\\[\\.\\.\\.truncated; full diff is ${fullLength} chars\\]$`),
    },
  ]);
});

it('shows nothing of a repository around the project', async () => {
  git('init', '--quiet');
  commit('one\n');
  writeFileSync(join(root, 'notes.txt'), 'two\n');
  const project = join(root, 'game');
  mkdirSync(join(project, '.git'), { recursive: true });
  expect(await executeGitDiff(project)).toEqual([
    { type: 'error', message: expect.stringMatching('^git diff failed: ') },
  ]);
});

it('runs no program that the project names', async () => {
  git('init', '--quiet');
  git('init', '--quiet', 'part');
  git('-C', 'part', 'commit', '--quiet', '--allow-empty', '--message', 'Part');
  writeFileSync(
    join(root, '.gitattributes'),
    'notes.txt filter=a=b diff=converted\nother.txt filter=own diff=outside\n',
  );
  writeFileSync(join(root, 'other.txt'), 'one\n');
  commit('one\n');

  const trace = join(root, '.git', 'ran');
  const trap = (name: string) => `echo ${name} >> '${trace}'; cat #`;
  git('config', 'core.fsmonitor', trap('fsmonitor'));
  git('config', 'diff.converted.textconv', trap('textconv'));
  git('config', 'diff.outside.command', trap('command'));
  git('config', 'filter.a=b.clean', trap('clean'));
  git('config', 'filter.own.process', trap('process'));
  git('config', 'diff.submodule', 'diff');
  writeFileSync(join(root, 'part', 'inner.txt'), 'inner\n');
  git('-C', 'part', 'add', '--all');
  git('-C', 'part', 'commit', '--quiet', '--message', 'Inner');
  git('-C', 'part', 'config', 'diff.external', trap('inner'));
  writeFileSync(join(root, 'notes.txt'), 'two\n');
  writeFileSync(join(root, 'other.txt'), 'two\n');

  const [result] = await executeGitDiff(root);
  expect(existsSync(trace)).toBe(false);
  expect(JSON.stringify(result).match(/-one\\n\+two/g)).toHaveLength(2);

  git('diff'); // the traps do work
  const sprung = new Set(readFileSync(trace, 'utf8').trim().split('\n'));
  expect([...sprung].sort()).toEqual(['clean', 'command', 'fsmonitor', 'inner', 'process', 'textconv']);
});
