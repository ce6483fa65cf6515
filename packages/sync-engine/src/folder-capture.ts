import { createHash, webcrypto } from 'node:crypto';
import { join } from 'node:path';
import { hasBinaryExtension } from './file-kinds';
import { type FileStamp, type FoundFile, isSameStamp, readStamp, scanFolder } from './folder-scan';
import type { ZoltIgnorer } from './ignorer';
import { forEachPaced } from './main-thread';
import { type FileSnapshot, readBytes, toSnapshot } from './project-files';
import { type BaseManifest, manifestPath, readBaseManifest } from './workspace-store';

/** A project's files as they stood at one moment. */
export interface CapturedFiles {
  readonly files: readonly CapturedFile[];
}

export interface CapturedFile {
  relPath: string;
  stamp: FileStamp;
  /** SHA-256 of the file's bytes in lower-case hexadecimal. */
  hash: string;
  /** Left out where the file is as it was at the last sync, and its content not needed. */
  snapshot?: FileSnapshot;
}

export interface FolderReader {
  /** What folder and platform last agreed on. */
  readLastSync(): Promise<BaseManifest>;
  /**
   * Leaves out the content of files that are as the last sync left them. `withTexts` keeps their text all the same,
   * for they may change before somebody asks.
   */
  capture(options?: { withTexts?: boolean }): Promise<CapturedFiles>;
  /** The file's content, undefined when it is no longer what was captured. */
  readUnchanged(file: CapturedFile): Promise<FileSnapshot | undefined>;
}

const READS_AT_ONCE = 16;
/** Some disks count time in steps of two seconds: a younger file may change without showing it. */
const STAMP_SETTLES_MS = 2000;
/** Pictures and videos beyond that are read one by one, and once more when their content is needed. */
const MAX_HELD_BYTES = 256 * 1024 * 1024;
/** A larger file is hashed off the main thread. */
const LARGE_FILE_BYTES = 1024 * 1024;

/** Reads a project's folder, and remembers the hashes of files that nobody has touched since. */
export function createFolderReader(folder: string, ignorer: ZoltIgnorer): FolderReader {
  let known = new Map<string, CapturedFile>();
  let lastRead: { stamp: FileStamp | undefined; manifest: BaseManifest } | undefined;

  return {
    readLastSync,

    async capture({ withTexts = false } = {}) {
      const { files: lastSync } = await readLastSync();
      const startedAt = Date.now();
      const found = await scanFolder(folder, ignorer);
      const files: (CapturedFile | undefined)[] = [];
      const unknown = new Map<number, FoundFile>();
      await forEachPaced(found, (place) => {
        const file = known.get(place.relPath);
        const isKnown = file && isSameStamp(file.stamp, place.stamp) && !isContentNeeded(file);
        if (!isKnown) unknown.set(files.length, place);
        files.push(isKnown ? file : undefined);
      });
      const heavy = new Map<number, FoundFile>();
      let heldBytes = 0;
      await forEachAtOnce(unknown.entries(), async ([index, place]) => {
        const { sizeBytes } = place.stamp;
        if (hasBinaryExtension(place.relPath) && heldBytes + sizeBytes > MAX_HELD_BYTES) {
          heavy.set(index, place);
          return;
        }
        heldBytes += sizeBytes;
        files[index] = await read(place);
        if (!files[index]?.snapshot) heldBytes -= sizeBytes;
      });
      for (const [index, place] of heavy) {
        const file = await read(place);
        files[index] = file && withoutContent(file);
      }
      const captured: CapturedFile[] = [];
      const settled = new Map<string, CapturedFile>();
      await forEachPaced(files, (file) => {
        if (!file) return;
        captured.push(file);
        if (isSettled(file)) settled.set(file.relPath, withoutContent(file));
      });
      known = settled;
      return { files: captured };

      function isContentNeeded({ relPath, stamp, hash }: CapturedFile): boolean {
        const mayBeText = stamp.sizeBytes === 0 || !hasBinaryExtension(relPath);
        return hash !== lastSync[relPath]?.hash || (withTexts && mayBeText);
      }

      async function read({ relPath, stamp }: FoundFile): Promise<CapturedFile | undefined> {
        const bytes = await readBytes(join(folder, relPath));
        if (!bytes) return undefined;
        const file = { relPath, stamp, hash: await hashBytes(bytes) };
        return isContentNeeded(file)
          ? { ...file, snapshot: toSnapshot(relPath, bytes, stamp.sizeBytes) }
          : file;
      }

      function isSettled({ stamp }: CapturedFile): boolean {
        return startedAt - Math.max(stamp.modifiedMs, stamp.changedMs) > STAMP_SETTLES_MS;
      }
    },

    async readUnchanged({ relPath, stamp, snapshot }) {
      const path = join(folder, relPath);
      const bytes = snapshot ? undefined : await readBytes(path);
      const content = bytes ? toSnapshot(relPath, bytes, stamp.sizeBytes) : snapshot;
      const current = readStamp(path);
      return current && isSameStamp(current, stamp) ? content : undefined;
    },
  };

  /** Every write makes a new file, so the stamp tells for sure whether it is the one already read. */
  async function readLastSync(): Promise<BaseManifest> {
    const stamp = readStamp(manifestPath(folder));
    if (!lastRead?.stamp || !stamp || !isSameStamp(lastRead.stamp, stamp)) {
      lastRead = { stamp, manifest: await readBaseManifest(folder) };
    }
    return lastRead.manifest;
  }
}

export async function hashBytes(bytes: Uint8Array): Promise<string> {
  if (bytes.length < LARGE_FILE_BYTES) return createHash('sha256').update(bytes).digest('hex');
  return Buffer.from(await webcrypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)).toString(
    'hex',
  );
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
