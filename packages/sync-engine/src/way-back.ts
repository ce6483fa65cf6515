import type { FileVersionRecord } from './platform/platform-records';
import { readWayBack, type WayBack, writeWayBack } from './project/workspace-store';
import type { ProjectJob } from './project-job';

type Place = Pick<ProjectJob, 'folder' | 'projectId'>;

/** Of a version that shows what the platform's files are about to replace. */
export function noteWayBack(
  { folder, projectId }: Place,
  { id, createdAt }: FileVersionRecord,
): Promise<void> {
  return writeWayBack(folder.path, { projectId, versionId: id, createdAt });
}

/** None in a folder that has come to belong to another project since. */
export async function findWayBack({ folder, projectId }: Place): Promise<WayBack | undefined> {
  const wayBack = await readWayBack(folder.path);
  return wayBack?.projectId === projectId ? wayBack : undefined;
}
