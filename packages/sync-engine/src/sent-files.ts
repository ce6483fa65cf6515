import { appendFile, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { OWN_FOLDER } from './project/project-paths';

/**
 * Files that this computer has uploaded since its last successful push. If a response gets lost, this list tells our
 * own upload from another computer's work.
 */
export interface SentFiles {
  /** Whether the file was sent. Without a hash, any content counts. */
  has(path: string, hash?: string): boolean;
  /** Call this before the upload. */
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
    note: (path, hash) => appendFile(file, `\n${lineOf(path, hash)}`), // the last line may be incomplete
    forget: () => rm(file, { force: true }),
  };
}
