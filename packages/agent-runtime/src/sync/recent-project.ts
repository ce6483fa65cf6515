import type { RemoteProject } from '@zolt/sync-engine/platform/platform-records';
import { lastSyncOf } from '@zolt/sync-engine/project/copied-folders';
import { REFRESH_TIMEOUT_MS, timeLimit } from '../service-client';
import { isStaleSessionError, type SessionOperation, type SyncCore } from './core';
import { findProjectOf } from './folder-owner';
import { activeProjectOf, downloadProject, finishDownload, listLinkedProjects } from './project-folders';
import type { ActiveProject } from './records';
import type { SyncHostOptions } from './sync-host';

/**
 * Opens the project of `firstFolder`, or else the one that was synced last on this computer, or else the newest one on
 * the platform.
 */
export async function openMostRecentProject(
  core: SyncCore,
  operation: SessionOperation,
  { isAtWork = () => false }: Pick<SyncHostOptions, 'isAtWork'>,
  firstFolder: string | undefined,
): Promise<void> {
  const { signal, token, workspaceRoot } = operation;
  const local = await listLinkedProjects(workspaceRoot);
  signal.throwIfAborted();
  // If there are local projects, waits only briefly for the platform to say which of them are still the student's.
  const limits = local.length > 0 ? [signal, timeLimit(REFRESH_TIMEOUT_MS)] : [signal];
  const client = core.clientFor(token, AbortSignal.any(limits));
  const remote = await client.listProjects().catch(() => undefined); // offline, the local projects can still be opened
  signal.throwIfAborted();

  const first = firstFolder && (await findProjectOf(firstFolder, operation, client, remote));
  signal.throwIfAborted();
  if (first) return open(first);
  const owned = remote && new Set(remote.map(({ id }) => id));
  const candidates = local
    .filter(({ meta }) => owned?.has(meta.projectId) ?? true)
    .sort((a, b) => lastSyncOf(b.meta) - lastSyncOf(a.meta));
  for (const candidate of candidates) {
    if (await succeeds(() => finishDownload(operation, candidate))) return open(activeProjectOf(candidate));
  }
  const newest = candidates.length === 0 && selectMostRecentRemoteProject(remote ?? []);
  if (!newest) return;
  await succeeds(async () => {
    const project = await downloadProject(operation, newest);
    signal.throwIfAborted();
    await open(project);
  });

  async function open(project: ActiveProject): Promise<void> {
    if (!isAtWork(project.folderPath)) await core.setActive(project, signal);
  }

  /** Returns false if the download fails: the app must open even without that project. */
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
