import { freeRootPath, listProjectFolders } from '../../accounts/project-folders';
import type { Stores } from '../../accounts/stores';
import { readTemplateMarker } from './starters';

type PackStores = Pick<Stores, 'scopes' | 'packs'>;

export async function learnMissionFolders(projectsBase: string, stores: PackStores): Promise<void> {
  const claimed = stores.scopes.missionFolderClaims().map(({ scope }) => scope);
  for (const folder of new Set([...claimed, ...(await listProjectFolders(projectsBase))])) {
    learnMissionFolder(folder, projectsBase, stores);
  }
}

/** Records to which pack a folder belongs, judging by its starter. Also works for folders from other computers. */
export function learnMissionFolder(
  folder: string,
  projectsBase: string | undefined,
  { scopes, packs }: PackStores,
): void {
  if (folder === freeRootPath(projectsBase)) return;
  const claim = scopes.missionPackFor(folder);
  const packId = packs.packOf(folder, claim);
  if (packId === null || !scopes.reconcileMissionFolder(folder, packId)) return;
  console.log(
    claim === null
      ? `[ZOLT] mission folder learned: ${folder} → ${packId}`
      : `[ZOLT] mission folder corrected: ${folder} ${claim} → ${packId}`,
  );
}

/**
 * Throws "conversation_switched" if the student has left the pack's folder. The page creates the folder, copies the
 * starter and starts the mission in separate requests, and the student may open another folder in between.
 */
export function assertStarterFolder(folder: string, starter: string, { scopes, packs }: PackStores): void {
  const isOfStarter = (packId: string | null) => packId !== null && packs.starterOf(packId) === starter;
  const isRightFolder = isOfStarter(scopes.missionPackFor(folder)) || readTemplateMarker(folder) === starter;
  const hasFolder = scopes.missionFolderClaims().some(({ packId }) => isOfStarter(packId));
  if (!isRightFolder && hasFolder) throw new Error('conversation_switched');
}
