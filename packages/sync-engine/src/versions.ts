import { type ComparedFile, computeDelta, type FileChange, type FileUpsert } from './comparison/delta';
import { findClashes } from './comparison/name-clashes';
import { matchNames } from './comparison/name-matching';
import { forEachPaced } from './main-thread';
import { isContentRefused } from './platform/platform-client';
import type {
  FileVersionRecord,
  NewVersion,
  RemoteFile,
  VersionChangeInput,
} from './platform/platform-records';
import { type CapturedFile, type CapturedFiles, describeBinary } from './project/folder-capture';
import { findEntryKind } from './project/project-folder';
import {
  listRemoteFiles,
  type ProjectJob,
  type RecordedVersion,
  uploadBinaryBlob,
  uploadLargeFile,
} from './project-job';
import { questionOf } from './questions';

/**
 * "ai_turn" marks a version from after a turn of the agent. "pre_ai_turn_guard" marks one that saves files before they
 * may be replaced: by a turn, but also by a pull, a restore or the answer to a conflict. Without a turn, the turn id is
 * made up.
 */
export type VersionSource = 'pre_ai_turn_guard' | 'ai_turn';

export interface VersionDetails {
  source: VersionSource;
  turnId: string;
  label?: string;
  /** Whether the turn that ends here has changed no files itself. */
  isReadOnly?: boolean | undefined;
  /** Makes a version even if nothing has changed. */
  isAlwaysMade?: boolean;
  /**
   * Also includes outdated texts, as far as there is room, because another computer's edits are about to replace them.
   */
  hasOutdated?: boolean;
}

/**
 * A version is sent as one request. Outdated texts are included only up to this total size, after the student's own
 * edits.
 */
const ROOM_FOR_TEXTS_BYTES = 1024 * 1024;
/** After this many refusals, the cause must be something other than single files. */
const MOST_REFUSED_TEXTS = 50;

/** Makes a version from the differences between the captured files and the platform's. */
export async function recordVersion(
  job: ProjectJob,
  { source, turnId, label, isAlwaysMade = false, hasOutdated = false }: VersionDetails,
  captured: CapturedFiles,
): Promise<RecordedVersion> {
  const remotes = await listRemoteFiles(job);
  const remoteByPath = new Map(remotes.map((remote) => [remote.path, remote]));
  const { files: lastSync } = await job.reader.readLastSync();
  const matches = await matchNames(
    job.folder,
    captured.files.map(({ relPath }) => relPath),
    [...remoteByPath.keys()],
  );
  const files = new Map<string, CapturedFile>();
  const current: ComparedFile[] = [];
  await forEachPaced(captured.files, (file) => {
    const relPath = matches.get(file.relPath) ?? file.relPath;
    files.set(relPath, file);
    current.push({ ...(file.snapshot ?? describeBinary(file)), relPath, hash: file.hash });
  });
  const baseline: ComparedFile[] = [];
  await forEachPaced(remotes, (remote) =>
    baseline.push({ ...remoteToSnapshot(remote), hash: lastSync[remote.path]?.hash }),
  );

  const refused: string[] = [];
  const changes: VersionChangeInput[] = [];
  const clashes = findClashes([...files.keys()]);
  const delta = computeDelta(current, baseline);
  const leftOut = new Set(delta.filter(isOfAnotherComputer));
  if (hasOutdated) for (const text of findTextsWithRoom(delta, leftOut)) leftOut.delete(text);
  for (const change of delta) {
    if (leftOut.has(change) || (source === 'ai_turn' && isUndecided(change))) continue;
    if (wasRefused(change)) {
      refused.push(change.relPath);
      continue;
    }
    const isKnown = change.kind === 'delete' ? isDeleted(job, change.relPath) : await addBytes(change);
    if (isKnown) changes.push(toVersionChangeInput(change));
  }
  if (isAlwaysMade) changes.push(...findUnchangedText(remotes, changes));
  const wanted = { source, sourceTurnId: turnId, label: label ?? null, changes };
  const version = await createAcceptedVersion(job, wanted, refused);
  for (const path of refused) job.refusals.set(path, files.get(path)?.hash);
  return { version, refused };

  /** Whether another computer caused the difference. A version must not undo that computer's work. */
  function isOfAnotherComputer(change: FileChange): boolean {
    const { relPath } = change;
    const base = lastSync[relPath];
    if (change.kind === 'delete') return !base && !job.ignorer.isIgnored(relPath) && !clashes(relPath);
    return base !== undefined && files.get(relPath)?.hash === base.hash && remoteByPath.has(relPath);
  }

  /**
   * Whether the file still has an unanswered question. Then neither copy has changed since, so the agent did not edit
   * it.
   */
  function isUndecided({ relPath }: FileChange): boolean {
    const remote = remoteByPath.get(relPath);
    return remote !== undefined && job.unanswered.has(questionOf(remote, files.get(relPath)?.hash));
  }

  function wasRefused({ kind, relPath }: FileChange): boolean {
    return (
      kind === 'upsert' && job.refusals.has(relPath) && job.refusals.get(relPath) === files.get(relPath)?.hash
    );
  }

  /**
   * Uploads the bytes of a binary file. Returns false if the platform refuses them, or if they were not kept in memory
   * and the file has changed since.
   */
  async function addBytes(upsert: FileUpsert): Promise<boolean> {
    const file = files.get(upsert.relPath);
    if (upsert.content !== null || !file) return true;
    const upload = file.isLarge
      ? uploadLargeFile(job, upsert.relPath, file, upsert.mimeType)
      : uploadBinaryBlob(job, { ...(await job.reader.readUnchanged(file)), ...upsert });
    const storageObjectPath = await upload.catch((error) => {
      if (!isContentRefused(error)) throw error;
      refused.push(upsert.relPath);
      return undefined;
    });
    if (storageObjectPath !== undefined) upsert.storageObjectPath = storageObjectPath;
    return storageObjectPath !== undefined;
  }
}

