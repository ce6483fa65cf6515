/*
 * Works out where a student's work on a pack lives by combining starter markers, recorded claims
 * and what exists on disk. The lookup first gathers candidate folders, then picks one, and only
 * then asks the sync host for the project that belongs to it. Its answer separates a folder that
 * is open, one that is elsewhere, none, and a state that cannot be determined.
 */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { ConversationScopes } from '@zolt/agent-runtime/conversations/conversation-scope-store';
import type { PackFolderStatus } from '@zolt/agent-runtime/protocol/learning';
import type { LocalProjectSummary } from '@zolt/agent-runtime/sync/records';
import type { SyncHost } from '@zolt/agent-runtime/sync/sync-host';
import { OWN_FOLDER } from '@zolt/sync-engine/project/project-paths';
import { listProjectFolders } from '../../accounts/project-folders';
import type { Account } from '../../accounts/session-state';
import type { Stores } from '../../accounts/stores';
import type { Workspace } from '../learning';

/** Finds the folder in which the student works on a pack, so that the next mission can start there. */
export async function findPackFolder(
  { account: { projectsBase }, workspaceRoot }: Workspace,
  packId: string,
  { missions, scopes, packs }: Stores,
  sync: Pick<SyncHost, 'listProjects'>,
): Promise<PackFolderStatus> {
  const marked = (await listProjectFolders(projectsBase)).filter(
    (folder) => packs.packOf(folder, scopes.missionPackFor(folder)) === packId,
  );
  // Claims may name folders outside this projects folder, so only its direct children count.
  // Deleted ones stay in this list because they are needed below to name a lost folder.
  const claimed = scopes
    .missionFolderClaims()
    .flatMap(({ scope, packId: claim }) =>
      claim === packId && dirname(scope) === projectsBase ? scope : [],
    );
  // Any claim, even on a deleted folder, rules out an interrupted first start.
  const begun = claimed.length === 0 ? await findBegunFolder(projectsBase, packId) : undefined;
  // The order is the priority when no mission decides. A folder may occur twice, which is harmless
  // for the searches below.
  const folders = [...marked, ...claimed.filter((folder) => existsSync(folder)), ...(begun ? [begun] : [])];
  const hasMission = (folder: string) => missions.readMission(folder)?.packId === packId;
  if (folders.includes(workspaceRoot)) return { status: 'here' };
  const target = folders.find(hasMission) ?? folders[0];
  if (target === undefined) {
    // Prefers the deleted folder whose mission is still stored, or else takes the last claim.
    const lost = claimed.find(hasMission) ?? claimed.at(-1);
    return { status: 'none', ...(lost !== undefined && { lostFolder: basename(lost) }) };
  }

  let projects: LocalProjectSummary[];
  try {
    projects = await sync.listProjects();
  } catch (error) {
    console.warn('[ZOLT] findPackFolder: listProjects failed:', error);
    return { status: 'unknown' };
  }
  const project = projects.find(({ folderPath }) => folderPath === target);
  // An empty list says nothing about the target, but a filled list without it means that the
  // project is not there.
  if (!project?.projectId) return { status: projects.length === 0 ? 'unknown' : 'none' };
  const { slug, folderPath, projectId, name } = project;
  return { status: 'elsewhere', project: { slug, folderPath, projectId, name } };
}

/** Returns the packs that have a folder on this computer. */
export function listPacksWithFolder(
  { projectsBase }: Pick<Account, 'projectsBase'>,
  scopes: Pick<ConversationScopes, 'missionFolderClaims'>,
): string[] {
  return scopes
    .missionFolderClaims()
    .flatMap(({ scope, packId }) => (dirname(scope) === projectsBase && existsSync(scope) ? packId : []));
}

/** Finds the empty project that an interrupted first start of a pack has left. Such a project has the pack's name. */
async function findBegunFolder(projectsBase: string, packId: string): Promise<string | undefined> {
  const named = (await listProjectFolders(projectsBase)).find((folder) => basename(folder) === packId);
  const names = named === undefined ? [] : await readdir(named);
  // An empty folder passes too. If no folder has the pack's name, the list is empty and the result
  // is undefined.
  return names.every((name) => name === OWN_FOLDER) ? named : undefined;
}
