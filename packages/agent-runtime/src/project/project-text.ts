import { resolveWithinWorkspace } from '../tools/portable/workspace-policy';
import { decodeText, projectFiles } from './project-files';

const MAX_SHOWN_BYTES = 4 * 1024 * 1024;

/** Returns the current text of a project file, or null if the file is missing or must not be shown. */
export function readProjectText(workspaceRoot: string, path: string): string | null {
  const file = workspaceRoot === '' ? undefined : resolveWithinWorkspace(workspaceRoot, path);
  if (!file?.ok) return null;
  try {
    return decodeText(projectFiles(workspaceRoot).readNow(file.path.absolute, MAX_SHOWN_BYTES));
  } catch {
    return null; // the file does not exist yet, or the agent has no access to it
  }
}