/**
 * Returns as many texts as there is room for: first the student's own, then outdated ones, the smallest first. Pictures
 * are left out, because uploading an old one would overwrite the new one in the platform's storage.
 */
function findTextsWithRoom(delta: readonly FileChange[], outdated: ReadonlySet<FileChange>): FileChange[] {
  const texts = delta.filter(
    (change): change is FileUpsert => change.kind === 'upsert' && change.content !== null,
  );
  let bytes = 0;
  return texts
    .sort((a, b) => Number(outdated.has(a)) - Number(outdated.has(b)) || a.sizeBytes - b.sizeBytes)
    .filter(({ sizeBytes }) => {
      bytes += sizeBytes;
      return bytes <= ROOM_FOR_TEXTS_BYTES;
    });
}

/** Makes the version, leaving out the largest text until the platform accepts the rest. */
async function createAcceptedVersion(
  job: ProjectJob,
  version: NewVersion,
  refused: string[],
): Promise<FileVersionRecord | null> {
  const { changes } = version;
  if (changes.length === 0) return null;
  try {
    return await job.api.createVersion(job.projectId, version);
  } catch (error) {
    const largest = findLargestText(changes);
    if (!isContentRefused(error) || !largest || refused.length >= MOST_REFUSED_TEXTS) throw error;
    refused.push(largest.path);
    const others = changes.filter((change) => change !== largest);
    return createAcceptedVersion(job, { ...version, changes: others }, refused);
  }
}

function findLargestText(changes: readonly VersionChangeInput[]): VersionChangeInput | undefined {
  const sizeOf = (change: VersionChangeInput) =>
    change.kind === 'upsert' && change.content !== null ? change.sizeBytes : -1;
  const largest = changes.reduce((one, other) => (sizeOf(other) > sizeOf(one) ? other : one));
  return sizeOf(largest) < 0 ? undefined : largest;
}

/** Returns an unchanged text to send along, because the platform makes no version without a change. */
function findUnchangedText(
  remotes: readonly RemoteFile[],
  changes: readonly VersionChangeInput[],
): VersionChangeInput[] {
  const changed = new Set(changes.map(({ path }) => path));
  const text = remotes.find(({ path, content }) => content !== null && !changed.has(path));
  return text ? [toVersionChangeInput({ kind: 'upsert', ...remoteToSnapshot(text) })] : [];
}

function remoteToSnapshot({ path, content, sizeBytes, mimeType }: RemoteFile): ComparedFile {
  return { relPath: path, content: content ?? null, sizeBytes, mimeType };
}

/** An ignored file counts as deleted, an unreadable one does not. */
function isDeleted({ folder, ignorer }: ProjectJob, relPath: string): boolean {
  return ignorer.isIgnored(relPath) || findEntryKind(folder, relPath) !== 'file';
}

function toVersionChangeInput(change: FileChange): VersionChangeInput {
  if (change.kind === 'delete') return { path: change.relPath, kind: 'delete' };
  const { relPath, content, storageObjectPath, sizeBytes, mimeType } = change;
  return {
    path: relPath,
    kind: 'upsert',
    content,
    storageObjectPath: storageObjectPath ?? null,
    sizeBytes,
    mimeType,
  };
}
