import { accessSync, constants, mkdirSync, readdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { PACKAGE_CACHE_WRITE_PATHS } from './policy';

/** These folders are on the PATH, so commands may write only to the `store` inside them. */
const PNPM_FOLDERS: readonly string[] = ['~/.local/share/pnpm', '~/Library/pnpm'];
/** The student's terminal may have these on its PATH, even if the app's own PATH lacks them. */
const PROGRAM_FOLDERS = ['~/.deno/bin', '~/.yarn/bin'];
/** Only subfolders of these are caches. Files directly in them, such as `~/.deno/env`, may run in each new terminal. */
const FOLDERS_WITH_SCRIPTS = ['~/.cache', '~/.deno'];

/** Returns the part of a package cache that commands may write to. */
export function writablePartOf(path: string): string {
  return PNPM_FOLDERS.includes(path) ? `${path}/store` : path;
}

/** Returns paths in the package caches that commands must not change: programs there run outside the sandbox. */
export function programsInCaches(): string[] {
  return [...programFoldersInCaches(), ...FOLDERS_WITH_SCRIPTS.map(expandHome).flatMap(filesIn)];
}

/** Returns the folders in package caches that are on the PATH of the student or the app. */
function programFoldersInCaches(): string[] {
  const isInCache = cacheTest();
  return [...PROGRAM_FOLDERS.map(expandHome), ...searchPath().filter(isInCache)];
}

/** Finds a program on the PATH, but not in the package caches: a command may have put a fake one there. */
export function findTrustedProgram(name: string): string {
  const isInCache = cacheTest();
  const folders = searchPath().filter((folder) => !isInCache(folder));
  return folders.map((folder) => join(folder, name)).find(isExecutable) ?? `/usr/bin/${name}`;
}

/**
 * Creates the package caches that a command may write to. On Linux, the sandbox can allow or deny only existing
 * folders. Without this, `npm install` could not create a missing cache, such as one that the student has just deleted.
 */
export function makePackageCaches(writable: readonly string[]): void {
  const caches = PACKAGE_CACHE_WRITE_PATHS.filter(
    (path) => writable.includes(path) && !path.startsWith('~/Library'),
  );
  if (caches.length === 0) return;
  for (const folder of [...caches.map(writablePartOf).map(expandHome), ...programFoldersInCaches()]) {
    try {
      mkdirSync(folder, { recursive: true });
    } catch {
      // The home folder may be read-only. Commands then have no caches even without a sandbox.
    }
  }
}

export function expandHome(path: string): string {
  return path.replace(/^~(?=\/|$)/, () => homedir());
}

/** Returns the real path, or the given one if nothing exists there. */
export function followLinks(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

function cacheTest(): (folder: string) => boolean {
  const spellings = (path: string) => [path, followLinks(path)];
  const caches = PACKAGE_CACHE_WRITE_PATHS.map(expandHome).flatMap(spellings);
  return (folder) =>
    spellings(folder).some((path) => caches.some((cache) => `${path}/`.startsWith(`${cache}/`)));
}

function searchPath(): string[] {
  return (process.env.PATH ?? '').split(delimiter).filter((folder) => folder.startsWith('/'));
}

function filesIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isFile()).map(({ name }) => join(folder, name));
  } catch {
    return []; // the folder does not exist
  }
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
