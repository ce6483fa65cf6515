import { type Dirent, lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ZoltIgnorer } from './ignorer';
import { createPacer } from './main-thread';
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
 * The regular files of a folder that take part in sync, each subfolder's in its place. Links are not followed; what
 * cannot be listed or looked at is left out, so a missing file need not be a deleted one.
 *
 * Looking at thousands of files costs half as much without a trip to another thread for each; pauses keep the main
 * thread free meanwhile.
 */
export async function scanFolder(folder: string, ignorer: ZoltIgnorer): Promise<FoundFile[]> {
  const files: FoundFile[] = [];
  const pacer = createPacer();
  await scan('');
  return files;

  async function scan(parent: string) {
    for (const entry of listEntries(join(folder, parent))) {
      const isFolder = entry.isDirectory();
      const relPath = parent === '' ? entry.name : `${parent}/${entry.name}`;
      if (!isFolder && !entry.isFile()) continue;
      if (isOwnPath(relPath) || ignorer.isIgnored(relPath, isFolder)) continue;
      if (isFolder) {
        await scan(relPath);
        continue;
      }
      const stamp = readStamp(`${folder}/${relPath}`);
      if (stamp) files.push({ relPath, stamp });
      if (pacer.isPauseDue()) await pacer.pause();
    }
  }
}

/** Undefined unless a regular file stands there. */
export function readStamp(path: string): FileStamp | undefined {
  try {
    const stats = lstatSync(path);
    if (!stats.isFile()) return undefined;
    return { sizeBytes: stats.size, modifiedMs: stats.mtimeMs, changedMs: stats.ctimeMs, inode: stats.ino };
  } catch {
    return undefined; // gone, or closed to us
  }
}

export function isSameStamp(a: FileStamp, b: FileStamp): boolean {
  return (
    a.sizeBytes === b.sizeBytes &&
    a.modifiedMs === b.modifiedMs &&
    a.changedMs === b.changedMs &&
    a.inode === b.inode
  );
}

function listEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
