import type { FileVersionRecord } from './platform/platform-records';
import { readWayBack, type WayBack, writeWayBack } from './project/workspace-store';
import type { ProjectJob } from './project-job';

type Place = Pick<ProjectJob, 'folder' | 'projectId'>;

/** Of a version that shows what the platform's files are about to replace. */
export function noteWayBack(
  { folder, projectId }: Place,
  { id, createdAt }: Pick<FileVersionRecord, 'id' | 'createdAt'>,
  last?: WayBack,
): Promise<void> {
  return writeWayBack(folder.path, { projectId, versionId: id, createdAt, last });
}

/** As soon as it is known whether a restore without an answer has happened. */
export async function settleWayBack({ folder }: Place, hasHappened: boolean): Promise<void> {
  const wayBack = await readWayBack(folder.path);
  if (!wayBack?.last) return;
  await writeWayBack(folder.path, hasHappened ? { ...wayBack, last: undefined } : wayBack.last);
}

/** None in a folder that has come to belong to another project since. */
export async function findWayBack({ folder, projectId }: Place): Promise<WayBack | undefined> {
  const wayBack = await readWayBack(folder.path);
  const found = wayBack?.last ?? wayBack; // whoever asks again for what got lost must get there
  return found?.projectId === projectId ? found : undefined;
}
