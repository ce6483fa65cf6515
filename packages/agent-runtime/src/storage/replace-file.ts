import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import {
  FILE_IN_USE_LIMIT_MS,
  FILE_IN_USE_PAUSE_MS,
  isFileInUse,
} from '@zolt/runner-core/platform/file-in-use';

export interface ReplaceFileOptions {
  mode?: number;
  /** The path of the new file until it is complete; `path` with ".tmp" by default. */
  fresh?: string;
  /** Set this if the caller flushes the file afterwards. A flush can take seconds, which would block the whole app. */
  isFlushedLater?: boolean;
}

/** Windows cannot replace a file while it is being flushed. */
export const MUST_FLUSH_FIRST = process.platform === 'win32';

/** Replaces one of the app's own files as a whole. If that fails or is interrupted, the old file stays. */
export function replaceFile(
  path: string,
  data: string | Uint8Array,
  { fresh = `${path}.tmp`, isFlushedLater = false, ...options }: ReplaceFileOptions = {},
): void {
  try {
    // Without a flush, a power cut could leave the new file empty.
    writeFileSync(fresh, data, { ...options, flush: MUST_FLUSH_FIRST || !isFlushedLater });
    renameWhenFree(fresh, path);
  } catch (error) {
    try {
      rmSync(fresh, { force: true });
    } catch {
      // The caller needs the original error, which is thrown below.
    }
    throw error;
  }
}

export function renameWhenFree(fresh: string, path: string): void {
  onceFree(() => renameSync(fresh, path));
}

/** Retries for a moment if Windows refuses access to a file because another program is using it. */
export function onceFree<T>(act: () => T, giveUpAt = Date.now() + FILE_IN_USE_LIMIT_MS): T {
  try {
    return act();
  } catch (error) {
    if (!isFileInUse(error) || Date.now() > giveUpAt) throw error;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, FILE_IN_USE_PAUSE_MS);
    return onceFree(act, giveUpAt);
  }
}

/** Resolves once the file's content is on the disk. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, process.platform === 'win32' ? 'r+' : 'r'); // Windows needs write access for a flush
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
