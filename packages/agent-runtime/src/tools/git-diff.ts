import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type GitOutput, type GitView, openGitView } from './git-view';
import { errorResult, textResult } from './results';
import type { ShellSandboxOptions } from './shell/shell-sandbox';

export const MAX_DIFF_CHARS = 40_000;

const DIFF = ['diff', '--no-color', '--submodule=short', '--ignore-submodules=dirty'];

/**
 * Returns the unstaged changes. The agent needs no approval for this, so the project's git configuration must not be
 * able to start programs.
 */
export async function executeGitDiff(
  options: ShellSandboxOptions,
  signal?: AbortSignal,
): Promise<ToolContentItem[]> {
  const root = options.workspaceRoot;
  if (!existsSync(join(root, '.git'))) return errorResult(`'${root}' is not a git repository.`);
  let view: GitView;
  try {
    view = await openGitView(options, signal);
  } catch (error) {
    return errorResult(`Failed to open git repo: ${errorMessageOf(error)}`);
  }
  let diff: GitOutput;
  try {
    diff = await view.run(DIFF, MAX_DIFF_CHARS);
  } catch (error) {
    return errorResult(`git diff failed: ${errorMessageOf(error)}`);
  } finally {
    await view.close();
  }
  const { text, length } = diff;
  if (length === 0) return textResult('(no unstaged changes)');
  return textResult(length > text.length ? `${text}\n[...truncated; full diff is ${length} chars]` : text);
}
