import type { RemoteFile } from './platform-records';
import type { FileSnapshot } from './project-files';

/**
 * What a push does with a local file: upload it, note that both sides agree already, leave both sides alone,
 * or ask which side wins.
 */
export type FileVerdict = 'push' | 'adopt' | 'skip' | 'conflict';

export interface ConflictPair {
  relPath: string;
  /** Null for a file that only the platform has. */
  local: FileSnapshot | null;
  remote: RemoteFile;
}

export type ConflictDecision = 'keep_local' | 'keep_remote';

/**
 * Decides about a file that both sides changed ("keep_remote" takes the platform's copy), or that only the
 * platform has ("keep_local" deletes it there). Asked about one file at a time.
 */
export type ConflictPolicy = (pair: ConflictPair) => Promise<ConflictDecision>;

/** For an engine whose owner asks nobody: the platform's side wins. */
export const ALWAYS_PROMPT: ConflictPolicy = async ({ remote }) => (remote ? 'keep_remote' : 'keep_local');
