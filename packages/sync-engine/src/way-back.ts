import { createHash } from 'node:crypto';
import type { FileVersionRecord } from './platform/platform-records';
import type { CapturedFiles } from './project/folder-capture';
import { readWayBack, type WayBack, writeWayBack } from './project/workspace-store';
import type { ProjectJob } from './project-job';

type JobFolder = Pick<ProjectJob, 'folder' | 'projectId'>;

/**
 * Records the version to which the way back leads, before the platform's files replace the local ones. `isWork` tells
 * whether that version contains work of the student, rather than an old version that was restored.
 */
export async function noteWayBack(
  job: JobFolder,
  { id, createdAt }: Pick<FileVersionRecord, 'id' | 'createdAt'>,
  { isWork = true, last }: { isWork?: boolean; last?: WayBack | undefined } = {},
): Promise<void> {
  const { versionId, work = [] } = (await readWayBack(job.folder.path)) ?? {};
  await writeWayBack(job.folder.path, {
    projectId: job.projectId,
    versionId: id,
    createdAt,
    // A repeated restore records the same version again, which may be an old one.
    work: isWork && id !== versionId ? [...work, id] : work,
    last,
  });
}

/**
 * Lets the next restore find out whether the folder has changed since this restore. Leaves out files that were written
 * during the restore, so that they count as a change. Records no fingerprint after an undo: the folder then contains
 * work, to which the next way back must lead.
 */
export async function noteRestored(
  { folder, reader }: ProjectJob,
  versionId: string,
  before: CapturedFiles,
): Promise<void> {
  const wayBack = await readWayBack(folder.path);
  if (wayBack?.work?.includes(versionId)) {
    const work = wayBack.work.filter((id) => id !== versionId);
    return writeWayBack(folder.path, { ...wayBack, work });
  }
  const { files: lastSync } = await reader.readLastSync();
  const known = new Set([...before.files, ...Object.values(lastSync)].map(({ hash }) => hash));
  const files = (await reader.capture()).files.filter(({ hash }) => known.has(hash));
  if (wayBack) await writeWayBack(folder.path, { ...wayBack, fingerprint: fingerprintOf(files) });
}

export function fingerprintOf(files: CapturedFiles['files']): string {
  const hashes = files.map(({ relPath, hash }) => [relPath, hash]);
  return createHash('sha256').update(JSON.stringify(hashes)).digest('hex');
}

/** Call this once it is known whether a restore that got no response has happened. */
export async function settleWayBack({ folder }: JobFolder, hasHappened: boolean): Promise<void> {
  const wayBack = await readWayBack(folder.path);
  if (!wayBack?.last) return;
  await writeWayBack(folder.path, hasHappened ? { ...wayBack, last: undefined } : wayBack.last);
}

/** Undefined if the folder belongs to another project now. */
export async function findWayBack({ folder, projectId }: JobFolder): Promise<WayBack | undefined> {
  const wayBack = await readWayBack(folder.path);
  const found = wayBack?.last ?? wayBack; // repeating a restore that got no response needs the previous way back
  return found?.projectId === projectId ? found : undefined;
}
