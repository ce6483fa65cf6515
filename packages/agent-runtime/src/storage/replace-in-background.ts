import { link, open, rm } from 'node:fs/promises';
import { renameWhenFree } from './replace-file';

/**
 * Replaces a large file without blocking the main thread. The new file replaces the old one only after a flush to the
 * disk, and only if `isWanted` returns true then.
 */
export async function replaceInBackground(
  path: string,
  parts: readonly Uint8Array[],
  isWanted: () => boolean,
): Promise<void> {
  const fresh = `${path}.new.tmp`;
  const old = `${path}.old.tmp`;
  // Deletes a leftover file instead of overwriting it: an earlier run of the app that is still exiting may write to it.
  await rm(fresh, { force: true });
  try {
    await writeFlushed(fresh, parts);
    // Deleting a large file takes the system a while. A second link to the old file delays that until `rm` below, off
    // the main thread.
    await link(path, old).catch(() => {}); // there is no old file yet, or the disk does not support hard links
    if (isWanted()) renameWhenFree(fresh, path);
  } finally {
    for (const left of [fresh, old]) await rm(left, { force: true });
  }
}

async function writeFlushed(path: string, parts: readonly Uint8Array[]): Promise<void> {
  const file = await open(path, 'wx');
  try {
    const { bytesWritten } = await file.writev(parts);
    if (bytesWritten < sizeOf(parts)) throw new Error('The disk has taken only a part of the file.');
    await file.sync();
  } finally {
    await file.close();
  }
}

export function sizeOf(parts: readonly Uint8Array[]): number {
  return parts.reduce((size, part) => size + part.length, 0);
}
