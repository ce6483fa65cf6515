import { forEachPaced } from './main-thread';

/**
 * Finds for each file on disk the path under which the platform knows it, which may be spelled in another letter
 * case or Unicode form. An exact match always wins, and no record serves two files.
 */
export async function matchNames(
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
    if (match === undefined) continue;
    matches.set(path, match);
    byName.delete(name);
  }
  return matches;
}

/** Most disks take names for one that fold to the same. */
export function foldName(path: string): string {
  return path.normalize('NFC').toLowerCase();
}
