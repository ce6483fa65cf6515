import { constants, copyFileSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { createLastSave } from './last-save';
import { onceFree, replaceFile } from './replace-file';
import { replaceInBackground } from './replace-in-background';

const ASIDE_MARK = '.unreadable-';

/** One JSON file of the app's own, read whole and written whole. */
export interface JsonFile<T> {
  /** What the file holds; undefined when there is none yet or it holds nothing this app understands. */
  read(): T | undefined;
  /**
   * Replaces the file by the given JSON text and throws when that fails, the old content then being untouched.
   * Content that could not be understood is first copied aside; without that copy nothing is written. After a power
   * cut, the new text is there or the one before.
   */
  write(json: string | Uint8Array): void;
  /**
   * The same for a large text, given in parts, which would hold the main thread for long. What `write` brings before it
   * has settled is newer, and stands.
   */
  writeInBackground(json: readonly Uint8Array[]): Promise<void>;
  /** Some of what was once written may stand only in a copy that was set aside. */
  hasCopyAside(): boolean;
}

/**
 * `accept` takes over the parsed content and gives undefined for a format that it does not know. A large file
 * can be parsed in a way of its own.
 */
export function openJsonFile<T>(
  path: string,
  accept: (content: unknown) => T | undefined,
  parse: (json: Buffer) => unknown = (json) => JSON.parse(json.toString()),
): JsonFile<T> {
  let found: 'not read' | 'ours' | 'not understood' = 'not read';
  let writes = 0;
  const lastSave = createLastSave(path);

  const understand = (source: string) => accept(parse(onceFree(() => readFileSync(source))));

  function read(): T | undefined {
    const isStart = found === 'not read';
    found = 'not understood';
    try {
      const content = understand(path);
      if (content === undefined) return readLastSave();
      found = 'ours';
      if (isStart) lastSave.forgetOnceFlushed(); // an app that quits does not wait for the disk
      return content;
    } catch (error) {
      if (!isMissing(error)) return readLastSave();
      found = 'ours';
      return undefined;
    }
  }

  function readLastSave(): T | undefined {
    try {
      return understand(lastSave.path);
    } catch {
      return undefined; // there is none, as long as the computer ends in order
    }
  }

  function makeReady(): void {
    if (found === 'not read') read();
    if (found === 'not understood') copyAside(path);
    found = 'ours'; // a write that fails and is tried again needs no second copy
    mkdirSync(dirname(path), { recursive: true });
  }

  return {
    read,
    hasCopyAside: () =>
      readdirSync(dirname(path)).some((name) => name.startsWith(`${basename(path)}${ASIDE_MARK}`)),
    write(json) {
      makeReady();
      writes += 1;
      lastSave.keep();
      replaceFile(path, json, { isFlushedLater: true });
      lastSave.forgetOnceFlushed();
    },
    async writeInBackground(json) {
      makeReady();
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

/** The texts of a record, by name; whatever else it holds is left out. */
export function acceptTexts(record: unknown): Map<string, string> {
  const entries = isRecord(record) ? Object.entries(record) : [];
  return new Map(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}

function copyAside(path: string): void {
  try {
    copyFileSync(path, `${path}${ASIDE_MARK}${Date.now()}`, constants.COPYFILE_EXCL);
  } catch (error) {
    if (!isMissing(error)) throw error; // removed since it was read: nothing is left to lose
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
