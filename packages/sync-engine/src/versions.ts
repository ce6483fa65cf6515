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
import { findStanding } from './project/project-folder';
import {
  listRemoteFiles,
  type ProjectJob,
  type RecordedVersion,
  uploadBinaryBlob,
  uploadLargeFile,
} from './project-job';
import { questionOf } from './questions';

export interface VersionDetails {
  /** "pre_ai_turn_guard" or "ai_turn". */
  source: string;
  turnId: string;
  label?: string;
  /** Makes one also when nothing has changed. */
  isAlwaysMade?: boolean;
  /**
   * Also holds texts that only another computer has changed, as far as there is room: what it has made of them is about
   * to replace them.
   */
  hasOutdated?: boolean;
}

/** A version is one request, in which the student's own edits come first. */
const ROOM_FOR_TEXTS_BYTES = 1024 * 1024;
/** A platform that goes on refusing does not mean single files. */
const MOST_REFUSED_TEXTS = 50;

/** Records how the captured files differ from the platform's, which are those of the last push. */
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

  /** The folder only lacks what the platform has got since: a version must not take that back. */
  function isOfAnotherComputer(change: FileChange): boolean {
    const { relPath } = change;
    const base = lastSync[relPath];
    if (change.kind === 'delete') return !base && !job.ignorer.isIgnored(relPath) && !clashes(relPath);
    return base !== undefined && files.get(relPath)?.hash === base.hash && remoteByPath.has(relPath);
  }

  /** Both sides are still the ones that nobody wanted to choose from: the agent has changed neither. */
  function isUndecided({ relPath }: FileChange): boolean {
    const remote = remoteByPath.get(relPath);
    return remote !== undefined && job.unanswered.has(questionOf(remote, files.get(relPath)?.hash));
  }

  function wasRefused({ kind, relPath }: FileChange): boolean {
    return (
      kind === 'upsert' && job.refusals.has(relPath) && job.refusals.get(relPath) === files.get(relPath)?.hash
    );
  }

  /** False for a binary file that was not held when it was captured, and has changed since; and for a refused one. */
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
 * The student's own texts, and after them as many outdated ones as there is room for, the smallest first. The bytes of an
 * old picture would take the place where the platform keeps those of the new one.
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

/** Leaves out the largest text until the platform takes the rest. */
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

/** The platform makes no version without a change; a file that is sent as it is makes one that changes nothing. */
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

/** An ignored file counts as deleted; one that only could not be read does not. */
function isDeleted({ folder, ignorer }: ProjectJob, relPath: string): boolean {
  return ignorer.isIgnored(relPath) || findStanding(folder, relPath) !== 'file';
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
