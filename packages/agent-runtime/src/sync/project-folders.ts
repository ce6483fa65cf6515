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

type Session = Pick<SessionOperation, 'engine' | 'workspaceRoot'>;

/** The folder for work that belongs to no project. */
const FREE_FOLDER = 'default';

export async function listLinkedProjects(workspaceRoot: string): Promise<LinkedProject[]> {
  return (await sortOutCopies(await listLocalProjects(workspaceRoot))).keepers;
}

/** Takes the slug from the folder's real name, because the slug in `meta` comes from a file that anybody can edit. */
export function activeProjectOf({ slug, folderPath, meta }: LinkedProject): ActiveProject {
  return { projectId: meta.projectId, slug, name: meta.name || slug, folderPath };
}

/**
 * Downloads the project into a new folder, or completes an earlier download. If the download breaks off, its files
 * stay, and the next attempt continues from there.
 */
export async function downloadProject(
  session: Session,
  remote: RemoteProject,
  { isNew = false }: { isNew?: boolean } = {},
): Promise<ActiveProject> {
  const { engine, workspaceRoot } = session;
  const { slug, meta } = await chooseFolder(session, remote, isNew);
  const folderPath = projectFolder(workspaceRoot, slug);
  try {
    if (meta) await finishDownload(session, { slug, meta });
    else await engine.createLocalProjectFromRemote({ ...remote, slug });
  } catch (error) {
    engine.detach(remote.id); // an incomplete project must not be pushed
    throw error;
  }
  return { projectId: remote.id, slug, name: remote.name, folderPath };
}

/** Completes a first download that was interrupted. Otherwise, sync would take the missing files for deleted ones. */
export async function finishDownload(
  { engine }: Session,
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

/**
 * Returns the name of the project's folder, such as "cats", or "cats-2" if that name is taken. Adds `meta` if the
 * project has this folder already.
 */
async function chooseFolder(
  { engine, workspaceRoot }: Session,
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
