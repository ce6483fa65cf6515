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

/** What an operation on one attached project works with. */
export interface ProjectJob {
  projectId: string;
  folder: ProjectFolder;
  reader: FolderReader;
  /** Whatever leaves for the platform comes from a look of theirs. */
  turns: Pick<TurnVersions, 'glance' | 'look'>;
  ignorer: ZoltIgnorer;
  api: QarnApiClient;
  decide: ConflictPolicy;
  /** Questions about this project that nobody has answered yet. */
  unanswered: Set<string>;
  /** What the platform has taken into no version, by its paths, with the hash: to send it again would take long. */
  refusals: Map<string, string | undefined>;
  /** Makes a version that shows the folder as it is, and whose parent shows the platform's files. */
  keepFiles(): Promise<RecordedVersion>;
}

export interface RecordedVersion {
  /** Null when nothing has changed. */
  version: FileVersionRecord | null;
  /** What the platform refuses, by its paths: no version holds these files as they are. */
  refused: string[];
}

/** A folder that has come to belong to another project must not be mixed with this one. */
export async function requireMeta({ folder, projectId }: ProjectJob): Promise<WorkspaceMeta> {
  const meta = await readWorkspaceMeta(folder.path);
  if (meta?.projectId !== projectId) throw failureError('workspace_meta_missing', 'folderGone');
  return meta;
}

/** Leaves out what this disk cannot hold, such as a file whose name others use as a folder's. */
export async function listRemoteFiles({ api, projectId }: ProjectJob): Promise<RemoteFile[]> {
  const files = (await api.listFiles(projectId)).filter(
    ({ path }) => !isOwnPath(path) && isNameForDisk(path),
  );
  const folders = foldersOf(files.map(({ path }) => path));
  return files.filter(({ path }) => !folders.has(path));
}

/** Gives the storage key of a binary file's bytes; a text needs none. */
export async function uploadBinaryBlob(
  { api, projectId }: Pick<ProjectJob, 'api' | 'projectId'>,
  { relPath, content, bytes, mimeType }: Pick<FileSnapshot, 'relPath' | 'content' | 'bytes' | 'mimeType'>,
): Promise<string | undefined> {
  if (content !== null || !bytes) return undefined;
  return (await api.uploadBlob(projectId, relPath, bytes, mimeType)).storageObjectPath;
}

/** The same for a file whose bytes are still on the disk: undefined when it has changed before they were sent. */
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

/** Of the platform's copy, whose bytes have to come down for it. */
export async function hashRemote(job: ProjectJob, remote: RemoteFile): Promise<string> {
  if (typeof remote.content === 'string') return createHash('sha256').update(remote.content).digest('hex');
  return hashPieces(await fetchBytes(job, remote));
}

/**
 * Puts the platform's copy into the folder and gives its hash. Undefined when the file is no longer what was captured:
 * what somebody writes while the copy comes down stays. An equal file stays untouched.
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

/** The platform lists a file, and does not give it. Others may come. */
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

/** A school's filter may answer with nothing at all, which must not take a picture's place. */
async function* refuseEmpty(pieces: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let isEmpty = true;
  for await (const piece of pieces) {
    isEmpty = false;
    yield piece;
  }
  if (isEmpty) throw new UndeliverableError('empty_answer', 200);
}
