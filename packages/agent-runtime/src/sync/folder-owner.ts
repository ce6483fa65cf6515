import { failureOf } from '@zolt/agent-protocol/failures';
import type { QarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import type { RemoteProject } from '@zolt/sync-engine/platform/platform-records';
import { type LinkedProject, sortOutCopies } from '@zolt/sync-engine/project/copied-folders';
import {
  type LocalProject,
  listLocalProjects,
  readWorkspaceMeta,
  unlinkFolder,
} from '@zolt/sync-engine/project/workspace-store';
import type { SessionOperation } from './core';
import { activeProjectOf, finishDownload } from './project-folders';
import type { ActiveProject } from './records';

/**
 * The student's projects on the platform. Undefined if the platform did not respond: folders then open without a check
 * of their owner.
 */
type OwnedProjects = readonly RemoteProject[] | undefined;

/**
 * Returns the project of a folder that is about to open, or null if the folder belongs to none of the student's
 * projects. Repairs the link between folder and project first. Never throws: the folder can open without a project.
 */
export async function findProjectOf(
  folderPath: string,
  operation: SessionOperation,
  client: QarnApiClient,
  owned: OwnedProjects,
): Promise<ActiveProject | null> {
  try {
    const project = await repairLink(folderPath, operation, client, owned);
    if (!project) return null;
    await finishDownload(operation, project);
    return activeProjectOf(project);
  } catch (error) {
    console.warn('[sync] a folder opens without its project:', error);
    return null;
  }
}

async function repairLink(
  folderPath: string,
  { workspaceRoot, engine }: SessionOperation,
  client: QarnApiClient,
  owned: OwnedProjects,
): Promise<LinkedProject | undefined> {
  const projects = await listLocalProjects(workspaceRoot);
  const folder = projects.find((project) => project.folderPath === folderPath);
  if (!folder) return undefined;
  const { keepers, copies } = await sortOutCopies(projects);
  const idOf = ({ meta }: LocalProject) => meta?.projectId;
  if (copies.some((copy) => copy.folderPath === folderPath)) await unlinkFolder(folderPath);
  else if (!folder.meta) {
    const lost = owned?.find(({ slug }) => slug === folder.slug);
    if (lost && !keepers.some((keeper) => idOf(keeper) === lost.id)) await engine.repairFolder(lost);
  } else if (owned && !owned.some(({ id }) => id === idOf(folder))) {
    await unlinkIfGone(folder, client);
    return undefined;
  }
  const meta = await readWorkspaceMeta(folderPath);
  return meta ? { ...folder, meta } : undefined;
}

/**
 * Unlinks a folder whose project no longer exists. Requests the project itself, because the list of projects may be
 * incomplete.
 */
export async function unlinkIfGone({ folderPath, meta }: LocalProject, client: QarnApiClient): Promise<void> {
  if (!meta) return;
  try {
    await client.getProject(meta.projectId);
  } catch (error) {
    if (failureOf(error)?.code === 'cloudCopyGone') await unlinkFolder(folderPath);
  }
}
