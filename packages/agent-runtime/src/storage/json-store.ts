import { constants, copyFileSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { replaceFile } from './replace-file';

/** One JSON file of the app's own, read whole and written whole. */
export interface JsonFile<T> {
  /** What the file holds; undefined when there is none yet or it holds nothing this app understands. */
  read(): T | undefined;
  /**
   * Replaces the file by the given JSON text and throws when that fails, the old content then being untouched.
   * Content that could not be understood is first copied aside; without that copy nothing is written.
   */
  write(json: string | Uint8Array): void;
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

  function read(): T | undefined {
    found = 'not understood';
    try {
      const content = accept(parse(readFileSync(path)));
      if (content !== undefined) found = 'ours';
      return content;
    } catch (error) {
      if (isMissing(error)) found = 'ours';
      return undefined;
    }
  }

  return {
    read,
    write(json) {
      if (found === 'not read') read();
      if (found === 'not understood') copyAside(path);
      mkdirSync(dirname(path), { recursive: true });
      replaceFile(path, json);
      found = 'ours';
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
    copyFileSync(path, `${path}.unreadable-${Date.now()}`, constants.COPYFILE_EXCL);
  } catch (error) {
    if (!isMissing(error)) throw error; // removed since it was read: nothing is left to lose
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
