import { renameSync, rmSync, writeFileSync } from 'node:fs';

export interface ReplaceFileOptions {
  mode?: number;
  /** The path of the new file until it is complete. */
  fresh?: string;
}

/** Replaces one of the app's own files whole; when that fails or is cut short, the old one stands. */
export function replaceFile(
  path: string,
  data: string | Uint8Array,
  { fresh = `${path}.tmp`, ...options }: ReplaceFileOptions = {},
): void {
  try {
    writeFileSync(fresh, data, options);
    renameSync(fresh, path);
  } catch (error) {
    try {
      rmSync(fresh, { force: true });
    } catch {
      // The first failure is the one to tell.
    }
    throw error;
  }
}
