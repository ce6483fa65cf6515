import type { ConflictPolicy } from './classification';
import type { FolderReader } from './folder-capture';
import { hashBytes } from './folder-capture';
import type { ZoltIgnorer } from './ignorer';
import { foldersOf } from './name-clashes';
import type { QarnApiClient } from './platform-client';
import type { RemoteFile } from './platform-records';
import type { FileSnapshot } from './project-files';
import { isNameForDisk, isOwnPath } from './project-paths';
import { writeLocalFileBytes } from './project-writes';
import { readWorkspaceMeta, type WorkspaceMeta } from './workspace-store';

/** What an operation on one attached project works with. */
export interface ProjectJob {
  projectId: string;
  folder: string;
  reader: FolderReader;
  ignorer: ZoltIgnorer;
  api: QarnApiClient;
  decide: ConflictPolicy;
}

/** A folder that has come to belong to another project must not be mixed with this one. */
export async function requireMeta({ folder, projectId }: ProjectJob): Promise<WorkspaceMeta> {
  const meta = await readWorkspaceMeta(folder);
  if (meta?.projectId !== projectId) throw new Error('workspace_meta_missing');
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

/** Gives the hash of what it wrote, undefined when the platform has no content for the file. */
export async function writeRemoteToDisk(
  job: ProjectJob,
  remote: RemoteFile,
  relPath: string,
): Promise<string | undefined> {
  const bytes = await fetchContent(job, remote);
  return bytes && writeContent(job, relPath, bytes);
}

/** May take a while: whoever must not replace an edit looks at the folder again before writing. */
export async function fetchContent(
  { api, projectId }: ProjectJob,
  { content, storageObjectPath }: RemoteFile,
): Promise<Uint8Array | undefined> {
  if (typeof content === 'string') return Buffer.from(content);
  return storageObjectPath ? api.downloadBlob(projectId, storageObjectPath) : undefined;
}

/** Gives the content's hash. */
export async function writeContent(
  { folder }: ProjectJob,
  relPath: string,
  bytes: Uint8Array,
): Promise<string> {
  await writeLocalFileBytes(folder, relPath, bytes);
  return hashBytes(bytes);
}
