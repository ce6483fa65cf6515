import { type Dirent, lstat, readdir, type Stats } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { ZoltIgnorer } from './ignorer';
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

/** More would come back in bursts that hold the main thread. */
const REQUESTS_AT_ONCE = 512;
/** New requests go out together, for waking the file system's threads takes longer than a request. */
const REQUESTS_BEFORE_REFILL = 64;

interface Entry {
  relPath: string;
  isFolder: boolean;
  /** Of a regular file. */
  stamp?: FileStamp;
  /** Of a folder, in the order the file system lists them. */
  entries?: Entry[];
}

/**
 * The regular files of a folder that take part in sync, each subfolder's in its place. Links are not followed; what
 * cannot be listed or looked at is left out, so a missing file need not be a deleted one.
 */
export async function scanFolder(folder: string, ignorer: ZoltIgnorer): Promise<FoundFile[]> {
  const top: Entry = { relPath: '', isFolder: true };
  await handleAll(top, (entry, done) => {
    // The callback forms: for thousands of files they take a fifth of the time of `fs.promises`.
    const path = join(folder, entry.relPath);
    if (entry.isFolder) {
      readdir(path, { withFileTypes: true }, (_error, found) => {
        entry.entries = found?.flatMap((item) => toEntry(item, entry.relPath)) ?? [];
        done(entry.entries);
      });
    } else {
      lstat(path, (_error, stats) => {
        if (stats?.isFile()) entry.stamp = toStamp(stats);
        done();
      });
    }
  });
  return collectFiles(top);

  function toEntry(item: Dirent, parent: string): Entry[] {
    const isFolder = item.isDirectory();
    const relPath = parent === '' ? item.name : `${parent}/${item.name}`;
    const isWanted =
      (isFolder || item.isFile()) &&
      !(parent === '' && isOwnPath(item.name)) &&
      !ignorer.isIgnored(relPath, isFolder);
    return isWanted ? [{ relPath, isFolder }] : [];
  }
}

function collectFiles({ relPath, stamp, entries = [] }: Entry, files: FoundFile[] = []): FoundFile[] {
  if (stamp) files.push({ relPath, stamp });
  for (const entry of entries) collectFiles(entry, files);
  return files;
}

/** Handles an item and all that handling it brings up. */
function handleAll<T>(
  first: T,
  handle: (item: T, done: (more?: readonly T[]) => void) => void,
): Promise<void> {
  return new Promise((resolve) => {
    const waiting = [first];
    let running = 0;
    const proceed = () => {
      if (running > REQUESTS_BEFORE_REFILL) return;
      for (let item = waiting.pop(); item !== undefined; item = waiting.pop()) {
        running += 1;
        handle(item, (more = []) => {
          running -= 1;
          for (const next of more) waiting.push(next);
          proceed();
        });
        if (running >= REQUESTS_AT_ONCE) return;
      }
      if (running === 0) resolve();
    };
    proceed();
  });
}

/** Undefined unless a regular file stands there. */
export async function readStamp(path: string): Promise<FileStamp | undefined> {
  const stats = await promisify(lstat)(path).catch(() => undefined);
  return stats?.isFile() ? toStamp(stats) : undefined;
}

export function isSameStamp(a: FileStamp, b: FileStamp): boolean {
  return (
    a.sizeBytes === b.sizeBytes &&
    a.modifiedMs === b.modifiedMs &&
    a.changedMs === b.changedMs &&
    a.inode === b.inode
  );
}

function toStamp(stats: Stats): FileStamp {
  return { sizeBytes: stats.size, modifiedMs: stats.mtimeMs, changedMs: stats.ctimeMs, inode: stats.ino };
}
