import { createHash } from 'node:crypto';
import { constants, readFile } from 'node:fs';
import { join } from 'node:path';
import { guessMimeType, looksLikeText } from './file-kinds';
import { scanFolder } from './folder-scan';
import type { ZoltIgnorer } from './ignorer';
import { placeOfExisting } from './project-paths';

/** One file of a project as the two sides compare it. */
export interface FileSnapshot {
  /** Relative to the project, with forward slashes. */
  relPath: string;
  /** Null for a binary file. */
  content: string | null;
  /** Only for a binary file that was read from disk. */
  bytes?: Uint8Array;
  sizeBytes: number;
  mimeType: string;
}

/** Neither a link nor a pipe that takes a file's place after the look at it is followed or waited for. */
const READ_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
const READ_OPTIONS = { flag: READ_FLAGS as unknown as string }; // numbers are taken as well

/** Every file of a folder that takes part in sync and can be read. */
export async function walkProjectFiles(folder: string, ignorer: ZoltIgnorer): Promise<FileSnapshot[]> {
  const snapshots: FileSnapshot[] = [];
  for (const { relPath, stamp } of await scanFolder(folder, ignorer)) {
    const bytes = await readBytes(join(folder, relPath));
    if (bytes) snapshots.push(toSnapshot(relPath, bytes, stamp.sizeBytes));
  }
  return snapshots;
}

/** Null for a path outside the folder and for what cannot be read. */
export async function readLocalFile(
  folder: string,
  relPath: string,
  sizeBytes: number,
): Promise<FileSnapshot | null> {
  const path = await placeOfExisting(folder, relPath).catch(() => undefined);
  const bytes = path === undefined ? null : await readBytes(path);
  return bytes && toSnapshot(relPath, bytes, sizeBytes);
}

export function readBytes(path: string): Promise<Buffer | null> {
  return new Promise((resolve) => {
    readFile(path, READ_OPTIONS, (error, bytes) => resolve(error ? null : bytes));
  });
}

export function toSnapshot(relPath: string, bytes: Buffer, sizeBytes: number): FileSnapshot {
  const isText = looksLikeText(bytes, relPath);
  return {
    relPath: relPath.replaceAll('\\', '/'),
    content: isText ? bytes.toString() : null,
    ...(isText ? {} : { bytes }),
    sizeBytes,
    mimeType: guessMimeType(relPath, isText),
  };
}

/** SHA-256 in lower-case hexadecimal; for a file read from disk that of its bytes. */
export function hashSnapshot({ content, bytes }: FileSnapshot): string {
  return createHash('sha256')
    .update(content ?? bytes ?? '')
    .digest('hex');
}
