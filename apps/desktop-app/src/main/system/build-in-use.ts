import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Keeps a later start from removing this build while the program runs: it reads parts of itself only when needed. */
export function noteBuildInUse(appDir: string): void {
  const folder = join(appDir, 'running');
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, String(process.pid)), '');
  } catch (error) {
    console.warn('[ZOLT] nothing says that this build is in use:', error);
  }
}
