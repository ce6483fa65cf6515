import { linkSync, rmSync } from 'node:fs';
import { flushFile, MUST_FLUSH_FIRST } from './replace-file';

/**
 * A copy of the file's previous content, kept until the new content is flushed to the disk: a power cut before the
 * flush could leave the file empty. Saving does not wait for the flush, which can take seconds while other programs
 * write.
 */
export interface LastSave {
  readonly path: string;
  /** Call this before the file is replaced. */
  keep(): void;
  /** Call this after the file was replaced. */
  forgetOnceFlushed(): void;
}

export function createLastSave(file: string): LastSave {
  const path = `${file}.last`;
  let saves = 0;

  async function forget(save: number): Promise<void> {
    // On Windows, `replaceFile` has flushed the file already. Opening it again would only block the next save.
    if (!MUST_FLUSH_FIRST) await flushFile(file);
    if (save === saves) rmSync(path, { force: true }); // otherwise, a newer save still needs the copy
  }

  return {
    path,
    keep() {
      saves += 1;
      try {
        linkSync(file, path);
      } catch {
        // There is no file yet, or an older copy still exists. That copy stays, because its content is known to be on
        // the disk.
      }
    },
    forgetOnceFlushed() {
      forget(saves).catch(() => {}); // the next save tries again
    },
  };
}
