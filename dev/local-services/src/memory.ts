import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';

/** Stores the services' data in a folder, or only in memory if there is no folder. */
export interface Memory {
  /** Returns the record of this name, or creates it. */
  record<T>(name: string, initial: () => T): MemoryRecord<T>;
  /** Returns the stored records whose names start with `FOLDER/`. */
  records<T>(folder: string): MemoryRecord<T>[];
  /** Stores bytes and returns the key that `bytes()` takes. Equal bytes have the same key. */
  keepBytes(bytes: Uint8Array): string;
  bytes(key: string): Buffer;
  /** Writes pending changes to disk now. */
  flush(): void;
}

export interface MemoryRecord<T> {
  readonly value: T;
  /** Call this after every change of the value. */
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
      console.warn('Not saved yet, but with the next change:', error); // the disk may be full
    }
  }

  function keep<T>(path: string | undefined, value: T): MemoryRecord<T> {
    return {
      value,
      changed() {
        if (!path) return;
        unwritten.set(path, () => JSON.stringify(value));
        timer ??= setTimeout(flush, WRITE_DELAY_MS); // batches changes that come at once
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

/** Creates objects without prototypes: their keys may be paths, and a file may be called "constructor". */
function readJson(path: string) {
  return JSON.parse(readFileSync(path, 'utf8'), (_key, value) =>
    isRecord(value) ? Object.setPrototypeOf(value, null) : value,
  );
}

/** Replaces the file in one step, so that a crash or a power cut leaves the old file intact. */
function replaceFile(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.tmp`, content, { flush: true });
  renameSync(`${path}.tmp`, path);
}
