import { readFileSync } from 'node:fs';
import { resolveWithinWorkspace } from '@zolt/agent-runtime/tools/portable/workspace-policy';

/** The text of a file of the open project; null when there is none that may be shown. */
export function readProjectFile(workspaceRoot: string, path: string): string | null {
  const file = workspaceRoot === '' ? undefined : resolveWithinWorkspace(workspaceRoot, path);
  if (!file?.ok) return null;
  try {
    return readFileSync(file.path.absolute, 'utf8');
  } catch {
    return null; // a file that is still to be written
  }
}
