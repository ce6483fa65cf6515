import { constants, copyFileSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { createLastSave } from './last-save';
import { onceFree, replaceFile } from './replace-file';
import { replaceInBackground } from './replace-in-background';

const ASIDE_MARK = '.unreadable-';

/** One of the app's own JSON files, always read and written as a whole. */
export interface JsonFile<T> {
  /**
   * Returns the content, or undefined if the file is missing or unreadable, that is, damaged or in an unknown format.
   */
  read(): T | undefined;
  /**
   * Replaces the file, or throws and leaves it unchanged. An unreadable file is copied aside first; if that fails,
   * nothing is written. After a power cut, `read` returns the new content or the previous one.
   */
  write(json: string | Uint8Array): void;
  /**
   * Like `write`, but does not block the main thread. Meant for a large text, which is given in parts. If `write` is
   * called meanwhile, the newer text from `write` stays.
   */
  writeInBackground(json: readonly Uint8Array[]): Promise<void>;
  /** Whether an unreadable file was ever copied aside. The copy may hold data that the current file lacks. */
  hasCopyAside(): boolean;
}

/**
 * `accept` converts the parsed content, and returns undefined for an unknown format. `parse` can replace `JSON.parse`
 * for a large file.
 */
export function openJsonFile<T>(
  path: string,
  accept: (content: unknown) => T | undefined,
  parse: (json: Buffer) => unknown = (json) => JSON.parse(json.toString()),
): JsonFile<T> {
  let found: 'not read' | 'ours' | 'not understood' = 'not read';
  let writes = 0;
  const lastSave = createLastSave(path);

  const readFrom = (source: string) => accept(parse(onceFree(() => readFileSync(source))));

  function read(): T | undefined {
    const isFirstRead = found === 'not read';
    found = 'not understood';
    try {
      const content = readFrom(path);
      if (content === undefined) return readLastSave();
      found = 'ours';
      if (isFirstRead) lastSave.forgetOnceFlushed(); // the app may have quit before the old copy was deleted
      return content;
    } catch (error) {
      if (!isMissing(error)) return readLastSave();
      found = 'ours';
      return undefined;
    }
  }

  function readLastSave(): T | undefined {
    try {
      return readFrom(lastSave.path);
    } catch {
      return undefined; // normally, there is no such copy
    }
  }

  function prepareWrite(): void {
    if (found === 'not read') read();
    if (found === 'not understood') copyAside(path);
    found = 'ours'; // if this write fails, the next attempt needs no second copy
    mkdirSync(dirname(path), { recursive: true });
  }

  return {
    read,
    hasCopyAside: () =>
      readdirSync(dirname(path)).some((name) => name.startsWith(`${basename(path)}${ASIDE_MARK}`)),
    write(json) {
      prepareWrite();
      writes += 1;
      lastSave.keep();
      replaceFile(path, json, { isFlushedLater: true });
      lastSave.forgetOnceFlushed();
    },
    async writeInBackground(json) {
      prepareWrite();
      const writesBefore = writes;
      const isNewest = () => writes === writesBefore;
      try {
        await replaceInBackground(path, json, isNewest);
        if (isNewest()) lastSave.forgetOnceFlushed();
      } catch (error) {
        if (isNewest()) throw error;
      }
    },
  };
}

/** Returns those entries of a record whose values are strings. */
export function acceptTexts(record: unknown): Map<string, string> {
  const entries = isRecord(record) ? Object.entries(record) : [];
  return new Map(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}

function copyAside(path: string): void {
  try {
    copyFileSync(path, `${path}${ASIDE_MARK}${Date.now()}`, constants.COPYFILE_EXCL);
  } catch (error) {
    if (!isMissing(error)) throw error; // the file was deleted after it was read, so nothing can get lost
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
