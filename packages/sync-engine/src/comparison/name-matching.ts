import { forEachPaced } from '../main-thread';
import { isSameStamp, readStamp } from '../project/folder-scan';
import { type ProjectFolder, withSafePath } from '../project/project-folder';
import type { ManifestEntry } from '../project/workspace-store';

/**
 * Maps each local path to the platform's path of the same file. The two may differ in Unicode form and, on a
 * case-insensitive disk, in letter case. Exact matches win, and no platform path is used twice.
 */
export async function matchNames(
  project: ProjectFolder,
  localPaths: readonly string[],
  platformPaths: readonly string[],
): Promise<Map<string, string>> {
  const free = new Set<string>();
  const matches = new Map<string, string>();
  await forEachPaced(platformPaths, (path) => free.add(path));
  await forEachPaced(localPaths, (path) => {
    if (free.delete(path)) matches.set(path, path);
  });
  const byName = new Map([...free].map((path) => [foldName(path), path]));
  if (byName.size === 0) return matches;
  for (const path of localPaths) {
    const name = foldName(path);
    const match = matches.has(path) ? undefined : byName.get(name);
    if (match === undefined || !(isSameSpelling(path, match) || isOneFile(project, path, match))) continue;
    matches.set(path, match);
    byName.delete(name);
  }
  return matches;
}

/** Returns the same name for paths that most disks treat as one file. */
export function foldName(path: string): string {
  return path.normalize('NFC').toLowerCase();
}

/** Whether two paths differ in nothing but their Unicode form. */
export function isSameSpelling(a: string, b: string): boolean {
  return a.normalize('NFC') === b.normalize('NFC');
}

/** Returns the local spelling of a path for the manifest. The first sync records it, later ones keep it. */
export function spellingOf(
  path: string,
  relPath: string,
  base?: ManifestEntry,
): Pick<ManifestEntry, 'localPath'> {
  if (base) return { localPath: base.localPath };
  return { localPath: isSameSpelling(path, relPath) ? undefined : relPath };
}

export function isOneFile(project: ProjectFolder, one: string, other: string): boolean {
  const stamp = withSafePath(project, one, readStamp);
  return stamp !== undefined && isSameStamp(stamp, withSafePath(project, other, readStamp));
}
