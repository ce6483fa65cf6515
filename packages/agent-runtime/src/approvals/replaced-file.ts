import { existsSync } from 'node:fs';
import { isRecord } from '@zolt/agent-protocol/records';
import { readProjectText } from '../project/project-text';
import { resolveStoredPath } from '../tools/portable/workspace-policy';

/** Whether a tool call that should create a file would replace an existing one. */
export async function replacesFile(
  toolName: string,
  input: unknown,
  workspaceRoot: string,
): Promise<boolean> {
  if (workspaceRoot === '' || !isRecord(input)) return false;
  const paths = newFilesOf(toolName, input).map((path) => resolveStoredPath(workspaceRoot, path));
  return (await Promise.all(paths)).some((file) => file.ok && existsSync(file.path.absolute));
}

/** Returns the current texts of all files that a patch creates, replaces or deletes, as one string to compare later. */
export async function readPatchedFiles(
  toolName: string,
  input: unknown,
  workspaceRoot = '',
): Promise<string> {
  if (workspaceRoot === '' || !isRecord(input)) return '';
  const paths = patchedBy(toolName, input, ['create', 'replace', 'delete']);
  const files = await Promise.all(paths.map((path) => resolveStoredPath(workspaceRoot, path)));
  const texts = files.map((file) => (file.ok ? readProjectText(workspaceRoot, file.path.relative) : null));
  return JSON.stringify(texts);
}

function newFilesOf(toolName: string, input: Record<string, unknown>): unknown[] {
  return toolName === 'workspace_write' ? [input.file_path] : patchedBy(toolName, input, ['create']);
}

function patchedBy(
  toolName: string,
  { operations }: Record<string, unknown>,
  types: readonly unknown[],
): unknown[] {
  if (toolName !== 'workspace_apply_patch' || !Array.isArray(operations)) return [];
  return operations.flatMap((operation) =>
    isRecord(operation) && types.includes(operation.type) ? [operation.path] : [],
  );
}
