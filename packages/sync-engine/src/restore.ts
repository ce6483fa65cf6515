import { hasNewerFiles } from './comparison/newer-files';
import { QarnApiError } from './platform/platform-client';
import type { VersionRestoreResponse } from './platform/platform-records';
import { readWayBack, writeWayBack } from './project/workspace-store';
import type { ProjectJob } from './project-job';
import { type FilesBefore, noteRestoreBegun, pullFolder, removeFiles } from './pull';
import { isPassing } from './sync-errors';
import { findWayBack, fingerprintOf, noteFingerprint, noteWayBack } from './way-back';

/** Brings the platform back to a version, and then the folder to the platform's files. What is written since stays. */
export async function restoreFolder(
  job: ProjectJob,
  versionId: string,
  options: { label?: string },
  before: FilesBefore,
): Promise<VersionRestoreResponse> {
  const { api, projectId, folder } = job;
  const lastWayBack = await readWayBack(folder.path);
  const wayBack = await findWayBack(job);
  // Without changes since the last restore, here or on another computer, its way back leads to the latest work.
  const isUnchanged = wayBack?.fingerprint === fingerprintOf(before.files) && !(await hasNewerFiles(job));
  const latest = isUnchanged ? { id: wayBack.versionId, createdAt: wayBack.createdAt } : before.version;
  // The way back must not lead to the version that is being restored.
  const replaced = [latest, before.version].find((version) => version && version.id !== versionId);
  if (replaced) await noteWayBack(job, replaced, wayBack);
  const takeNoteBack = await noteRestoreBegun(job);
  const answer = await api.restoreVersion(projectId, versionId, options).catch(async (error) => {
    if (error instanceof QarnApiError && !isPassing(error)) {
      await takeNoteBack();
      await writeWayBack(folder.path, lastWayBack);
    }
    throw error;
  });
  await noteWayBack(job, replaced ?? answer.safetyNetVersion);
  // First, so that a pull that breaks off leaves no removed file that the next push would bring back.
  await removeFiles(job, answer.restored.deletedPaths, before);
  await pullFolder(job, before);
  // An undo brings back the latest work itself, so the next restore must not take the folder for unchanged.
  if (latest?.id !== versionId) await noteFingerprint(job, before);
  return answer;
}
