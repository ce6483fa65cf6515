import { createHash, randomUUID } from 'node:crypto';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmdirSync,
  type Stats,
  unlinkSync,
} from 'node:fs';
import { mkdir, open, readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, parse } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { failureError } from '@zolt/agent-protocol/failures';
import { type FileStamp, isSameStamp, stampOf } from './folder-scan';
import { hashPieces, openFile, type Pieces } from './project-files';
import { type HeldFolder, type ProjectFolder, withSafePath } from './project-folder';
import { OWN_FOLDER } from './project-paths';

/** A completely received file that waits in ".zolt" to be moved to its path. */
export interface IncomingFile {
  path: string;
  /** SHA-256 in lower-case hexadecimal. */
  hash: string;
}

/** The file that was last seen at a path. `stamp` and `hash` are missing if there was none. */
export interface ExpectedFile {
  stamp?: FileStamp;
  hash?: string;
  /** Whether the existing file gets the next free name instead of being replaced. */
  isKept?: boolean;
}

const LEFTOVER_NAME = /^incoming-.*\.tmp$/;
const LEFTOVER_AGE_MS = 60 * 60_000;
const IN_USE_LIMIT_MS = 1_000;
const IN_USE_PAUSE_MS = 50;

export async function receiveFile(project: ProjectFolder, content: Pieces): Promise<IncomingFile> {
  const path = join(await makeOwnFolder(project.path), `incoming-${randomUUID()}.tmp`);
  const hash = createHash('sha256');
  const file = await open(path, 'wx');
  try {
    for await (const piece of content) {
      hash.update(piece);
      await file.writeFile(piece);
    }
    await file.sync(); // otherwise a power cut could leave the file without its content
    return { path, hash: hash.digest('hex') };
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

/**
 * Moves a file to its path in one step, so that no program ever reads half of it. Returns false and changes nothing if
 * the file at the path is no longer the expected one. Does not rewrite an equal file.
 */
export async function placeFile(
  project: ProjectFolder,
  relPath: string,
  incoming: IncomingFile,
  expected: ExpectedFile = {},
): Promise<boolean> {
  const deadline = Date.now() + IN_USE_LIMIT_MS;
  async function tryToPlace(): Promise<boolean> {
    try {
      return await putInPlace(project, relPath, incoming, expected);
    } catch (error) {
      if (!isInUse(error) || Date.now() > deadline) throw error;
      await delay(IN_USE_PAUSE_MS);
      return tryToPlace(); // checks the file again: the program that has it open may have changed it
    }
  }

  try {
    return await tryToPlace();
  } finally {
    await rm(incoming.path, { force: true });
  }
}

async function putInPlace(
  project: ProjectFolder,
  relPath: string,
  incoming: IncomingFile,
  expected: ExpectedFile,
): Promise<boolean> {
  if (incoming.hash !== expected.hash && !(await hasExpectedHash(project, relPath, expected))) return false;
  makeFolderOf(project, relPath);
  // Synchronous, so that no other code of this program runs between the check and the change.
  const isPlaced = withSafePath(project, relPath, (path, folder) => {
    const existing = statIfExists(path);
    if (!isSameStamp(stampOf(existing), expected.stamp)) return false;
    if (incoming.hash === expected.hash) return true;
    if (existing?.isFile()) chmodSync(incoming.path, existing.mode); // a script stays executable
    if (existing?.isDirectory()) makeRoom(folder, path);
    const aside = expected.isKept ? moveAside(path) : undefined;
    try {
      renameSync(incoming.path, path);
    } catch (error) {
      if (aside !== undefined) renameSync(aside, path); // otherwise the file would look deleted
      throw error;
    }
    return true;
  });
  if (isPlaced === undefined) throw new Error('invalid_local_path');
  return isPlaced;
}

/** Windows does not replace a file while another program, such as a virus scanner or an editor, reads it. */
function isInUse(error: unknown): boolean {
  const { code = '' } = error as NodeJS.ErrnoException;
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code);
}

/**
 * Does nothing if the file is not the expected one, is outside the project or cannot be removed. Keeps empty folders.
 */
export async function deleteLocalFile(
  project: ProjectFolder,
  relPath: string,
  expected: ExpectedFile,
): Promise<void> {
  if (!(await hasExpectedHash(project, relPath, expected))) return;
  try {
    withSafePath(project, relPath, (path) => {
      if (isSameStamp(stampOf(lstatSync(path)), expected.stamp)) unlinkSync(path);
    });
  } catch {
    // The caller could do nothing about the failure.
  }
}

/**
 * Creates ".zolt" if it is missing. Throws if the project was moved away during a sync: in a new folder at the old
 * path, all files would look deleted.
 */
export async function makeOwnFolder(project: string): Promise<string> {
  const path = join(project, OWN_FOLDER);
  try {
    await mkdir(path);
  } catch (error) {
    if (!statIfExists(project)) throw failureError('workspace_meta_missing', 'folderGone');
    if (!(await stat(path).catch(() => undefined))?.isDirectory()) throw error;
  }
  return path;
}

/** Removes the temporary files of a process that ended while it wrote. */
export async function removeLeftovers(project: string): Promise<void> {
  const ownFolder = join(project, OWN_FOLDER);
  const names = await readdir(ownFolder).catch(() => []);
  for (const path of names.filter((name) => LEFTOVER_NAME.test(name)).map((name) => join(ownFolder, name))) {
    const leftover = await stat(path).catch(() => undefined);
    if (leftover && Date.now() - leftover.mtimeMs > LEFTOVER_AGE_MS) await rm(path, { force: true });
  }
}

/** Compares the content, because two quick writes may leave the same timestamp. */
async function hasExpectedHash(
  project: ProjectFolder,
  relPath: string,
  { hash }: ExpectedFile,
): Promise<boolean> {
  if (hash === undefined) return true;
  const file = openFile(project, relPath);
  try {
    return file !== undefined && (await hashPieces(file.pieces())) === hash;
  } finally {
    file?.close();
  }
}

/** Creates missing parent folders, the outermost first, so that each new folder is known to be inside the project. */
function makeFolderOf(project: ProjectFolder, relPath: string): void {
  if (withSafePath(project, relPath, () => true)) return;
  const folder = dirname(relPath);
  makeFolderOf(project, folder);
  withSafePath(project, folder, (path) => {
    if (statIfExists(path)) moveAside(path);
    mkdirSync(path);
  });
}

/**
 * Removes or renames a folder that has the path of a new file. A folder without files can be removed, because sync
 * ignores such folders.
 */
function makeRoom(folder: HeldFolder, path: string): void {
  try {
    removeEmptyFolders(folder, basename(path));
  } catch {
    moveAside(path); // the folder contains a file
  }
}

/**
 * Gives a file or folder the next free name, such as "cat-2.png", to make room for a platform file. It may be the
 * student's work, so it is not deleted.
 */
function moveAside(path: string): string {
  const { dir, name, ext } = parse(path);
  let number = 2;
  while (statIfExists(join(dir, `${name}-${number}${ext}`))) number += 1;
  const freePath = join(dir, `${name}-${number}${ext}`);
  renameSync(path, freePath);
  return freePath;
}

function removeEmptyFolders(parent: HeldFolder, name: string): void {
  const folder = parent.enter(name);
  try {
    for (const entry of readdirSync(folder.pathOf('.'))) removeEmptyFolders(folder, entry);
  } finally {
    folder.release();
  }
  rmdirSync(parent.pathOf(name));
}

function statIfExists(path: string): Stats | undefined {
  return lstatSync(path, { throwIfNoEntry: false });
}
