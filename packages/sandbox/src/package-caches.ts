import { accessSync, constants, mkdirSync, readdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { PACKAGE_CACHE_WRITE_PATHS } from './policy';

/** They stand on the search path themselves; only their store is a cache. */
const PNPM_FOLDERS: readonly string[] = ['~/.local/share/pnpm', '~/Library/pnpm'];
/** On the search path of a student's terminal, which an app that was started elsewhere does not know. */
const PROGRAM_FOLDERS = ['~/.deno/bin', '~/.yarn/bin'];
/** Package managers keep theirs in folders there, while each new terminal runs single files such as `~/.deno/env`. */
const FOLDERS_WITH_SCRIPTS = ['~/.cache', '~/.deno'];

/** What commands may write of a folder that package managers keep for themselves. */
export function writablePartOf(path: string): string {
  return PNPM_FOLDERS.includes(path) ? `${path}/store` : path;
}

/** What lies in the package caches and runs elsewhere: what a command wrote there would run unconfined. */
export function programsInCaches(): string[] {
  return [...programFoldersInCaches(), ...FOLDERS_WITH_SCRIPTS.map(expandHome).flatMap(filesIn)];
}

/** The folders from which the student, or this app, starts programs by name. */
function programFoldersInCaches(): string[] {
  const isInCache = cacheTest();
  return [...PROGRAM_FOLDERS.map(expandHome), ...searchPath().filter(isInCache)];
}

/** Where a program of ours lies, wherever a command may have put another one of that name. */
export function findOwnProgram(name: string): string {
  const isInCache = cacheTest();
  const places = searchPath().filter((folder) => !isInCache(folder));
  return places.map((folder) => join(folder, name)).find(isExecutable) ?? `/usr/bin/${name}`;
}

/**
 * Makes those that a command may write. Linux opens and closes existing folders only, so the first install on a machine
 * could not make its cache, nor the next one after somebody has tidied up.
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
      // A home that cannot be written has no caches, confined or not.
    }
  }
}

export function expandHome(path: string): string {
  return path.replace(/^~(?=\/|$)/, () => homedir());
}

/** The real path, where there is one. */
export function followLinks(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path; // nothing there yet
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
    return []; // there is no such folder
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
