import { createHash, webcrypto } from 'node:crypto';
import { forEachPaced } from '../main-thread';
import { guessMimeType, hasBinaryExtension, LARGEST_TEXT_BYTES, looksLikeText } from './file-kinds';
import { type FileStamp, type FoundFile, isSameStamp, readStamp, scanFolder } from './folder-scan';
import type { ZoltIgnorer } from './ignorer';
import { type FileSnapshot, hashPieces, type OpenFile, openFile, toSnapshot } from './project-files';
import { type ProjectFolder, withSafePath } from './project-folder';
import { type BaseManifest, manifestPath, readBaseManifest } from './workspace-store';

/** A project's files as they were at one moment. */
export interface CapturedFiles {
  readonly files: readonly CapturedFile[];
  /** Whether large files were left out, because reading them takes long. */
  readonly isPartial?: boolean;
}

export interface CapturedFile {
  relPath: string;
  stamp: FileStamp;
  /** SHA-256 of the file's bytes in lower-case hexadecimal. */
  hash: string;
  /** Left out if the content is not needed, as for a file that has not changed since the last sync. */
  snapshot?: FileSnapshot;
  /** Whether this is a binary file that is too large for memory. Its bytes are read from disk when needed. */
  isLarge?: boolean;
}

export interface FolderReader {
  /** Returns the manifest of the last sync. */
  readLastSync(): Promise<BaseManifest>;
  /**
   * Reads the folder, but leaves out the content of files that have not changed since the last sync. `withTexts`
   * includes the content of unchanged texts, in case they are edited before it is needed. `withoutLarge` skips large
   * files that were not read before.
   */
  capture(options?: { withTexts?: boolean; withoutLarge?: boolean }): Promise<CapturedFiles>;
  /**
   * Returns the file's content, undefined if the file has changed since its capture. A large file comes without bytes.
   */
  readUnchanged(file: CapturedFile): Promise<FileSnapshot | undefined>;
  /** Opens the file, undefined if it has changed since its capture. The caller closes it. */
  openUnchanged(file: CapturedFile): OpenFile | undefined;
}

const MAX_CONCURRENT_READS = 16;
/**
 * Some disks store times in steps of two seconds. A file that is younger than this may change without a new timestamp.
 */
const STAMP_SETTLES_MS = 2000;
const LARGE_FILE_BYTES = 8 * 1024 * 1024;
/** Limit for the content that one capture reads into memory. Binary files beyond it are treated as large. */
const MAX_HELD_BYTES = 64 * 1024 * 1024;
/** Limit for texts that stay in memory, so that unchanged ones are not read again for every turn of the agent. */
const MAX_KEPT_TEXT_BYTES = 16 * 1024 * 1024;
const HASHED_AT_ONCE_BYTES = 1024 * 1024;

