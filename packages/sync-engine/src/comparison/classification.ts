import { createHash } from 'node:crypto';
import type { RemoteFile } from '../platform/platform-records';
import type { CapturedFile } from '../project/folder-capture';
import type { FileSnapshot } from '../project/project-files';
import type { ManifestEntry } from '../project/workspace-store';

/**
 * What a push does with a local file: upload it, record that both copies are equal, leave both copies alone, or find
 * out which side wins a conflict.
 */
export type FileVerdict = 'push' | 'adopt' | 'skip' | 'conflict';

/**
 * What a pull does with a platform file: take the platform's copy, leave both copies alone, or rebase the local file. A
 * rebased file counts as an edit of the platform's current copy, so the next push uploads it without a question.
 */
export type PullVerdict = 'take' | 'keep' | 'rebase';

export interface ConflictPair {
  relPath: string;
  /** Null for a file that only the platform has. */
  local: FileSnapshot | null;
  remote: RemoteFile;
  /** False if this folder never had the file, because another computer created it. */
  wasHere: boolean;
}

/** "keep_both" changes neither copy. The question comes again once either copy has changed. */
export type ConflictDecision = 'keep_local' | 'keep_remote' | 'keep_both';

export interface ConflictAnswer {
  decision: ConflictDecision;
  /**
   * Whether the decision also applies to all other files in the same situation at the time of the question, such as all
   * files deleted here.
   */
  isForAll: boolean;
}

/**
 * Decides which copy of a file wins. If only the platform has the file, "keep_local" deletes it there. Called for one
 * file at a time.
 */
export type ConflictPolicy = (pair: ConflictPair) => Promise<ConflictDecision | ConflictAnswer>;

/** Never asks, despite its name: the platform's copy wins. */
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

/**
 * `isOnlyCopy` means that no version contains the local file, so the pull must not replace it. `sparesEdits` keeps all
 * local edits and deletions.
 */
export function classifyForPull(
  localHash: string | undefined,
  remote: Pick<RemoteFile, 'updatedAt'>,
  base: ManifestEntry | undefined,
  { isOnlyCopy, sparesEdits }: { isOnlyCopy: boolean; sparesEdits: boolean },
): PullVerdict {
  const isEdited = localHash !== base?.hash;
  const isNewer = !base || !sameRemoteVersion(remote.updatedAt, base.remoteUpdatedAt);
  if (isEdited && sparesEdits) return 'keep';
  // Rebasing an unedited file would let the next push replace the platform's newer copy with the old one.
  if (isOnlyCopy) return isEdited && isNewer ? 'rebase' : 'keep';
  return isEdited || isNewer ? 'take' : 'keep';
}

/**
 * Whether another computer has changed a file that was not edited here. A text that was rewritten with the same content
 * does not count. A rewritten binary file always counts, because only a download could show that it is equal.
 */
export function isOutdated(file: CapturedFile, remote: RemoteFile, base?: ManifestEntry): boolean {
  if (file.hash !== base?.hash || sameRemoteVersion(remote.updatedAt, base.remoteUpdatedAt)) return false;
  return remote.content === null || !mayBeEqual(file, remote);
}

/** Compares binary files only by size, because comparing their bytes would need a download. */
export function mayBeEqual(
  { hash, stamp }: CapturedFile,
  { content, sizeBytes }: Pick<RemoteFile, 'content' | 'sizeBytes'>,
): boolean {
  return content === null
    ? sizeBytes === stamp.sizeBytes
    : createHash('sha256').update(content).digest('hex') === hash;
}

/** Compares the parsed times too, because the platform may format the same time in two ways. */
export function sameRemoteVersion(a: string, b: string): boolean {
  return a === b || Date.parse(a) === Date.parse(b);
}
