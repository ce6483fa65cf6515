import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import {
  applyHunkOperation,
  applyWorkspacePatch,
  type HunkOperationOutcome,
  MAX_EDITED_BYTES,
  type PatchOperation,
  type PatchPolicy,
  type PatchProposal,
} from '@zolt/runner-core/tools/workspace-patch';
import { projectFiles } from '../../project/project-files';
import { errorResult, textResult } from '../results';
import { escapeRegex } from './patterns';
import { checkWritePath, isDeniedRelativePath } from './workspace-policy';

export interface WriteInput {
  file_path: string;
  content: string;
}

export interface EditInput {
  file_path: string;
  old_string: string;
  new_string: string;
  replace_all?: boolean;
}

export const MAX_WRITE_BYTES = 512 * 1024;

export const desktopPolicy: PatchPolicy = { isDeniedRelativePath };

/** Keeps a byte order mark in the text. Otherwise, editing a file would remove the mark. */
const strictUtf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

export async function executeWorkspaceWrite(input: unknown, root: string): Promise<ToolContentItem[]> {
  const { file_path, content } = input as WriteInput;
  const target = await checkWritePath(root, file_path);
  if (!target.ok) return errorResult(target.reason);
  const size = new TextEncoder().encode(content).length;
  if (size > MAX_WRITE_BYTES) {
    return errorResult(`Refusing write: content is ${size} bytes, max ${MAX_WRITE_BYTES}.`);
  }

  const { absolute, relative } = target.path;
  try {
    await projectFiles(root).replace(absolute, content);
  } catch (error) {
    return errorResult(`Failed to write '${relative}': ${errorMessageOf(error)}`);
  }
  return textResult(`Wrote ${size} bytes (${content.split('\n').length} lines) to '${relative}'.`);
}

export async function executeWorkspaceEdit(input: unknown, root: string): Promise<ToolContentItem[]> {
  const { file_path, old_string, new_string, replace_all = false } = input as EditInput;
  const target = await checkWritePath(root, file_path);
  if (!target.ok) return errorResult(target.reason);

  const { absolute, relative } = target.path;
  const files = projectFiles(root);
  let text: string;
  try {
    // Throws if the file is not UTF-8. Writing it back as UTF-8 would destroy its non-English letters.
    text = strictUtf8.decode(await files.read(absolute, MAX_EDITED_BYTES));
  } catch (error) {
    return errorResult(`Failed to read '${relative}': ${errorMessageOf(error)}`);
  }

  if (old_string === new_string) {
    return errorResult('old_string and new_string are identical; nothing to do.');
  }
  const wanted = anyLineEndPattern(old_string);
  const first = text.search(wanted);
  if (first === -1) {
    return errorResult(
      `old_string was not found in '${relative}'. Re-read the file with workspace_read_file and try again with the exact text.`,
    );
  }
  // The next search must not start inside `\r\n`, or it would find the same match again.
  const next = first + (text.startsWith('\r\n', first) ? 2 : 1);
  if (!replace_all && wanted.test(text.slice(next))) {
    return errorResult(
      `old_string matches multiple locations in '${relative}'. Either widen old_string to a unique match or pass replace_all: true.`,
    );
  }

  const pieces = text.split(wanted);
  const lineEnd = /\r?\n/.exec(text)?.[0];
  const replacement = lineEnd ? new_string.replace(/\r?\n/g, lineEnd) : new_string;
  try {
    await files.replace(absolute, pieces.join(replacement));
  } catch (error) {
    return errorResult(`Failed to write '${relative}': ${errorMessageOf(error)}`);
  }
  const count = pieces.length - 1;
  return textResult(`Applied ${count} replacement${count === 1 ? '' : 's'} in '${relative}'.`);
}

/** Matches the text with any line endings: files from Windows have `\r\n`, while models write `\n`. */
function anyLineEndPattern(text: string): RegExp {
  return new RegExp(text.split(/\r?\n/).map(escapeRegex).join('\\r?\\n'));
}

/**
 * Creates, replaces and deletes files first, then changes lines. If an operation fails, the earlier ones are not
 * undone.
 */
export async function executeWorkspaceApplyPatch(
  toolUseId: string,
  input: unknown,
  root: string,
): Promise<ToolContentItem[]> {
  const { operations: named, ...description } = input as Omit<PatchProposal, 'id'>;
  const operations: PatchOperation[] = [];
  const realPaths = new Map<string, string>();
  for (const operation of named) {
    const target = await checkWritePath(root, operation.path);
    if (!target.ok) {
      return errorResult(
        target.refused === 'real_path' ? `${operation.path}: ${target.reason}` : target.reason,
      );
    }
    operations.push({ ...operation, path: target.path.relative });
    realPaths.set(target.path.relative, target.real);
  }

  const isHunkOperation = ({ type }: PatchOperation) => type === 'patch_hunks';
  /**
   * Whether the operation deletes the old name of a file that only changes its letter case, such as `Game.js` to
   * `game.js`. The deletion must run first: on Windows and macOS, both names usually mean the same file.
   */
  const isOldName = ({ type, path }: PatchOperation) =>
    type === 'delete' &&
    operations.some((other) => other.path !== path && realPaths.get(other.path) === realPaths.get(path));
  const wholeFiles = operations
    .filter((operation) => !isHunkOperation(operation))
    .sort((a, b) => Number(isOldName(b)) - Number(isOldName(a)));
  const lines: string[] = [];
  let failed = false;
  if (wholeFiles.length > 0) {
    const proposal = { ...description, id: toolUseId, operations: wholeFiles };
    try {
      const { files } = await applyWorkspacePatch(root, proposal, desktopPolicy);
      lines.push(`Applied ${wholeFiles.length} operation(s) to: ${files.join(', ')}`);
    } catch (error) {
      lines.push(`Patch apply failed: ${errorMessageOf(error)}`);
      failed = true;
    }
  }
  for (const operation of joinHunks(operations.filter(isHunkOperation))) {
    try {
      const outcome = await applyHunkOperation(root, operation, { autoApprove: true }, desktopPolicy);
      lines.push(formatHunkOutcome(outcome));
      failed ||= outcome.failed;
    } catch (error) {
      lines.push(`Hunk patch failed for ${operation.path}: ${errorMessageOf(error)}`);
      failed = true;
    }
  }
  const text = lines.join('\n');
  return failed ? errorResult(text) : textResult(text);
}

export function formatHunkOutcome(outcome: HunkOperationOutcome): string {
  const { path, appliedCount, totalHunks, conflictedCount, baseHashMismatch } = outcome;
  const notes = [
    ...(conflictedCount > 0 ? [`${conflictedCount} conflicted`] : []),
    ...(baseHashMismatch ? ['baseHash mismatch — re-read the file and retry'] : []),
  ];
  const head = `${path}: applied ${appliedCount}/${totalHunks} hunk(s)`;
  return notes.length > 0 ? `${head} (${notes.join(', ')})` : head;
}

/** Merges all operations on the same file, because their line numbers refer to the file before the first change. */
function joinHunks(operations: readonly PatchOperation[]): PatchOperation[] {
  const joined: PatchOperation[] = [];
  for (const operation of operations) {
    const earlier = joined.find(({ path }) => path === operation.path);
    if (earlier?.hunks && operation.hunks) earlier.hunks = [...earlier.hunks, ...operation.hunks];
    else joined.push({ ...operation });
  }
  return joined;
}
