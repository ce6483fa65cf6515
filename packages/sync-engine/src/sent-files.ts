import { appendFile, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { OWN_FOLDER } from './project/project-paths';

/**
 * What this computer has sent since its last push that ended well. An answer may get lost: a copy on the platform that
 * is listed here is this computer's own, and no work of another.
 */
export interface SentFiles {
  /** Without a hash, whatever it was. */
  has(path: string, hash?: string): boolean;
  /** Before the file goes out. */
  note(path: string, hash: string): Promise<void>;
  forget(): Promise<void>;
}

export async function openSentFiles(project: string): Promise<SentFiles> {
  const file = join(project, OWN_FOLDER, 'sent-files');
  const lines = (await readFile(file, 'utf8').catch(() => '')).split('\n');
  const sent = new Set(lines.flatMap((line) => [line, line.slice(0, line.indexOf(' ') + 1)]));
  const lineOf = (path: string, hash = '') => `${encodeURIComponent(path)} ${hash}`;
  return {
    has: (path, hash) => sent.has(lineOf(path, hash)),
    note: (path, hash) => appendFile(file, `\n${lineOf(path, hash)}`), // the line before may be half written
    forget: () => rm(file, { force: true }),
  };
}
