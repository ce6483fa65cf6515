import { createReadStream, existsSync, lstatSync, unlinkSync } from 'node:fs';
import { cp, readdir, readlink, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { flushFile } from '@zolt/agent-runtime/storage/replace-file';
import { isSameStamp, readStamp, stampOf } from '@zolt/sync-engine/project/folder-scan';
import { hashPieces } from '@zolt/sync-engine/project/project-files';
import { OWN_FOLDER } from '@zolt/sync-engine/project/project-paths';

/**
 * Copies the folder, then deletes the original. If copying fails, the original stays complete and the copy is removed.
 */
export async function moveAcrossDisks(src: string, dest: string): Promise<void> {
  await copyFolder(src, dest);
  await removeCopied(src, dest).catch((error) => {
    console.warn('[ZOLT] what was copied into the projects also stays where it was:', error);
  });
}

/**
 * Copies the project's metadata last. After a crash, sync would otherwise treat files that are missing from a partial
 * copy as deleted.
 */
async function copyFolder(src: string, dest: string): Promise<void> {
  const options = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true };
  const metadata = join(src, OWN_FOLDER);
  try {
    await cp(src, dest, { ...options, filter: (path) => path !== metadata });
    if (existsSync(metadata)) await cp(metadata, join(dest, OWN_FOLDER), options);
  } catch (error) {
    await rm(dest, { recursive: true, force: true }); // an incomplete copy would look like a complete project
    throw error;
  }
}

/**
 * Deletes only files that still match their copy, since an editor may have saved meanwhile. Flushes each copy to disk
 * first: a power cut could otherwise lose both.
 */
export async function removeCopied(folder: string, copy: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true });
  for (const entry of entries) {
    const [path, copied] = [join(folder, entry.name), join(copy, entry.name)];
    if (entry.isDirectory()) await removeCopied(path, copied);
    else if (entry.isSymbolicLink()) await removeCopiedLink(path, copied);
    else await removeCopiedFile(path, copied);
  }
  const isEmpty = (await readdir(folder)).length === 0;
  if (isEmpty) await rmdir(folder);
}

async function removeCopiedLink(path: string, copied: string): Promise<void> {
  if ((await readlink(path)) === (await readlink(copied).catch(() => undefined))) await rm(path);
}

async function removeCopiedFile(path: string, copied: string): Promise<void> {
  const stamp = readStamp(path);
  if (stamp?.sizeBytes !== readStamp(copied)?.sizeBytes) return;
  const [hash, copiedHash] = await Promise.all(
    [path, copied].map((file) => hashPieces(createReadStream(file))),
  );
  if (hash !== copiedHash) return;
  await flushFile(copied).catch((error: NodeJS.ErrnoException) => {
    const isReadOnly = error.code === 'EPERM' || error.code === 'EACCES';
    if (!isReadOnly) throw error; // Windows cannot flush read-only files, such as those in `.git`
  });
  if (isSameStamp(stamp, stampOf(lstatSync(path)))) unlinkSync(path);
}
