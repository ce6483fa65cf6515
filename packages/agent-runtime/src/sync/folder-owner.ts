import { type QarnApiClient, QarnApiError } from '@zolt/sync-engine/platform/platform-client';
import type { RemoteProject } from '@zolt/sync-engine/platform/platform-records';
import { sortOutCopies } from '@zolt/sync-engine/project/copied-folders';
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
 * The project of a folder that is about to be opened, null when it belongs to none of the person's. What its notes say
 * wrongly about that is put right before.
 */
export async function findProjectOf(
  folderPath: string,
  operation: SessionOperation,
  client: QarnApiClient,
  /** The person's projects; undefined when the platform gives no answer: work goes on without it. */
  owned: readonly RemoteProject[] | undefined,
): Promise<ActiveProject | null> {
  const projects = await listLocalProjects(operation.workspaceRoot);
  const folder = projects.find((project) => project.folderPath === folderPath);
  if (!folder) return null;
  const { keepers, copies } = await sortOutCopies(projects);
  if (copies.some((copy) => copy.folderPath === folderPath)) {
    await unlinkFolder(folderPath);
    return null;
  }
  if (owned && !folder.meta) {
    const lost = owned.find(({ slug }) => slug === folder.slug);
    if (lost && !keepers.some(({ meta }) => meta.projectId === lost.id)) {
      await operation.engine.repairFolder(lost);
    }
  }
  const meta = await readWorkspaceMeta(folderPath);
  if (!meta) return null;
  if (owned && !owned.some(({ id }) => id === meta.projectId)) {
    await unlinkIfGone({ ...folder, meta }, client);
    return null;
  }
  const project = { ...folder, meta };
  try {
    await finishDownload(operation, project);
    return activeProjectOf(project);
  } catch (error) {
    console.warn('[sync] a folder opens without its project:', error);
    return null;
  }
}

/** Asks for the project itself: one that a list lacks may be there all the same. */
export async function unlinkIfGone({ folderPath, meta }: LocalProject, client: QarnApiClient): Promise<void> {
  if (!meta) return;
  try {
    await client.getProject(meta.projectId);
  } catch (error) {
    const isGone = error instanceof QarnApiError && error.status === 404 && error.body !== null;
    if (isGone) await unlinkFolder(folderPath);
  }
}
