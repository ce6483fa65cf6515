import { createHash } from 'node:crypto';
import type { QarnApiClient } from './platform/platform-client';
import type { RemoteFile, RemoteProject } from './platform/platform-records';
import { type CapturedFile, createFolderReader } from './project/folder-capture';
import type { ZoltIgnorer } from './project/ignorer';
import type { ProjectFolder } from './project/project-folder';
import { isMetaDamaged, newWorkspaceMeta, writeWorkspaceMeta } from './project/workspace-store';

/**
 * Takes a folder in again that bears the project's name and holds files of it, but whose notes nobody can read. It
 * counts as never synced, so that every file is compared with the platform's.
 */
export async function repairFolder(
  folder: ProjectFolder,
  remote: RemoteProject,
  { apiClient, ignorer }: { apiClient: QarnApiClient; ignorer: ZoltIgnorer },
): Promise<void> {
  if (!(await isMetaDamaged(folder.path))) return;
  const { files } = await createFolderReader(folder, ignorer).capture();
  const remotes = await apiClient.listFiles(remote.id);
  if (remotes.length > 0 && !haveCommonFile(files, remotes)) return;
  await writeWorkspaceMeta(folder.path, newWorkspaceMeta(remote));
}

function haveCommonFile(files: readonly CapturedFile[], remotes: readonly RemoteFile[]): boolean {
  const fileByPath = new Map(files.map((file) => [file.relPath, file]));
  return remotes.some(({ path, content, sizeBytes }) => {
    const file = fileByPath.get(path);
    if (content === null) return file?.stamp.sizeBytes === sizeBytes;
    return file?.hash === createHash('sha256').update(content).digest('hex');
  });
}