/** Reads a project's folder and caches the hashes of unchanged files. */
export function createFolderReader(project: ProjectFolder, ignorer: ZoltIgnorer): FolderReader {
  let known = new Map<string, CapturedFile>();
  let lastRead: { stamp: FileStamp | undefined; manifest: BaseManifest } | undefined;

  return {
    readLastSync,

    async capture({ withTexts = false, withoutLarge = false } = {}) {
      const { files: lastSync } = await readLastSync();
      const startedAt = Date.now();
      const found = await scanFolder(project, ignorer);
      const files: (CapturedFile | undefined)[] = [];
      const unknown = new Map<number, FoundFile>();
      await forEachPaced(found, (foundFile) => {
        const file = known.get(foundFile.relPath);
        const isKnown =
          file && isSameStamp(file.stamp, foundFile.stamp) && (file.snapshot || !isContentNeeded(file));
        if (!isKnown) unknown.set(files.length, foundFile);
        files.push(isKnown ? file : undefined);
      });
      let heldBytes = 0;
      let isPartial = false;
      await forEachConcurrently(unknown.entries(), async ([index, { relPath }]) => {
        const file = openFile(project, relPath);
        try {
          files[index] = file && (await read(relPath, file));
        } catch {
          // A file that cannot be read to its end is left out, like every unreadable file.
        } finally {
          file?.close();
        }
      });
      const captured: CapturedFile[] = [];
      const settled = new Map<string, CapturedFile>();
      let keptBytes = 0;
      await forEachPaced(files, (file) => {
        if (!file) return;
        captured.push(file);
        if (!isSettled(file)) return;
        const isKept = isText(file) && keptBytes + file.stamp.sizeBytes <= MAX_KEPT_TEXT_BYTES;
        if (isKept) keptBytes += file.stamp.sizeBytes;
        settled.set(file.relPath, isKept ? file : withoutContent(file));
      });
      known = settled;
      return { files: captured, isPartial };

      function isContentNeeded({ relPath, stamp, hash, isLarge }: CapturedFile): boolean {
        const mayBeText = stamp.sizeBytes === 0 || !hasBinaryExtension(relPath);
        return !isLarge && (hash !== lastSync[relPath]?.hash || (withTexts && mayBeText));
      }

      async function read(relPath: string, file: OpenFile): Promise<CapturedFile | undefined> {
        const { stamp } = file;
        const { sizeBytes } = stamp;
        const isTooMuch = sizeBytes > LARGE_FILE_BYTES || heldBytes + sizeBytes > MAX_HELD_BYTES;
        if (isTooMuch && (await isBinary(relPath, file))) {
          isPartial ||= withoutLarge;
          if (withoutLarge) return undefined;
          return { relPath, stamp, hash: await hashPieces(file.pieces()), isLarge: true };
        }
        heldBytes += sizeBytes;
        const bytes = await file.read();
        const captured = { relPath, stamp, hash: await hashBytes(bytes) };
        if (isContentNeeded(captured))
          return { ...captured, snapshot: toSnapshot(relPath, bytes, sizeBytes) };
        heldBytes -= sizeBytes;
        return captured;
      }

      function isSettled({ stamp }: CapturedFile): boolean {
        return startedAt - Math.max(stamp.modifiedMs, stamp.changedMs) > STAMP_SETTLES_MS;
      }
    },

    async readUnchanged(file) {
      const { relPath, stamp, isLarge } = file;
      const snapshot = isLarge ? describeBinary(file) : (file.snapshot ?? (await readAgain(file)));
      const current = withSafePath(project, relPath, readStamp);
      return isSameStamp(current, stamp) ? snapshot : undefined;
    },

    openUnchanged,
  };

  function openUnchanged({ relPath, stamp }: CapturedFile): OpenFile | undefined {
    const file = openFile(project, relPath);
    if (file && isSameStamp(file.stamp, stamp)) return file;
    file?.close();
    return undefined;
  }

  async function readAgain(file: CapturedFile): Promise<FileSnapshot | undefined> {
    const open = openUnchanged(file);
    try {
      return open && toSnapshot(file.relPath, await open.read(), file.stamp.sizeBytes);
    } catch {
      return undefined; // the file could not be read to its end
    } finally {
      open?.close();
    }
  }

  /** Caches the manifest until its stamp changes. Every write creates a new file, so the stamp always changes. */
  async function readLastSync(): Promise<BaseManifest> {
    const stamp = readStamp(manifestPath(project.path));
    if (!lastRead?.stamp || !stamp || !isSameStamp(lastRead.stamp, stamp)) {
      lastRead = { stamp, manifest: await readBaseManifest(project.path) };
    }
    return lastRead.manifest;
  }
}

/** Describes a file without captured content as binary. A text that has changed is always captured with its content. */
export function describeBinary({ relPath, stamp }: CapturedFile): FileSnapshot {
  return {
    relPath,
    content: null,
    sizeBytes: stamp.sizeBytes,
    mimeType: guessMimeType(relPath, false),
  };
}

export async function hashBytes(bytes: Uint8Array): Promise<string> {
  if (bytes.length < HASHED_AT_ONCE_BYTES) return createHash('sha256').update(bytes).digest('hex');
  return Buffer.from(await webcrypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)).toString(
    'hex',
  );
}

/**
 * Unless the extension or the size decides, checks the first chunk of the file. Ignores what follows the chunk's last
 * ASCII character, because the chunk may end in the middle of a longer character.
 */
async function isBinary(relPath: string, file: OpenFile): Promise<boolean> {
  if (hasBinaryExtension(relPath) || file.stamp.sizeBytes > LARGEST_TEXT_BYTES) return true;
  for await (const piece of file.pieces()) {
    return !looksLikeText(piece.subarray(0, piece.findLastIndex((byte) => byte < 128) + 1), relPath);
  }
  return false;
}

function isText({ snapshot }: CapturedFile): boolean {
  return typeof snapshot?.content === 'string';
}

function withoutContent(file: CapturedFile): CapturedFile {
  if (!file.snapshot) return file;
  const { relPath, stamp, hash } = file;
  return { relPath, stamp, hash };
}

async function forEachConcurrently<T>(items: Iterator<T>, work: (item: T) => Promise<void>): Promise<void> {
  const runWorker = async () => {
    for (let next = items.next(); !next.done; next = items.next()) await work(next.value);
  };
  await Promise.all(Array.from({ length: MAX_CONCURRENT_READS }, runWorker));
}
