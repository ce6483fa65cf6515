import { link, open, rm } from 'node:fs/promises';
import { renameInTime } from './replace-file';

/**
 * Replaces a large file whole while the main thread goes on with other work. The new file takes its place only once the
 * disk surely has it, and only if it is still wanted then.
 */
export async function replaceInBackground(
  path: string,
  parts: readonly Uint8Array[],
  isWanted: () => boolean,
): Promise<void> {
  const fresh = `${path}.new.tmp`;
  const old = `${path}.old.tmp`;
  await rm(fresh, { force: true }); // a process that is just ending may still write to the one that it made
  try {
    await writeFlushed(fresh, parts);
    // The system takes a while to free a large file. Under its second name, that waits for another thread.
    await link(path, old).catch(() => {}); // there is no old file yet, or the disk knows no second names
    if (isWanted()) renameInTime(fresh, path);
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
