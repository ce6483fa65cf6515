import { hasNewerFiles } from './comparison/newer-files';
import { QarnApiError } from './platform/platform-client';
import type { VersionRestoreResponse } from './platform/platform-records';
import { readWayBack, writeWayBack } from './project/workspace-store';
import type { ProjectJob } from './project-job';
import { type FilesBefore, noteRestoreBegun, pullFolder, removeFiles } from './pull';
import { isTemporary } from './sync-errors';
import { findWayBack, fingerprintOf, noteRestored, noteWayBack } from './way-back';

/** Restores a version on the platform and then updates the folder. Keeps files that were edited since `before`. */
export async function restoreFolder(
  job: ProjectJob,
  versionId: string,
  options: { label?: string },
  before: FilesBefore,
): Promise<VersionRestoreResponse> {
  const { api, projectId, folder } = job;
  const lastWayBack = await readWayBack(folder.path);
  const wayBack = await findWayBack(job);
  // If nothing has changed since the last restore, here or on another computer, the way back of that restore still
  // leads to the latest work.
  const isUnchanged = wayBack?.fingerprint === fingerprintOf(before.files) && !(await hasNewerFiles(job));
  const latest = isUnchanged ? { id: wayBack.versionId, createdAt: wayBack.createdAt } : before.version;
  // The way back must not lead to the version that is being restored.
  const replaced = [latest, before.version].find((version) => version && version.id !== versionId);
  // An undo in an unchanged folder replaces only the old version that the last restore has brought there.
  const isWork = !isUnchanged || replaced === latest;
  if (replaced) await noteWayBack(job, replaced, { isWork, last: wayBack });
  const undoNote = await noteRestoreBegun(job);
  const answer = await api.restoreVersion(projectId, versionId, options).catch(async (error) => {
    if (error instanceof QarnApiError && !isTemporary(error)) {
      await undoNote();
      await writeWayBack(folder.path, lastWayBack);
    }
    throw error;
  });
  await noteWayBack(job, replaced ?? answer.safetyNetVersion, { isWork });
  // Remove these files before the pull. Otherwise an interrupted pull could leave them, and the next push would upload
  // them again.
  await removeFiles(job, answer.restored.deletedPaths, before);
  await pullFolder(job, before);
  await noteRestored(job, versionId, before);
  return answer;
}
