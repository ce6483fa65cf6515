import type { RemoteProject } from '@zolt/sync-engine/platform/platform-records';
import { type LinkedProject, lastSyncOf } from '@zolt/sync-engine/project/copied-folders';
import { REFRESH_TIMEOUT_MS, timeLimit } from '../service-client';
import { isStaleSessionError, type SessionOperation, type SyncCore } from './core';
import { activeProjectOf, downloadProject, finishDownload, listLinkedProjects } from './project-folders';
import type { SyncHostOptions } from './sync-host';

/**
 * Goes on with the project that the person worked in last, on this computer or else on any; with that of the
 * first folder, where one is named.
 */
export async function openMostRecentProject(
  core: SyncCore,
  operation: SessionOperation,
  { firstFolder, isAtWork = () => false }: Pick<SyncHostOptions, 'firstFolder' | 'isAtWork'>,
): Promise<void> {
  const { signal, token, workspaceRoot } = operation;
  const local = await listLinkedProjects(workspaceRoot);
  signal.throwIfAborted();
  // Whoever has a project here need not wait long to hear which of them are still theirs.
  const limits = local.length > 0 ? [signal, timeLimit(REFRESH_TIMEOUT_MS)] : [signal];
  const remote = await core
    .clientFor(token, AbortSignal.any(limits))
    .listProjects()
    .catch(() => undefined); // offline, the folders are still there
  signal.throwIfAborted();

  const owned = remote && new Set(remote.map(({ id }) => id));
  const timeOfUse = ({ folderPath, meta }: LinkedProject) =>
    folderPath === firstFolder ? Number.POSITIVE_INFINITY : lastSyncOf(meta);
  const candidates = local
    .filter(({ meta }) => owned?.has(meta.projectId) ?? true)
    .sort((a, b) => timeOfUse(b) - timeOfUse(a));
  for (const candidate of candidates) {
    if (!(await succeeds(() => finishDownload(operation, candidate)))) continue;
    return isAtWork() ? undefined : core.setActive(activeProjectOf(candidate), signal);
  }
  const newest = candidates.length === 0 && selectMostRecentRemoteProject(remote ?? []);
  if (!newest) return;
  await succeeds(async () => {
    const project = await downloadProject(operation, newest);
    signal.throwIfAborted();
    if (!isAtWork()) await core.setActive(project, signal);
  });

  /** A download that fails keeps the person from that project, not from the app. */
  async function succeeds(download: () => Promise<void>): Promise<boolean> {
    try {
      await download();
      signal.throwIfAborted();
      return true;
    } catch (error) {
      if (isStaleSessionError(error)) throw error;
      console.warn('[sync] cloud project auto-activation failed', error);
      return false;
    }
  }
}

export function selectMostRecentRemoteProject(projects: readonly RemoteProject[]): RemoteProject | undefined {
  return [...projects].sort((a, b) => timeOf(b) - timeOf(a) || (a.id < b.id ? -1 : 1))[0];
}

function timeOf({ updatedAt, createdAt }: RemoteProject): number {
  return parseTime(updatedAt) ?? parseTime(createdAt) ?? 0;
}

function parseTime(text: string | null): number | undefined {
  const time = Date.parse(text ?? '');
  return Number.isNaN(time) ? undefined : time;
}
