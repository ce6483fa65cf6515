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
import { join } from 'node:path';
import { OWN_FOLDER, placeForWriting, placeOfExisting } from './project-paths';

const LEFTOVER_NAME = /^incoming-.*\.tmp$/;
const LEFTOVER_AGE_MS = 60 * 60_000;

export function writeLocalFile(folder: string, relPath: string, text: string): Promise<void> {
  return writeLocalFileBytes(folder, relPath, Buffer.from(text));
}

/** Replaces the file as a whole, so that nobody ever reads half of it. Equal content stays untouched. */
export async function writeLocalFileBytes(folder: string, relPath: string, bytes: Uint8Array): Promise<void> {
  await mkdir(join(folder, OWN_FOLDER), { recursive: true });
  const path = await placeForWriting(folder, relPath);
  const existing = await lstat(path).catch(() => undefined);
  if (existing?.isFile() && existing.size === bytes.length && (await holds(path, bytes))) return;

  const incoming = join(folder, OWN_FOLDER, `incoming-${randomUUID()}.tmp`);
  try {
    await writeFile(incoming, bytes);
    if (existing?.isFile()) await chmod(incoming, existing.mode); // a script stays executable
    if (existing?.isDirectory()) await removeEmptyFolders(path);
    await rename(incoming, path);
  } catch (error) {
    await rm(incoming, { force: true });
    throw error;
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

/** Folders without files are no part of a project, so none may stand in a file's place. Fails where a file is left. */
async function removeEmptyFolders(path: string): Promise<void> {
  for (const entry of await readdir(path, { withFileTypes: true })) {
    if (entry.isDirectory()) await removeEmptyFolders(join(path, entry.name));
  }
  await rmdir(path);
}

async function holds(path: string, bytes: Uint8Array): Promise<boolean> {
  return readFile(path).then(
    (content) => content.equals(bytes),
    () => false,
  );
}
