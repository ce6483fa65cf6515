import { lstatSync, readdirSync, type Stats } from 'node:fs';
import { createPacer } from '../main-thread';
import type { ZoltIgnorer } from './ignorer';
import type { HeldFolder, ProjectFolder } from './project-folder';
import { isOwnPath } from './project-paths';

/** A file counts as unchanged while all of these values stay the same. */
export interface FileStamp {
  sizeBytes: number;
  modifiedMs: number;
  changedMs: number;
  inode: number;
}

export interface FoundFile {
  relPath: string;
  stamp: FileStamp;
}

/**
 * Lists the regular files of a project that are not ignored. Does not follow links and skips unreadable entries, so a
 * file that is missing here may still exist. The order stays the same while the folder does, because callers compare
 * whole lists.
 *
 * Uses synchronous calls, which take half as long for thousands of files, and pauses to keep the main thread
 * responsive. Reads the stamps by plain path, which is faster, but a program may just have replaced a folder with a
 * link. So code that reads a file must compare this stamp with that of the opened file.
 */
export async function scanFolder(
  { path, hold }: ProjectFolder,
  ignorer: Pick<ZoltIgnorer, 'isIgnored'>,
): Promise<FoundFile[]> {
  const files: FoundFile[] = [];
  const pacer = createPacer();
  await scan('', () => hold(path));
  return files;

  async function scan(parent: string, open: () => HeldFolder) {
    const folder = tryOrUndefined(open);
    if (!folder) return;
    try {
      for (const entry of tryOrUndefined(() => readdirSync(folder.pathOf('.'), { withFileTypes: true })) ??
        []) {
        if (pacer.isPauseDue()) await pacer.pause();
        const isFolder = entry.isDirectory();
        const relPath = parent === '' ? entry.name : `${parent}/${entry.name}`;
        if (!isFolder && !entry.isFile()) continue;
        if (isOwnPath(relPath) || ignorer.isIgnored(relPath, isFolder)) continue;
        if (isFolder) {
          await scan(relPath, () => folder.enter(entry.name));
          continue;
        }
        const stamp = readStamp(`${path}/${relPath}`);
        if (stamp) files.push({ relPath, stamp });
      }
    } finally {
      folder.release();
    }
  }
}

/** Undefined if there is no regular file at the path. */
export function readStamp(path: string): FileStamp | undefined {
  return tryOrUndefined(() => stampOf(lstatSync(path)));
}

export function stampOf(stats: Stats | undefined): FileStamp | undefined {
  if (!stats?.isFile()) return undefined;
  return { sizeBytes: stats.size, modifiedMs: stats.mtimeMs, changedMs: stats.ctimeMs, inode: stats.ino };
}

/** Also true for two missing files. */
export function isSameStamp(a: FileStamp | undefined, b: FileStamp | undefined): boolean {
  return (
    a?.sizeBytes === b?.sizeBytes &&
    a?.modifiedMs === b?.modifiedMs &&
    a?.changedMs === b?.changedMs &&
    a?.inode === b?.inode
  );
}

function tryOrUndefined<T>(look: () => T): T | undefined {
  try {
    return look();
  } catch {
    return undefined;
  }
}
