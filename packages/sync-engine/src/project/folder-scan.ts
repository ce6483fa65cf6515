import { lstatSync, readdirSync, type Stats } from 'node:fs';
import { createPacer } from '../main-thread';
import type { ZoltIgnorer } from './ignorer';
import type { HeldFolder, ProjectFolder } from './project-folder';
import { isOwnPath } from './project-paths';

/** As long as none of these change, neither does the file's content. */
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
 * The regular files of a project that are not ignored, each subfolder's in its place. Links are not followed; what
 * cannot be listed or looked at is left out, so a missing file need not be a deleted one.
 *
 * Looking at thousands of files costs half as much without a trip to another thread for each; pauses keep the main
 * thread free meanwhile. For the same reason the stamps are taken by plain paths, on which a folder may just have been
 * swapped for a link: whoever reads a file compares the stamp with that of what is open.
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
    const folder = unlessClosed(open);
    if (!folder) return;
    try {
      for (const entry of unlessClosed(() => readdirSync(folder.pathOf('.'), { withFileTypes: true })) ??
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

/** Undefined unless a regular file stands there. */
export function readStamp(path: string): FileStamp | undefined {
  return unlessClosed(() => stampOf(lstatSync(path)));
}

export function stampOf(stats: Stats | undefined): FileStamp | undefined {
  if (!stats?.isFile()) return undefined;
  return { sizeBytes: stats.size, modifiedMs: stats.mtimeMs, changedMs: stats.ctimeMs, inode: stats.ino };
}

/** Two that are missing are the same, too. */
export function isSameStamp(a: FileStamp | undefined, b: FileStamp | undefined): boolean {
  return (
    a?.sizeBytes === b?.sizeBytes &&
    a?.modifiedMs === b?.modifiedMs &&
    a?.changedMs === b?.changedMs &&
    a?.inode === b?.inode
  );
}

/** Undefined for what is gone, or closed to us. */
function unlessClosed<T>(look: () => T): T | undefined {
  try {
    return look();
  } catch {
    return undefined;
  }
}
