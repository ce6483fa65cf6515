import { createHash, webcrypto } from 'node:crypto';
import { forEachPaced } from '../main-thread';
import { guessMimeType, hasBinaryExtension, LARGEST_TEXT_BYTES, looksLikeText } from './file-kinds';
import { type FileStamp, type FoundFile, isSameStamp, readStamp, scanFolder } from './folder-scan';
import type { ZoltIgnorer } from './ignorer';
import { type FileSnapshot, hashPieces, type OpenFile, openFile, toSnapshot } from './project-files';
import { atPlace, type ProjectFolder } from './project-folder';
import { type BaseManifest, manifestPath, readBaseManifest } from './workspace-store';

/** A project's files as they stood at one moment. */
export interface CapturedFiles {
  readonly files: readonly CapturedFile[];
  /** Large files were left out, which take long to read. */
  readonly isPartial?: boolean;
}

export interface CapturedFile {
  relPath: string;
  stamp: FileStamp;
  /** SHA-256 of the file's bytes in lower-case hexadecimal. */
  hash: string;
  /** Left out where the file is as it was at the last sync, and its content not needed. */
  snapshot?: FileSnapshot;
  /** A binary file whose bytes are never held: whoever needs them reads them from the disk. */
  isLarge?: boolean;
}

export interface FolderReader {
  /** What folder and platform last agreed on. */
  readLastSync(): Promise<BaseManifest>;
  /**
   * Leaves out the content of files that are as the last sync left them. `withTexts` keeps their text all the same,
   * for they may change before somebody asks. `withoutLarge` leaves out large files that were not read before.
   */
  capture(options?: { withTexts?: boolean; withoutLarge?: boolean }): Promise<CapturedFiles>;
  /** The file's content, undefined when it is no longer what was captured. That of a large one comes without bytes. */
  readUnchanged(file: CapturedFile): Promise<FileSnapshot | undefined>;
  /** The same for the bytes of a large file, which the caller closes. */
  openUnchanged(file: CapturedFile): OpenFile | undefined;
}

const READS_AT_ONCE = 16;
/** Some disks count time in steps of two seconds: a younger file may change without showing it. */
const STAMP_SETTLES_MS = 2000;
const LARGE_FILE_BYTES = 8 * 1024 * 1024;
/** Pictures beyond that count as large ones, too. */
const MAX_HELD_BYTES = 64 * 1024 * 1024;
/** Texts that nobody has touched are not read again for every turn of the agent. */
const MAX_KEPT_TEXT_BYTES = 16 * 1024 * 1024;
const HASHED_AT_ONCE_BYTES = 1024 * 1024;

/** Reads a project's folder, and remembers the hashes of files that nobody has touched since. */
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
      await forEachPaced(found, (place) => {
        const file = known.get(place.relPath);
        const isKnown =
          file && isSameStamp(file.stamp, place.stamp) && (file.snapshot || !isContentNeeded(file));
        if (!isKnown) unknown.set(files.length, place);
        files.push(isKnown ? file : undefined);
      });
      let heldBytes = 0;
      let isPartial = false;
      await forEachAtOnce(unknown.entries(), async ([index, { relPath }]) => {
        const file = openFile(project, relPath);
        try {
          files[index] = file && (await read(relPath, file));
        } catch {
          // What breaks off while it is read is left out, like all that cannot be read.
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
      const current = atPlace(project, relPath, readStamp);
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
      return undefined; // it cannot be read to its end
    } finally {
      open?.close();
    }
  }

  /** Every write makes a new file, so the stamp tells for sure whether it is the one already read. */
  async function readLastSync(): Promise<BaseManifest> {
    const stamp = readStamp(manifestPath(project.path));
    if (!lastRead?.stamp || !stamp || !isSameStamp(lastRead.stamp, stamp)) {
      lastRead = { stamp, manifest: await readBaseManifest(project.path) };
    }
    return lastRead.manifest;
  }
}

/** Only a binary file may come without its content. */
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

/** Looks only at the start of a file without a telling name, up to its last plain letter. */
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

async function forEachAtOnce<T>(items: Iterator<T>, work: (item: T) => Promise<void>): Promise<void> {
  const takeTurns = async () => {
    for (let next = items.next(); !next.done; next = items.next()) await work(next.value);
  };
  await Promise.all(Array.from({ length: READS_AT_ONCE }, takeTurns));
}
