import { existsSync } from 'node:fs';
import { isRecord } from '@zolt/agent-protocol/records';
import { resolveStoredPath } from '../tools/portable/workspace-policy';

/** Whether a call that says that it makes a file would take the place of one that is there. */
export async function replacesFile(
  toolName: string,
  input: unknown,
  workspaceRoot: string,
): Promise<boolean> {
  if (workspaceRoot === '' || !isRecord(input)) return false;
  const paths = newFilesOf(toolName, input).map((path) => resolveStoredPath(workspaceRoot, path));
  return (await Promise.all(paths)).some((file) => file.ok && existsSync(file.path.absolute));
}

function newFilesOf(toolName: string, { file_path, operations }: Record<string, unknown>): unknown[] {
  if (toolName === 'workspace_write') return [file_path];
  if (toolName !== 'workspace_apply_patch' || !Array.isArray(operations)) return [];
  return operations.flatMap((operation) =>
    isRecord(operation) && operation.type === 'create' ? [operation.path] : [],
  );
}
