import { forEachPaced } from '../main-thread';
import { isSameStamp, readStamp } from '../project/folder-scan';
import { atPlace, type ProjectFolder } from '../project/project-folder';
import type { ManifestEntry } from '../project/workspace-store';

/**
 * Finds for each file on disk the path under which the platform knows it. That may be written in another Unicode form
 * and, where the disk takes both names for one file, in another letter case. An exact match always wins, and no record
 * serves two files.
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

/** Most disks take names for one that fold to the same. */
export function foldName(path: string): string {
  return path.normalize('NFC').toLowerCase();
}

/** Nobody sees the difference between two Unicode forms. */
export function isSameSpelling(a: string, b: string): boolean {
  return a.normalize('NFC') === b.normalize('NFC');
}

/** For a new agreement: how the disk spelled the path when the two sides first met. */
export function spellingOf(
  path: string,
  relPath: string,
  base?: ManifestEntry,
): Pick<ManifestEntry, 'localPath'> {
  if (base) return { localPath: base.localPath };
  return { localPath: isSameSpelling(path, relPath) ? undefined : relPath };
}

export function isOneFile(project: ProjectFolder, one: string, other: string): boolean {
  const stamp = atPlace(project, one, readStamp);
  return stamp !== undefined && isSameStamp(stamp, atPlace(project, other, readStamp));
}
