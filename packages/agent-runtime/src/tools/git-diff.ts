import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { errorResult, textResult } from './results';

export const MAX_DIFF_CHARS = 40_000;
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

// The student is not asked before a diff, yet a project's own configuration can name programs for git to run:
// file watchers, hooks, diff drivers, filters, ways to fetch missing objects. None of them may run here.
const SAFE_CONFIG = ['--no-optional-locks', '-c', 'core.fsmonitor=false', '-c', 'core.hooksPath=/dev/null'];
const SAFE_DIFF = [
  'diff',
  '--no-ext-diff',
  '--no-textconv',
  '--no-color',
  '--submodule=short',
  '--ignore-submodules=dirty',
];
const EMPTY_VALUE = 'ZOLT_GIT_EMPTY_VALUE';
const SAFE_ENVIRONMENT = { GIT_ALLOW_PROTOCOL: 'none', [EMPTY_VALUE]: '' };

const runFile = promisify(execFile);

/** Gives the changes that are not staged. */
export async function executeGitDiff(root: string): Promise<ToolContentItem[]> {
  if (!existsSync(join(root, '.git'))) return errorResult(`'${root}' is not a git repository.`);
  let filters: string[];
  try {
    filters = await listFilters(root);
  } catch (error) {
    return errorResult(`Failed to open git repo: ${errorMessageOf(error)}`);
  }
  let diff: string;
  try {
    diff = await runGit(root, [...SAFE_CONFIG, ...filters.flatMap(switchFilterOff), ...SAFE_DIFF]);
  } catch (error) {
    return errorResult(`git diff failed: ${errorMessageOf(error)}`);
  }
  if (diff === '') return textResult('(no unstaged changes)');
  if (diff.length <= MAX_DIFF_CHARS) return textResult(diff);
  const cut = diff.slice(0, MAX_DIFF_CHARS);
  return textResult(`${cut}\n[...truncated; full diff is ${diff.length} chars]`);
}

/** The names of all filters that are configured for the project, for the user or for the machine. */
async function listFilters(root: string): Promise<string[]> {
  try {
    const keys = await runGit(root, ['config', '--null', '--name-only', '--get-regexp', '^filter\\..*\\.']);
    const names = keys.split('\0').map((key) => key.slice('filter.'.length, key.lastIndexOf('.')));
    return [...new Set(names.filter((name) => name !== ''))];
  } catch (error) {
    if ((error as { code?: unknown }).code === 1) return []; // git's way to say that there are none
    throw error;
  }
}

/** Not through "-c", which a filter name with an equals sign would escape. */
function switchFilterOff(name: string): string[] {
  return ['clean', 'process', 'required'].map((key) => `--config-env=filter.${name}.${key}=${EMPTY_VALUE}`);
}

async function runGit(root: string, args: string[]): Promise<string> {
  // Past a damaged ".git", git would go on to a repository around the project and show its files.
  const env = { ...process.env, ...SAFE_ENVIRONMENT, GIT_CEILING_DIRECTORIES: dirname(root) };
  // "-C" in place of a working folder: Windows would look for the program in that folder first.
  const { stdout } = await runFile('git', ['-C', root, ...args], {
    env,
    maxBuffer: MAX_OUTPUT_BYTES,
    windowsHide: true,
  });
  return stdout;
}
