import { hasNewerFiles } from './comparison/newer-files';
import { QarnApiError } from './platform/platform-client';
import type { VersionRestoreResponse } from './platform/platform-records';
import { readWayBack, writeWayBack } from './project/workspace-store';
import type { ProjectJob } from './project-job';
import { type FilesBefore, noteRestoreBegun, pullFolder, removeFiles } from './pull';
import { isTemporary } from './sync-errors';
import { findWayBack, fingerprintOf, noteFingerprint, noteWayBack, UNDONE } from './way-back';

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
  if (replaced) await noteWayBack(job, replaced, { last: wayBack });
  const undoNote = await noteRestoreBegun(job);
  const answer = await api.restoreVersion(projectId, versionId, options).catch(async (error) => {
    if (error instanceof QarnApiError && !isTemporary(error)) {
      await undoNote();
      await writeWayBack(folder.path, lastWayBack);
    }
    throw error;
  });
  // An undo brings back the latest work itself, so the next restore must not treat the folder as unchanged.
  const isUndo = wayBack?.versionId === versionId && wayBack.fingerprint !== UNDONE;
  const fingerprint = isUndo && isUnchanged ? UNDONE : undefined;
  await noteWayBack(job, replaced ?? answer.safetyNetVersion, { fingerprint });
  // Remove these files before the pull. Otherwise an interrupted pull could leave them, and the next push would upload
  // them again.
  await removeFiles(job, answer.restored.deletedPaths, before);
  await pullFolder(job, before);
  if (!isUndo) await noteFingerprint(job, before);
  return answer;
}
