import type { ConversationScopes } from '@zolt/agent-runtime/conversations/conversation-scope-store';
import { freeRootPath, listProjectFolders } from '../../accounts/project-folders';
import { readTemplateMarker } from './starters';

export async function learnMissionFolders(projectsBase: string, scopes: ConversationScopes): Promise<void> {
  const claimed = scopes.missionFolderClaims().map(({ scope }) => scope);
  for (const folder of new Set([...claimed, ...(await listProjectFolders(projectsBase))])) {
    learnMissionFolder(folder, projectsBase, scopes);
  }
}

/** What a folder holds tells best to which pack it belongs, also when it came from another computer. */
export function learnMissionFolder(
  folder: string,
  projectsBase: string | undefined,
  scopes: ConversationScopes,
): void {
  if (folder === freeRootPath(projectsBase)) return;
  const claim = scopes.missionPackFor(folder);
  const packId = readTemplateMarker(folder);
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
export function assertPackFolder(folder: string, packId: unknown, scopes: ConversationScopes): void {
  const isOfPack = scopes.missionPackFor(folder) === packId || readTemplateMarker(folder) === packId;
  const hasFolder = scopes.missionFolderClaims().some((claim) => claim.packId === packId);
  if (!isOfPack && hasFolder) throw new Error('conversation_switched');
}
