import { QarnApiError } from './platform/platform-client';
import type { VersionRestoreResponse } from './platform/platform-records';
import { readWayBack, writeWayBack } from './project/workspace-store';
import type { ProjectJob } from './project-job';
import { type FilesBefore, noteRestoreBegun, pullFolder, removeFiles } from './pull';
import { isPassing } from './sync-errors';
import { findWayBack, noteWayBack } from './way-back';

/** Brings the platform back to a version, and then the folder to the platform's files. What is written since stays. */
export async function restoreFolder(
  job: ProjectJob,
  versionId: string,
  options: { label?: string },
  before: FilesBefore,
): Promise<VersionRestoreResponse> {
  const { api, projectId, folder } = job;
  const lastWayBack = await readWayBack(folder.path);
  if (before.version) await noteWayBack(job, before.version, await findWayBack(job));
  const takeNoteBack = await noteRestoreBegun(job);
  const answer = await api.restoreVersion(projectId, versionId, options).catch(async (error) => {
    if (error instanceof QarnApiError && !isPassing(error)) {
      await takeNoteBack();
      await writeWayBack(folder.path, lastWayBack);
    }
    throw error;
  });
  const isUndone = before.version?.id === versionId; // a restore that was cut short
  await noteWayBack(job, (!isUndone && before.version) || answer.safetyNetVersion);
  // First, so that a pull that breaks off leaves no removed file that the next push would bring back.
  await removeFiles(job, answer.restored.deletedPaths, before);
  await pullFolder(job, before);
  return answer;
}
