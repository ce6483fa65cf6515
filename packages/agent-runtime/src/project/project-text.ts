import { resolveWithinWorkspace } from '../tools/portable/workspace-policy';
import { decodeText, projectFiles } from './project-files';

const MAX_SHOWN_BYTES = 4 * 1024 * 1024;

/** The text of a project's file as it is now; null when there is none that may be shown. */
export function readProjectText(workspaceRoot: string, path: string): string | null {
  const file = workspaceRoot === '' ? undefined : resolveWithinWorkspace(workspaceRoot, path);
  if (!file?.ok) return null;
  try {
    return decodeText(projectFiles(workspaceRoot).readNow(file.path.absolute, MAX_SHOWN_BYTES));
  } catch {
    return null; // a file that is still to be written, or nothing that the agent may write
  }
}
