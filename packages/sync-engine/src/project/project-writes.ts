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
import { atPlace, type HeldFolder, type ProjectFolder } from './project-folder';
import { OWN_FOLDER } from './project-paths';

/** A file that has come in whole, and waits in the program's own folder until it gets its place. */
export interface IncomingFile {
  path: string;
  /** SHA-256 in lower-case hexadecimal. */
  hash: string;
}

/** What stood in a file's place when somebody looked; nothing, when both are missing. */
export interface ExpectedFile {
  stamp?: FileStamp;
  hash?: string;
  /** It goes on under the next free name. */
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
    await file.sync(); // after a power cut, it would stand in its place without its content
    return { path, hash: hash.digest('hex') };
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

/**
 * Puts a file in its place as a whole, so that nobody ever reads half of it. Gives false, and changes nothing, when a
 * file stands there that is not the expected one: somebody has edited it meanwhile. An equal file stays untouched.
 */
export async function placeFile(
  project: ProjectFolder,
  relPath: string,
  incoming: IncomingFile,
  expected: ExpectedFile = {},
): Promise<boolean> {
  const giveUpAt = Date.now() + IN_USE_LIMIT_MS;
  async function tryToPlace(): Promise<boolean> {
    try {
      return await putInPlace(project, relPath, incoming, expected);
    } catch (error) {
      if (!isInUse(error) || Date.now() > giveUpAt) throw error;
      await delay(IN_USE_PAUSE_MS);
      return tryToPlace(); // with a new look: whoever has it open may be changing it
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
  if (incoming.hash !== expected.hash && !(await isStill(project, relPath, expected))) return false;
  makeFolderOf(project, relPath);
  // Nothing else of this program runs between the look and the change.
  const isPlaced = atPlace(project, relPath, (path, folder) => {
    const existing = look(path);
    if (!isSameStamp(stampOf(existing), expected.stamp)) return false;
    if (incoming.hash === expected.hash) return true;
    if (existing?.isFile()) chmodSync(incoming.path, existing.mode); // a script stays executable
    if (existing?.isDirectory()) makeRoom(folder, path);
    const aside = expected.isKept ? moveAside(path) : undefined;
    try {
      renameSync(incoming.path, path);
    } catch (error) {
      if (aside !== undefined) renameSync(aside, path); // with nothing in its place it would look deleted
      throw error;
    }
    return true;
  });
  if (isPlaced === undefined) throw new Error('invalid_local_path');
  return isPlaced;
}

/** Windows lets nobody replace a file that a virus scanner or an editor is reading. */
function isInUse(error: unknown): boolean {
  const { code = '' } = error as NodeJS.ErrnoException;
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code);
}

/**
 * Does nothing when the file is not the expected one, lies outside the project or cannot be removed. Empty folders
 * stay.
 */
export async function deleteLocalFile(
  project: ProjectFolder,
  relPath: string,
  expected: ExpectedFile,
): Promise<void> {
  if (!(await isStill(project, relPath, expected))) return;
  try {
    atPlace(project, relPath, (path) => {
      if (isSameStamp(stampOf(lstatSync(path)), expected.stamp)) unlinkSync(path);
    });
  } catch {
    // Whoever deletes wants the file gone, and has no other way when that fails.
  }
}

/**
 * Fails when the project was moved away in the middle of a sync: a second one, made in its old place, would look as if
 * its files were deleted.
 */
export async function makeOwnFolder(project: string): Promise<string> {
  const path = join(project, OWN_FOLDER);
  try {
    await mkdir(path);
  } catch (error) {
    if (!look(project)) throw failureError('workspace_meta_missing', 'folderGone');
    if (!(await stat(path).catch(() => undefined))?.isDirectory()) throw error;
  }
  return path;
}

/** Removes what a process left behind that ended while it wrote. */
export async function removeLeftovers(project: string): Promise<void> {
  const ownFolder = join(project, OWN_FOLDER);
  const names = await readdir(ownFolder).catch(() => []);
  for (const path of names.filter((name) => LEFTOVER_NAME.test(name)).map((name) => join(ownFolder, name))) {
    const leftover = await stat(path).catch(() => undefined);
    if (leftover && Date.now() - leftover.mtimeMs > LEFTOVER_AGE_MS) await rm(path, { force: true });
  }
}

/** Disks count time in steps: two writes within one leave the same stamp. */
async function isStill(project: ProjectFolder, relPath: string, { hash }: ExpectedFile): Promise<boolean> {
  if (hash === undefined) return true;
  const file = openFile(project, relPath);
  try {
    return file !== undefined && (await hashPieces(file.pieces())) === hash;
  } finally {
    file?.close();
  }
}

/** None is made before the ones above it are known to lie in the project. */
function makeFolderOf(project: ProjectFolder, relPath: string): void {
  if (atPlace(project, relPath, () => true)) return;
  const folder = dirname(relPath);
  makeFolderOf(project, folder);
  atPlace(project, folder, (path) => {
    if (look(path)) moveAside(path);
    mkdirSync(path);
  });
}

/** Folders without files are no part of a project, so none may stand in a file's place. */
function makeRoom(folder: HeldFolder, path: string): void {
  try {
    removeEmptyFolders(folder, basename(path));
  } catch {
    moveAside(path); // a file is left in it
  }
}

/** What stands in the way of the platform's files may be somebody's work: it goes on under the next free name. */
function moveAside(path: string): string {
  const { dir, name, ext } = parse(path);
  let number = 2;
  while (look(join(dir, `${name}-${number}${ext}`))) number += 1;
  const place = join(dir, `${name}-${number}${ext}`);
  renameSync(path, place);
  return place;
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

function look(path: string): Stats | undefined {
  return lstatSync(path, { throwIfNoEntry: false });
}
