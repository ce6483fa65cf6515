import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import {
  FILE_IN_USE_LIMIT_MS,
  FILE_IN_USE_PAUSE_MS,
  isFileInUse,
} from '@zolt/runner-core/platform/file-in-use';

export interface ReplaceFileOptions {
  mode?: number;
  /** The path of the new file until it is complete. */
  fresh?: string;
  /** The caller flushes the file afterwards: a disk can take seconds, in which the whole app would stand still. */
  isFlushedLater?: boolean;
}

/** Windows lets nobody replace a file while it is being flushed. */
export const MUST_FLUSH_FIRST = process.platform === 'win32';

/** Replaces one of the app's own files whole; when that fails or is cut short, the old one stands. */
export function replaceFile(
  path: string,
  data: string | Uint8Array,
  { fresh = `${path}.tmp`, isFlushedLater = false, ...options }: ReplaceFileOptions = {},
): void {
  try {
    // After a power cut, the new file would otherwise be there without its content.
    writeFileSync(fresh, data, { ...options, flush: MUST_FLUSH_FIRST || !isFlushedLater });
    renameInTime(fresh, path);
  } catch (error) {
    try {
      rmSync(fresh, { force: true });
    } catch {
      // The first failure is the one to tell.
    }
    throw error;
  }
}

export function renameInTime(fresh: string, path: string): void {
  onceFree(() => renameSync(fresh, path));
}

/** Does something with a file that Windows refuses for a moment while another program uses it. */
export function onceFree<T>(act: () => T, giveUpAt = Date.now() + FILE_IN_USE_LIMIT_MS): T {
  try {
    return act();
  } catch (error) {
    if (!isFileInUse(error) || Date.now() > giveUpAt) throw error;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, FILE_IN_USE_PAUSE_MS);
    return onceFree(act, giveUpAt);
  }
}

/** Settles once the disk surely has the file's content. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, process.platform === 'win32' ? 'r+' : 'r'); // Windows flushes only what may be written
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
