import type { JsonFile } from '../storage/json-store';
import { sizeOf } from '../storage/replace-in-background';

/** Brings the conversations to their file after every change, and tries again until it succeeds. */
export interface Saver {
  /** The last write that has ended failed. */
  readonly hasFailed: boolean;
  /** The file holds all that was said. */
  readonly isDone: boolean;
  /** A large store is written in the background. What changes meanwhile is written after that, all at once. */
  save(): void;
  /** For the end of the app: what is not in the file yet gets there before this returns. */
  finish(): void;
}

const RETRY_MS = 10_000;
const LARGE_BYTES = 4 * 1024 * 1024;

export function createSaver(
  file: Pick<JsonFile<unknown>, 'write' | 'writeInBackground'>,
  serialize: () => Buffer[],
): Saver {
  let isChanged = false;
  let isWriting = false;
  let hasFailed = false;
  let nextTry: NodeJS.Timeout | undefined;

  function write(isLast = false): void {
    clearTimeout(nextTry);
    isChanged = false;
    try {
      const parts = serialize();
      if (!isLast && sizeOf(parts) >= LARGE_BYTES) {
        void writeLarge(parts);
        return;
      }
      file.write(Buffer.concat(parts));
      hasFailed = false;
    } catch (error) {
      tryLater(error);
    }
  }

  async function writeLarge(parts: Buffer[]): Promise<void> {
    isWriting = true;
    try {
      await file.writeInBackground(parts);
      hasFailed = false;
    } catch (error) {
      tryLater(error);
    }
    isWriting = false;
    if (isChanged && !hasFailed) write();
  }

  function tryLater(error: unknown): void {
    console.warn('[ZOLT] local conversation persist failed:', error);
    isChanged = true;
    hasFailed = true;
    clearTimeout(nextTry);
    nextTry = setTimeout(saver.save, RETRY_MS).unref();
  }

  const saver: Saver = {
    get hasFailed() {
      return hasFailed;
    },
    get isDone() {
      return !isChanged && !isWriting;
    },
    save() {
      isChanged = true;
      if (!isWriting) write();
    },
    finish() {
      if (!saver.isDone) write(true);
    },
  };
  return saver;
}
