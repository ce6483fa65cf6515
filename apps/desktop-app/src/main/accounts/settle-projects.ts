import { migrateLegacyTokenFolders } from './legacy-migration';
import { gcStrandedCaches, type ReconcileReport, reconcileLocalCaches } from './local-cache-gc';
import type { Person } from './session-state';
import type { Stores } from './stores';

/** Brings the account's projects together in its folder, once each, and lets its conversations follow. Never fails. */
export async function settleProjects(
  { projectsBase, accountKey }: Person,
  accountId: string,
  /** Null when the platform did not tell: what only it can say whose it is stays for the next time. */
  ownedSet: ReadonlySet<string> | null,
  { accounts, conversations, scopes, missions }: Stores,
): Promise<void> {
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
        scopes.rewriteScopePaths(pathRewrites);
        missions.followFolders(pathRewrites);
      },
    });
    if (!ownedSet) return;
    const report = await reconcileLocalCaches({ base: projectsBase, ownedSet });
    const { removed } = await gcStrandedCaches({ report });
    const successors = successorsOf(removed, report);
    scopes.rewriteScopePaths(successors);
    missions.followFolders(successors);
  } catch (error) {
    console.error('[ZOLT] project identity migration/reconcile failed:', error);
  }
}

/** The copy of the same project that stays, for each folder that was deleted. */
function successorsOf(removed: readonly string[], report: ReconcileReport): Map<string, string> {
  const older = new Set([...report.gcCandidates, ...report.unpushedHeld]);
  const kept = report.ownedFolders.filter((project) => !older.has(project));
  const idOf = new Map(report.gcCandidates.map(({ folderPath, meta }) => [folderPath, meta?.projectId]));
  return new Map(
    removed.flatMap((folder) => {
      const successor = kept.find(({ meta }) => meta?.projectId === idOf.get(folder));
      return successor ? [[folder, successor.folderPath]] : [];
    }),
  );
}
