import { dirname, join } from 'node:path';
import type { SyncHost } from '@zolt/agent-runtime/sync/sync-host';
import { type LinkedProject, sortOutCopies } from '@zolt/sync-engine/project/copied-folders';
import { listLocalProjects, renewSlug, unlinkFolder } from '@zolt/sync-engine/project/workspace-store';
import { migrateLegacyTokenFolders } from './legacy-migration';
import { gcStrandedCaches, type ReconcileReport, reconcileLocalCaches } from './local-cache-gc';
import { freeRootPath } from './project-folders';
import type { Person } from './session-state';
import type { Stores } from './stores';

/** Moves the account's projects into its folder, removes duplicates and updates the stored paths. Never fails. */
export async function settleProjects(
  { token, projectsBase, accountKey }: Person,
  accountId: string,
  /**
   * Ids of the account's projects. Null if the platform did not answer: folders of unclear ownership then stay where
   * they are.
   */
  ownedSet: ReadonlySet<string> | null,
  stores: Stores,
  sync: Pick<SyncHost, 'unlinkGoneProjects'>,
): Promise<void> {
  const { accounts, conversations, scopes, missions } = stores;
  try {
    const tokenHashes = accounts.getUnsettledTokens(accountId);
    await migrateLegacyTokenFolders({
      accountId,
      tokenHashes,
      ownedSet,
      accounts,
      rekey(pathRewrites) {
        for (const oldAccountKey of tokenHashes) {
          conversations.rekeyAccount({ oldAccountKey, newAccountKey: accountKey, pathRewrites });
        }
        followFolders(pathRewrites, stores);
      },
    });
    if (!ownedSet) return;
    const report = await reconcileLocalCaches({ base: projectsBase, ownedSet });
    const { keepers } = await sortOutCopies(report.ownedFolders);
    const { removed } = await gcStrandedCaches({ report });
    const successors = successorsOf(removed, report, keepers);
    scopes.rewriteScopePaths(successors);
    missions.followFolders(successors);
    await sync.unlinkGoneProjects(token, report.foreign);
  } catch (error) {
    console.error('[ZOLT] project identity migration/reconcile failed:', error);
  }
}

/** Handles project folders that were copied or renamed while the app was closed. Never fails. */
export async function settleFolders(projectsBase: string, stores: Stores): Promise<void> {
  try {
    const projects = await listLocalProjects(projectsBase);
    const { keepers, copies } = await sortOutCopies(projects);
    for (const { folderPath } of copies) await unlinkFolder(folderPath);

    const renamed = keepers.filter(({ slug, meta }) => slug !== meta.slug);
    const others = projects.filter((project) => !renamed.some((one) => one === project));
    const kept = new Set([freeRootPath(projectsBase), ...others.map(({ folderPath }) => folderPath)]);
    // Metadata can be edited: a slug must not point into another account's folder.
    const isGone = (folder: string) => dirname(folder) === projectsBase && !kept.has(folder);
    const moves = renamed
      .map(({ folderPath, meta }) => [join(projectsBase, meta.slug), folderPath] as const)
      .filter(([from]) => isGone(from));
    // Updates the stored paths in two steps, by way of temporary paths: a folder may have taken another folder's old
    // name.
    const temporaryPathOf = (folder: string) => `${folder}/`;
    followFolders(new Map(moves.map(([from, to]) => [from, temporaryPathOf(to)])), stores);
    followFolders(new Map(moves.map(([, to]) => [temporaryPathOf(to), to])), stores);
    for (const { folderPath } of renamed) await renewSlug(folderPath);
  } catch (error) {
    console.error('[ZOLT] the folders of the projects were not settled:', error);
  }
}

function followFolders(pathRewrites: ReadonlyMap<string, string>, stores: Stores): void {
  stores.scopes.rewriteScopePaths(pathRewrites);
  for (const store of [stores.conversations, stores.missions, stores.permissions, stores.ports]) {
    store.followFolders(pathRewrites);
  }
}

/** Maps each deleted folder to the remaining folder of the same project. */
function successorsOf(
  removed: readonly string[],
  { gcCandidates }: ReconcileReport,
  keepers: readonly LinkedProject[],
): Map<string, string> {
  const deleted = gcCandidates.filter(({ folderPath }) => removed.includes(folderPath));
  return new Map(
    deleted.flatMap(({ folderPath, meta }) => {
      const keeper = keepers.find((project) => project.meta.projectId === meta?.projectId);
      return keeper ? [[folderPath, keeper.folderPath]] : [];
    }),
  );
}
