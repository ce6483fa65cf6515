import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import {
  assertRealPathInside,
  resolveWithinWorkspace,
} from '@zolt/agent-runtime/tools/portable/workspace-policy';
import type { DesktopShell } from '@zolt/desktop-shell/shell';

/** Shows a path of the project in the file manager. Ignores paths that are missing or lead outside the project. */
export async function revealInFolder(
  { outside }: DesktopShell,
  root: string,
  given: unknown,
  platform = process.platform,
): Promise<void> {
  if (root === '') return;
  const relative = typeof given === 'string' ? given.trim() : '';
  // macOS may treat a folder with an extension as an app. Opening such a folder would start the app.
  const isProgram = (folder: string) => platform === 'darwin' && extname(folder) !== '';
  const open = async (folder: string) =>
    isProgram(folder) ? outside.showInFolder(folder) : outside.openFolder(folder);
  if (relative === '' || relative === '.') return open(root);

  const named = resolveWithinWorkspace(root, relative, { allowDenied: true });
  if (!named.ok) return;
  const { absolute } = named.path;
  const leadsOut = !(await assertRealPathInside(root, absolute)).ok;
  const info = leadsOut ? undefined : await stat(absolute).catch(() => undefined);
  if (!info) return;
  if (info.isDirectory()) await open(absolute);
  else outside.showInFolder(absolute);
}
