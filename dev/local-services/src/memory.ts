import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';

/** What the services know: kept in a folder, or only for as long as they run. */
export interface Memory {
  /** The record of this name, or a new one. */
  record<T>(name: string, initial: () => T): Kept<T>;
  /** All records whose names begin with the folder's. */
  records<T>(folder: string): Kept<T>[];
  /** Keeps bytes and gives the key that finds them again: equal bytes have equal keys. */
  keepBytes(bytes: Uint8Array): string;
  bytes(key: string): Buffer;
  /** Writes at once what would be written a moment later. */
  flush(): void;
}

export interface Kept<T> {
  readonly value: T;
  /** To be called after every change of the value. */
  changed(): void;
}

const WRITE_DELAY_MS = 50;

export function createMemory(folder?: string): Memory {
  const contents = new Map<string, Buffer>();
  const unwritten = new Map<string, () => string>();
  let timer: NodeJS.Timeout | undefined;

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    try {
      for (const [path, toText] of unwritten) {
        replaceFile(path, toText());
        unwritten.delete(path);
      }
    } catch (error) {
      console.warn('Not saved yet, but with the next change:', error); // the disk is full, for one
    }
  }

  function keep<T>(path: string | undefined, value: T): Kept<T> {
    return {
      value,
      changed() {
        if (!path) return;
        unwritten.set(path, () => JSON.stringify(value));
        timer ??= setTimeout(flush, WRITE_DELAY_MS); // many changes come at once
      },
    };
  }

  return {
    record(name, initial) {
      const path = folder && join(folder, `${name}.json`);
      return keep(path, path && existsSync(path) ? readJson(path) : initial());
    },
    records(name) {
      const path = join(folder ?? '', name);
      if (!folder || !existsSync(path)) return [];
      const files = readdirSync(path).filter((file) => file.endsWith('.json'));
      return files.map((file) => keep(join(path, file), readJson(join(path, file))));
    },
    keepBytes(bytes) {
      const key = createHash('sha256').update(bytes).digest('hex');
      if (contents.has(key)) return key;
      if (folder) replaceFile(join(folder, 'contents', key), bytes);
      contents.set(key, Buffer.from(bytes));
      return key;
    },
    bytes(key) {
      const known = contents.get(key) ?? readFileSync(join(folder ?? '', 'contents', key));
      contents.set(key, known);
      return known;
    },
    flush,
  };
}

/** Without prototypes: some records have paths as keys, and a file may be called "constructor". */
function readJson(path: string) {
  return JSON.parse(readFileSync(path, 'utf8'), (_key, value) =>
    isRecord(value) ? Object.setPrototypeOf(value, null) : value,
  );
}

/** A kill or a power cut in the middle leaves the old file. */
function replaceFile(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.tmp`, content, { flush: true });
  renameSync(`${path}.tmp`, path);
}
