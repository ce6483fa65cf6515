import { createHash } from 'node:crypto';
import type { FileVersionRecord } from './platform/platform-records';
import type { CapturedFiles } from './project/folder-capture';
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

/**
 * Lets the next restore find out whether the folder has changed since this one. Leaves out files that were written during
 * the restore, so that they count as a change.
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
