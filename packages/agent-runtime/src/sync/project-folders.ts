import { stat } from 'node:fs/promises';
import type { RemoteProject } from '@zolt/sync-engine/platform/platform-records';
import { type LinkedProject, sortOutCopies } from '@zolt/sync-engine/project/copied-folders';
import {
  listLocalProjects,
  projectFolder,
  readWorkspaceMeta,
  type WorkspaceMeta,
} from '@zolt/sync-engine/project/workspace-store';
import { WINDOWS_RESERVED } from '../portable-path';
import type { SessionOperation } from './core';
import type { ActiveProject } from './records';

type Place = Pick<SessionOperation, 'engine' | 'workspaceRoot'>;

/** Work that belongs to no project lies here. */
const FREE_FOLDER = 'default';

export async function listLinkedProjects(workspaceRoot: string): Promise<LinkedProject[]> {
  return (await sortOutCopies(await listLocalProjects(workspaceRoot))).keepers;
}

/** The folder's own name counts, not the one in its notes, which anybody can edit. */
export function activeProjectOf({ slug, folderPath, meta }: LinkedProject): ActiveProject {
  return { projectId: meta.projectId, slug, name: meta.name || slug, folderPath };
}

/**
 * Makes a project's folder and fills it from the platform, unless there is one. What has arrived before a failure
 * stays, and the next time goes on from there.
 */
export async function downloadProject(
  place: Place,
  remote: RemoteProject,
  { isNew = false }: { isNew?: boolean } = {},
): Promise<ActiveProject> {
  const { engine, workspaceRoot } = place;
  const { slug, meta } = await chooseFolder(place, remote, isNew);
  const folderPath = projectFolder(workspaceRoot, slug);
  try {
    if (meta) await finishDownload(place, { slug, meta });
    else await engine.createLocalProjectFromRemote({ ...remote, slug });
  } catch (error) {
    engine.detach(remote.id); // nothing may be pushed from half a project
    throw error;
  }
  return { projectId: remote.id, slug, name: remote.name, folderPath };
}

/** Fills a folder whose first download was broken off, so that the missing files do not look deleted. */
export async function finishDownload(
  { engine }: Place,
  { slug, meta }: Pick<LinkedProject, 'slug' | 'meta'>,
): Promise<void> {
  if (meta.lastPulledAt !== null || meta.lastPushedAt !== null) return;
  engine.attach(meta.projectId, slug);
  try {
    await engine.finishFirstPull(meta.projectId);
  } catch (error) {
    engine.detach(meta.projectId);
    throw error;
  }
}

/** The project's slug, unless a folder of that name holds something else. Comes with the notes of a folder that exists. */
async function chooseFolder(
  { engine, workspaceRoot }: Place,
  remote: RemoteProject,
  isNew: boolean,
): Promise<{ slug: string; meta?: WorkspaceMeta }> {
  for (let number = 1; ; number += 1) {
    const slug = number === 1 ? remote.slug : `${remote.slug}-${number}`;
    const folder = projectFolder(workspaceRoot, slug);
    const exists = await stat(folder).then(
      () => true,
      () => false,
    );
    const isTaken = slug.toLowerCase() === FREE_FOLDER || WINDOWS_RESERVED.test(slug);
    if (!exists && !isTaken) return { slug };
    if (exists && !isNew) await engine.repairFolder({ ...remote, slug });
    const meta = await readWorkspaceMeta(folder);
    if (meta?.projectId === remote.id) return { slug, meta };
  }
}
