import { linkSync, rmSync } from 'node:fs';
import { flushFile, MUST_FLUSH_FIRST } from './replace-file';

/**
 * What a file held before a save. It stays beside the file until the disk surely has the new content, which a power cut
 * could leave empty. Nobody waits for the disk: it can take seconds while other programs write.
 */
export interface LastSave {
  readonly path: string;
  /** Before the file is replaced. */
  keep(): void;
  /** After that. */
  forgetOnceFlushed(): void;
}

export function createLastSave(file: string): LastSave {
  const path = `${file}.last`;
  let saves = 0;

  async function forget(save: number): Promise<void> {
    // Where the new content was flushed first, an open file would only stand in the way of the next save.
    if (!MUST_FLUSH_FIRST) await flushFile(file);
    if (save === saves) rmSync(path, { force: true }); // otherwise the newer content needs it still
  }

  return {
    path,
    keep() {
      saves += 1;
      try {
        linkSync(file, path);
      } catch {
        // There is no file yet, or the last content that is surely on the disk lies there already.
      }
    },
    forgetOnceFlushed() {
      forget(saves).catch(() => {}); // the next save tries again
    },
  };
}
