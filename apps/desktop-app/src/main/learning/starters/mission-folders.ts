import type { ConversationScopes } from '@zolt/agent-runtime/conversations/conversation-scope-store';
import { listProjectFolders } from '../../accounts/project-folders';
import { readTemplateMarker } from './starters';

/** What a folder holds tells best to which pack it belongs, also when it came from another computer. */
export async function learnMissionFolders(projectsBase: string, scopes: ConversationScopes): Promise<void> {
  const claimed = scopes.missionFolderClaims().map(({ scope }) => scope);
  for (const folder of new Set([...claimed, ...(await listProjectFolders(projectsBase))])) {
    const claim = scopes.missionPackFor(folder);
    const packId = readTemplateMarker(folder);
    if (packId === null || !scopes.reconcileMissionFolder(folder, packId)) continue;
    console.log(
      claim === null
        ? `[ZOLT] mission folder learned: ${folder} → ${packId}`
        : `[ZOLT] mission folder corrected: ${folder} ${claim} → ${packId}`,
    );
  }
}
