import { renameSync, rmSync, writeFileSync } from 'node:fs';

/** Replaces one of the app's own files whole; when that fails or is cut short, the old one stands. */
export function replaceFile(path: string, data: string | Uint8Array, options: { mode?: number } = {}): void {
  const fresh = `${path}.tmp`;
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
