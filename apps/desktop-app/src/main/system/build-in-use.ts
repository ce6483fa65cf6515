import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Marks this build as in use. Otherwise a later start could delete files that this process has yet to load. */
export function markBuildInUse(appDir: string): void {
  const folder = join(appDir, 'running');
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, String(process.pid)), '');
  } catch (error) {
    console.warn('[ZOLT] nothing says that this build is in use:', error);
  }
}
