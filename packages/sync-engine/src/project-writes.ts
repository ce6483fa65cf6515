import { randomUUID } from 'node:crypto';
import {
  chmod,
  lstat,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  rmdir,
  stat,
  unlink,
  writeFile,
} from 'node:fs/promises';
import { dirname, join, parse } from 'node:path';
import { OWN_FOLDER, placeOfExisting } from './project-paths';

const LEFTOVER_NAME = /^incoming-.*\.tmp$/;
const LEFTOVER_AGE_MS = 60 * 60_000;

export function writeLocalFile(folder: string, relPath: string, text: string): Promise<void> {
  return writeLocalFileBytes(folder, relPath, Buffer.from(text));
}

/** Replaces the file as a whole, so that nobody ever reads half of it. Equal content stays untouched. */
export async function writeLocalFileBytes(folder: string, relPath: string, bytes: Uint8Array): Promise<void> {
  const ownFolder = await makeOwnFolder(folder);
  const path = await placeForWriting(folder, relPath);
  const existing = await lstat(path).catch(() => undefined);
  if (existing?.isFile() && existing.size === bytes.length && (await holds(path, bytes))) return;

  const incoming = join(ownFolder, `incoming-${randomUUID()}.tmp`);
  try {
    await writeFile(incoming, bytes);
    if (existing?.isFile()) await chmod(incoming, existing.mode); // a script stays executable
    if (existing?.isDirectory()) await removeEmptyFolders(path).catch(() => moveAside(path));
    await rename(incoming, path);
  } catch (error) {
    await rm(incoming, { force: true });
    throw error;
  }
}

/**
 * Fails when the project was moved away in the middle of a sync: a second one, made in its old place, would look as if
 * its files were deleted.
 */
export async function makeOwnFolder(project: string): Promise<string> {
  const path = join(project, OWN_FOLDER);
  try {
    await makeFolder(path);
    return path;
  } catch (error) {
    throw (await isTaken(project)) ? error : new Error('workspace_meta_missing');
  }
}

/** Does nothing when the file is absent, outside the folder or cannot be removed. Empty folders stay. */
export async function deleteLocalFile(folder: string, relPath: string): Promise<void> {
  try {
    const path = await placeOfExisting(folder, relPath);
    if (path !== undefined) await unlink(path);
  } catch {
    // Whoever deletes wants the file gone, and has no other way when that fails.
  }
}

/** Removes what a process left behind that ended while it wrote. */
export async function removeLeftovers(folder: string): Promise<void> {
  const ownFolder = join(folder, OWN_FOLDER);
  const names = await readdir(ownFolder).catch(() => []);
  for (const path of names.filter((name) => LEFTOVER_NAME.test(name)).map((name) => join(ownFolder, name))) {
    const leftover = await stat(path).catch(() => undefined);
    if (leftover && Date.now() - leftover.mtimeMs > LEFTOVER_AGE_MS) await rm(path, { force: true });
  }
}

/** The file's folder exists afterwards. None is made before the ones above it are known to lie in the project. */
async function placeForWriting(folder: string, relPath: string): Promise<string> {
  const existing = await placeOfExisting(folder, relPath);
  if (existing !== undefined) return existing;
  const parent = await placeForWriting(folder, dirname(relPath));
  if ((await isTaken(parent)) && !(await isDirectory(parent))) await moveAside(parent);
  await makeFolder(parent);
  const made = await placeOfExisting(folder, relPath);
  if (made === undefined) throw new Error('invalid_local_path');
  return made;
}

/** Makes none of the folders above it. */
async function makeFolder(path: string): Promise<void> {
  try {
    await mkdir(path);
  } catch (error) {
    if (!(await isDirectory(path))) throw error;
  }
}

/** What stands in the way of the platform's files may be somebody's work: it goes on under the next free name. */
async function moveAside(path: string): Promise<void> {
  const { dir, name, ext } = parse(path);
  let number = 2;
  while (await isTaken(join(dir, `${name}-${number}${ext}`))) number += 1;
  await rename(path, join(dir, `${name}-${number}${ext}`));
}

/** Folders without files are no part of a project, so none may stand in a file's place. Fails where a file is left. */
async function removeEmptyFolders(path: string): Promise<void> {
  for (const entry of await readdir(path, { withFileTypes: true })) {
    if (entry.isDirectory()) await removeEmptyFolders(join(path, entry.name));
  }
  await rmdir(path);
}

function isDirectory(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
}

function isTaken(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}

async function holds(path: string, bytes: Uint8Array): Promise<boolean> {
  return readFile(path).then(
    (content) => content.equals(bytes),
    () => false,
  );
}
