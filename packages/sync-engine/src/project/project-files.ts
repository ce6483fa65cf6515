import { createHash } from 'node:crypto';
import { closeSync, constants, fstatSync, openSync, read, readFile } from 'node:fs';
import { promisify } from 'node:util';
import { guessMimeType, looksLikeText } from './file-kinds';
import { type FileStamp, scanFolder, stampOf } from './folder-scan';
import type { ZoltIgnorer } from './ignorer';
import { type ProjectFolder, withSafePath } from './project-folder';

/** One file of a project, as sync compares it. */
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

/** The content of a file in chunks, so that it can have any size. */
export type Pieces = AsyncIterable<Uint8Array> | Iterable<Uint8Array>;

/** An open regular file. All reads come from the file that `stamp` describes, even if another file takes its path. */
export interface OpenFile {
  stamp: FileStamp;
  read(): Promise<Buffer>;
  /** Reads the file in chunks, for files that are too large for memory. */
  pieces(): AsyncIterable<Buffer>;
  close(): void;
}

/**
 * A program may replace a file with a link or a pipe just before it is opened. These flags keep the app from following
 * the link or waiting for the pipe.
 */
const READ_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
const PIECE_BYTES = 256 * 1024;

const readWhole = promisify<number, Buffer>(readFile);
const readSome = promisify(read);

/** Reads all files of a project that take part in sync. Skips unreadable ones. */
export async function walkProjectFiles(
  project: ProjectFolder,
  ignorer: ZoltIgnorer,
): Promise<FileSnapshot[]> {
  const snapshots: FileSnapshot[] = [];
  for (const { relPath, stamp } of await scanFolder(project, ignorer)) {
    const snapshot = await readLocalFile(project, relPath, stamp.sizeBytes);
    if (snapshot) snapshots.push(snapshot);
  }
  return snapshots;
}

/** Null if the path is outside the project or cannot be read. */
export async function readLocalFile(
  project: ProjectFolder,
  relPath: string,
  sizeBytes: number,
): Promise<FileSnapshot | null> {
  const file = openFile(project, relPath);
  try {
    return file ? toSnapshot(relPath, await file.read(), sizeBytes) : null;
  } catch {
    return null;
  } finally {
    file?.close();
  }
}

/** Undefined if the path is outside the project or is not a readable regular file. */
export function openFile(project: ProjectFolder, relPath: string): OpenFile | undefined {
  let descriptor: number | undefined;
  try {
    descriptor = withSafePath(project, relPath, (path) => openSync(path, READ_FLAGS));
  } catch {
    return undefined;
  }
  if (descriptor === undefined) return undefined;
  const fd = descriptor;
  const close = () => closeSync(fd);
  const stamp = stampOf(fstatSync(fd));
  if (!stamp) {
    close();
    return undefined;
  }
  return {
    stamp,
    read: () => readWhole(fd),
    pieces: () => readPieces(fd),
    close,
  };
}

async function* readPieces(descriptor: number): AsyncGenerator<Buffer> {
  for (let position = 0; ; ) {
    const piece = Buffer.allocUnsafe(PIECE_BYTES);
    const { bytesRead } = await readSome(descriptor, piece, 0, PIECE_BYTES, position);
    if (bytesRead === 0) return;
    position += bytesRead;
    yield piece.subarray(0, bytesRead);
  }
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

/** Returns the SHA-256 in lower-case hexadecimal. For a file read from disk, this is the hash of its bytes. */
export function hashSnapshot({ content, bytes }: FileSnapshot): string {
  return createHash('sha256')
    .update(content ?? bytes ?? '')
    .digest('hex');
}

export async function hashPieces(pieces: Pieces): Promise<string> {
  const hash = createHash('sha256');
  for await (const piece of pieces) hash.update(piece);
  return hash.digest('hex');
}
