import { mayBeEqual } from './comparison/classification';
import type { QarnApiClient } from './platform/platform-client';
import type { RemoteFile, RemoteProject } from './platform/platform-records';
import { type CapturedFile, createFolderReader } from './project/folder-capture';
import type { ZoltIgnorer } from './project/ignorer';
import type { ProjectFolder } from './project/project-folder';
import {
  hasWorkspaceMeta,
  newWorkspaceMeta,
  readWorkspaceMeta,
  writeWorkspaceMeta,
} from './project/workspace-store';

/**
 * Links a folder to its project again if the metadata in `.zolt` is lost but enough files match. The folder then counts
 * as never synced, so that every file is compared with the platform's.
 */
export async function repairFolder(
  folder: ProjectFolder,
  remote: RemoteProject,
  { apiClient, ignorer }: { apiClient: QarnApiClient; ignorer: ZoltIgnorer },
): Promise<void> {
  if (await readWorkspaceMeta(folder.path)) return;
  const { files } = await createFolderReader(folder, ignorer).capture();
  const remotes = await apiClient.listFiles(remote.id);
  const common = countCommonFiles(files, remotes);
  // Without a metadata file, the folder may never have belonged to a project, so more files must match.
  const isProjectFolder = hasWorkspaceMeta(folder.path)
    ? common > 0 || remotes.length === 0
    : common > remotes.length / 2;
  if (isProjectFolder) await writeWorkspaceMeta(folder.path, newWorkspaceMeta(remote));
}

function countCommonFiles(files: readonly CapturedFile[], remotes: readonly RemoteFile[]): number {
  const fileByPath = new Map(files.map((file) => [file.relPath, file]));
  return remotes.filter((remote) => {
    const file = fileByPath.get(remote.path);
    return file !== undefined && mayBeEqual(file, remote);
  }).length;
}
