import { createHash } from 'node:crypto';
import type { FileVersionRecord } from './platform/platform-records';
import type { CapturedFiles } from './project/folder-capture';
import { readWayBack, type WayBack, writeWayBack } from './project/workspace-store';
import type { ProjectJob } from './project-job';

/** Replaces the fingerprint after an undo: the way back then leads to the old version that the undo has replaced. */
export const UNDONE = 'undone';

type JobFolder = Pick<ProjectJob, 'folder' | 'projectId'>;

/** Records the version to which the way back leads, before the platform's files replace the local ones. */
export function noteWayBack(
  { folder, projectId }: JobFolder,
  { id, createdAt }: Pick<FileVersionRecord, 'id' | 'createdAt'>,
  more: Pick<WayBack, 'fingerprint' | 'last'> = {},
): Promise<void> {
  return writeWayBack(folder.path, { projectId, versionId: id, createdAt, ...more });
}

/**
 * Lets the next restore find out whether the folder has changed since this restore. Leaves out files that were written
 * during the restore, so that they count as a change.
 */
export async function noteFingerprint({ folder, reader }: ProjectJob, before: CapturedFiles): Promise<void> {
  const wayBack = await readWayBack(folder.path);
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
