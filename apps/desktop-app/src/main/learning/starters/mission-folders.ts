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

/** What a folder holds tells best to which pack it belongs, also when it came from another computer. */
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
 * The page makes a pack's folder, fills it and begins the mission there, one after another. Throws
 * "conversation_switched" when the student is in another one by now.
 */
export function assertStarterFolder(folder: string, starter: string, { scopes, packs }: PackStores): void {
  const isOfStarter = (packId: string | null) => packId !== null && packs.starterOf(packId) === starter;
  const isMeant = isOfStarter(scopes.missionPackFor(folder)) || readTemplateMarker(folder) === starter;
  const hasFolder = scopes.missionFolderClaims().some(({ packId }) => isOfStarter(packId));
  if (!isMeant && hasFolder) throw new Error('conversation_switched');
}
