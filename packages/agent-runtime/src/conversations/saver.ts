import type { JsonFile } from '../storage/json-store';
import { sizeOf } from '../storage/replace-in-background';

/** Writes the conversations to their file after every change, and repeats a failed write until it succeeds. */
export interface Saver {
  /** Whether the last finished write failed. */
  readonly hasFailed: boolean;
  /** Whether the file contains all changes. */
  readonly isDone: boolean;
  /**
   * Writes the file at once, or in the background if it is large. All changes made during a write share the next one.
   */
  save(): void;
  /** Call this when the app exits: writes all unsaved changes before it returns. */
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
