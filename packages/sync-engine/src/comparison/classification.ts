import { createHash } from 'node:crypto';
import type { RemoteFile } from '../platform/platform-records';
import type { CapturedFile } from '../project/folder-capture';
import type { FileSnapshot } from '../project/project-files';
import type { ManifestEntry } from '../project/workspace-store';

/**
 * What a push does with a local file: upload it, note that both sides agree already, leave both sides alone,
 * or find out which side wins, since each has a file of its own.
 */
export type FileVerdict = 'push' | 'adopt' | 'skip' | 'conflict';

/**
 * What a pull does with a file of the platform: take the platform's copy, keep both sides as they are, or rebase the
 * local file. That makes it an edit of the platform's copy, which the next push sends without a question.
 */
export type PullVerdict = 'take' | 'keep' | 'rebase';

export interface ConflictPair {
  relPath: string;
  /** Null for a file that only the platform has. */
  local: FileSnapshot | null;
  remote: RemoteFile;
  /** False for a file that this folder never had: another computer has made it. */
  wasHere: boolean;
}

/** "keep_both" leaves each side its own copy, or none. The question comes again when one of them has changed. */
export type ConflictDecision = 'keep_local' | 'keep_remote' | 'keep_both';

export interface ConflictAnswer {
  decision: ConflictDecision;
  /** Counts for all other files that are in the same case at the time of the question. */
  isForAll: boolean;
}

/**
 * Decides about a file that both sides changed ("keep_remote" takes the platform's copy), or that only the
 * platform has ("keep_local" deletes it there). Asked about one file at a time.
 */
export type ConflictPolicy = (pair: ConflictPair) => Promise<ConflictDecision | ConflictAnswer>;

/** For an engine whose owner asks nobody: the platform's side wins. */
export const ALWAYS_PROMPT: ConflictPolicy = async ({ remote }) => (remote ? 'keep_remote' : 'keep_local');

export function classifyFile(
  local: FileSnapshot,
  localHash: string,
  remote?: RemoteFile,
  base?: ManifestEntry,
): FileVerdict {
  if (!remote) return 'push';
  if (localHash === base?.hash) return 'skip';
  if (base && sameRemoteVersion(remote.updatedAt, base.remoteUpdatedAt)) return 'push';
  return local.content !== null && local.content === remote.content ? 'adopt' : 'conflict';
}

/** `isOnlyHere` protects a local file that no version holds, `sparesEdits` all that was edited or deleted here. */
export function classifyForPull(
  localHash: string | undefined,
  remote: Pick<RemoteFile, 'updatedAt'>,
  base: ManifestEntry | undefined,
  { isOnlyHere, sparesEdits }: { isOnlyHere: boolean; sparesEdits: boolean },
): PullVerdict {
  const isEdited = localHash !== base?.hash;
  const isNewer = !base || !sameRemoteVersion(remote.updatedAt, base.remoteUpdatedAt);
  if (isEdited && sparesEdits) return 'keep';
  // An unedited file is never rebased: the next push would replace the newer copy by the old one.
  if (isOnlyHere) return isEdited && isNewer ? 'rebase' : 'keep';
  return isEdited || isNewer ? 'take' : 'keep';
}

/**
 * Whether only another computer has changed a file. A text that was merely written anew there is still the same; a picture
 * may have new colours and its old size.
 */
export function isOutdated(file: CapturedFile, remote: RemoteFile, base?: ManifestEntry): boolean {
  if (file.hash !== base?.hash || sameRemoteVersion(remote.updatedAt, base.remoteUpdatedAt)) return false;
  return remote.content === null || !mayBeEqual(file, remote);
}

/** The platform's bytes would have to come down for more than a look at their size. */
export function mayBeEqual(
  { hash, stamp }: CapturedFile,
  { content, sizeBytes }: Pick<RemoteFile, 'content' | 'sizeBytes'>,
): boolean {
  return content === null
    ? sizeBytes === stamp.sizeBytes
    : createHash('sha256').update(content).digest('hex') === hash;
}

/** The platform may write one instant in two ways. */
export function sameRemoteVersion(a: string, b: string): boolean {
  return a === b || Date.parse(a) === Date.parse(b);
}
