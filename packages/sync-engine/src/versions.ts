import { type ComparedFile, computeDelta, type FileChange, type FileUpsert } from './comparison/delta';
import { findClashes } from './comparison/name-clashes';
import { matchNames } from './comparison/name-matching';
import { forEachPaced } from './main-thread';
import { isContentRefused } from './platform/platform-client';
import type { FileVersionRecord, RemoteFile, VersionChangeInput } from './platform/platform-records';
import { type CapturedFile, type CapturedFiles, describeBinary } from './project/folder-capture';
import { findStanding } from './project/project-folder';
import { listRemoteFiles, type ProjectJob, uploadBinaryBlob, uploadLargeFile } from './project-job';

export interface VersionDetails {
  /** "pre_ai_turn_guard" or "ai_turn". */
  source: string;
  turnId: string;
  label?: string;
}

/** Records how the captured files differ from the platform's, which are those of the last push. */
export async function recordVersion(
  job: ProjectJob,
  { source, turnId, label }: VersionDetails,
  captured: CapturedFiles,
): Promise<FileVersionRecord | null> {
  const remotes = await listRemoteFiles(job);
  const remotePaths = new Set(remotes.map(({ path }) => path));
  const { files: lastSync } = await job.reader.readLastSync();
  const matches = await matchNames(
    job.folder,
    captured.files.map(({ relPath }) => relPath),
    [...remotePaths],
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

  const changes: VersionChangeInput[] = [];
  const clashes = findClashes([...files.keys()]);
  for (const change of computeDelta(current, baseline)) {
    if (isOfAnotherComputer(change)) continue;
    const isKnown = change.kind === 'delete' ? isDeleted(job, change.relPath) : await addBytes(change);
    if (isKnown) changes.push(toVersionChangeInput(change));
  }
  if (changes.length === 0) return null;
  return job.api.createVersion(job.projectId, {
    source,
    sourceTurnId: turnId,
    label: label ?? null,
    changes,
  });

  /** The folder only lacks what the platform has got since: a version must not take that back. */
  function isOfAnotherComputer({ kind, relPath }: FileChange): boolean {
    const base = lastSync[relPath];
    if (kind === 'delete') return !base && !job.ignorer.isIgnored(relPath) && !clashes(relPath);
    return base !== undefined && files.get(relPath)?.hash === base.hash && remotePaths.has(relPath);
  }

  /**
   * False for a binary file that was not held when it was captured, and has changed since; and for one that the
   * platform refuses and never had, which no restore touches.
   */
  async function addBytes(upsert: FileUpsert): Promise<boolean> {
    const file = files.get(upsert.relPath);
    if (upsert.content !== null || !file) return true;
    const upload = file.isLarge
      ? uploadLargeFile(job, upsert.relPath, file, upsert.mimeType)
      : uploadBinaryBlob(job, { ...(await job.reader.readUnchanged(file)), ...upsert });
    const storageObjectPath = await upload.catch((error) => {
      if (!isContentRefused(error) || remotePaths.has(upsert.relPath)) throw error;
      return undefined;
    });
    if (storageObjectPath !== undefined) upsert.storageObjectPath = storageObjectPath;
    return storageObjectPath !== undefined;
  }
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
