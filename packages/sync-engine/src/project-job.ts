import { createHash } from 'node:crypto';
import { failureError } from '@zolt/agent-protocol/failures';
import type { ConflictPolicy } from './comparison/classification';
import { foldersOf } from './comparison/name-clashes';
import { type QarnApiClient, QarnApiError } from './platform/platform-client';
import type { FileVersionRecord, RemoteFile } from './platform/platform-records';
import type { CapturedFile, FolderReader } from './project/folder-capture';
import type { ZoltIgnorer } from './project/ignorer';
import { type FileSnapshot, hashPieces, type Pieces } from './project/project-files';
import type { ProjectFolder } from './project/project-folder';
import { isNameForDisk, isOwnPath } from './project/project-paths';
import { type ExpectedFile, placeFile, receiveFile } from './project/project-writes';
import { readWorkspaceMeta, type WorkspaceMeta } from './project/workspace-store';
import type { TurnVersions } from './turn-versions';

/** Everything that an operation on one attached project needs. */
export interface ProjectJob {
  projectId: string;
  folder: ProjectFolder;
  reader: FolderReader;
  /** Captures the files for a push, after making the versions that the agent's turns still need. */
  turns: Pick<TurnVersions, 'captureQuickly' | 'captureForPush'>;
  ignorer: ZoltIgnorer;
  api: QarnApiClient;
  decide: ConflictPolicy;
  /** Unanswered questions about this project, as keys from `questionOf`. */
  unanswered: Set<string>;
  /**
   * Hashes of the files that the platform refused for a version, by platform path. Later versions leave these files out
   * until they change, because sending them again would take long.
   */
  refusals: Map<string, string | undefined>;
  /** Makes a version of the folder's current files. Its parent version contains the platform's files. */
  keepFiles(): Promise<RecordedVersion>;
}

export interface RecordedVersion {
  /** Null when nothing has changed. */
  version: FileVersionRecord | null;
  /** Platform paths of refused files: no version contains their current content. */
  refused: string[];
}

/** Throws if the folder no longer belongs to this project, so that two projects never mix. */
export async function requireMeta({ folder, projectId }: ProjectJob): Promise<WorkspaceMeta> {
  const meta = await readWorkspaceMeta(folder.path);
  if (meta?.projectId !== projectId) throw failureError('workspace_meta_missing', 'folderGone');
  return meta;
}

/** Lists the platform's files that this disk can hold. For example, a file `a` is left out beside `a/b`. */
export async function listRemoteFiles({ api, projectId }: ProjectJob): Promise<RemoteFile[]> {
  const files = (await api.listFiles(projectId)).filter(
    ({ path }) => !isOwnPath(path) && isNameForDisk(path),
  );
  const folders = foldersOf(files.map(({ path }) => path));
  return files.filter(({ path }) => !folders.has(path));
}

/** Uploads the bytes of a binary file and returns their storage key. Undefined for a text, which needs none. */
export async function uploadBinaryBlob(
  { api, projectId }: Pick<ProjectJob, 'api' | 'projectId'>,
  { relPath, content, bytes, mimeType }: Pick<FileSnapshot, 'relPath' | 'content' | 'bytes' | 'mimeType'>,
): Promise<string | undefined> {
  if (content !== null || !bytes) return undefined;
  return (await api.uploadBlob(projectId, relPath, bytes, mimeType)).storageObjectPath;
}

/** Uploads a large file from disk and returns its storage key. Undefined if the file has changed since its capture. */
export async function uploadLargeFile(
  { api, projectId, reader }: ProjectJob,
  path: string,
  file: CapturedFile,
  mimeType: string,
): Promise<string | undefined> {
  const open = reader.openUnchanged(file);
  if (!open) return undefined;
  try {
    const bytes = { sizeBytes: file.stamp.sizeBytes, pieces: open.pieces() };
    const { storageObjectPath } = await api.uploadBlob(projectId, path, bytes, mimeType);
    return (await reader.readUnchanged(file)) && storageObjectPath;
  } finally {
    open.close();
  }
}

export function hasContent({ content, storageObjectPath }: RemoteFile): boolean {
  return typeof content === 'string' || Boolean(storageObjectPath);
}

/** Returns the hash of the platform's copy. A binary file must be downloaded for this. */
export async function hashRemote(job: ProjectJob, remote: RemoteFile): Promise<string> {
  if (typeof remote.content === 'string') return createHash('sha256').update(remote.content).digest('hex');
  return hashPieces(await fetchBytes(job, remote));
}

/**
 * Downloads the platform's copy into the folder and returns its hash. Returns undefined and keeps the local file if
 * that has changed since its capture. Does not rewrite an equal file.
 */
export async function takeRemote(
  job: ProjectJob,
  remote: RemoteFile,
  relPath: string,
  captured?: ExpectedFile,
): Promise<string | undefined> {
  const incoming = await receiveFile(job.folder, await fetchBytes(job, remote));
  const isPlaced = await placeFile(job.folder, relPath, incoming, captured);
  return isPlaced ? incoming.hash : undefined;
}

/** The platform lists a file but does not deliver it. Other files may still arrive. */
export class UndeliverableError extends QarnApiError {}

async function fetchBytes(
  { api, projectId }: ProjectJob,
  { content, storageObjectPath, mimeType, sizeBytes }: RemoteFile,
): Promise<Pieces> {
  if (typeof content === 'string') return [Buffer.from(content)];
  const pieces = await api.downloadBlob(projectId, storageObjectPath ?? '', mimeType).catch((error) => {
    const { message, status } = error as QarnApiError;
    throw status === 0 ? error : new UndeliverableError(message, status);
  });
  return sizeBytes > 0 ? refuseEmpty(pieces) : pieces;
}

/** Throws if no bytes arrive: a school's web filter may send an empty response, which must not replace a picture. */
async function* refuseEmpty(pieces: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let isEmpty = true;
  for await (const piece of pieces) {
    isEmpty = false;
    yield piece;
  }
  if (isEmpty) throw new UndeliverableError('empty_answer', 200);
}
