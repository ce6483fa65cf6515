import type { ConversationScopes } from '@zolt/agent-runtime/conversations/conversation-scope-store';
import type { ProvisionResult } from '@zolt/agent-runtime/protocol/learning';
import { isFreshProject } from '../../accounts/project-folders';
import type { HostReplacement } from '../../hosts/host-replacement';
import type { Learning } from '../learning';
import { promptGoesStaleAfterProvision } from '../project-memory-gate';
import { assertPackFolder, learnMissionFolder } from './mission-folders';
import { type AssetFolders, provisionTemplate, resolveTemplatesDir } from './starters';

/** Makes the open folder that of a pack, and lets the agent know. */
export async function provisionStarter(
  learning: Learning,
  scopes: ConversationScopes,
  replacement: HostReplacement,
  assets: AssetFolders,
  templateId: unknown,
): Promise<ProvisionResult> {
  const { account, workspaceRoot } = learning.captureWorkspace();
  if (typeof templateId !== 'string') throw new Error('unknown_template');
  assertPackFolder(workspaceRoot, templateId, scopes);
  const result = await provisionTemplate(resolveTemplatesDir(assets, templateId), templateId, workspaceRoot);
  const { status } = result;
  if (status === 'provisioned' || status === 'already') {
    learning.noteProvisioned({ workspaceRoot, templateId });
    learnMissionFolder(workspaceRoot, account.projectsBase, scopes);
  }
  // Whatever the student does next waits for it.
  void replacement.refreshHostAfterProvision({
    status,
    workspaceRoot,
    isStale: async ({ promptFacts }) =>
      promptGoesStaleAfterProvision({
        status,
        built: promptFacts,
        freshNow: await isFreshProject(workspaceRoot),
        gatedNow: learning.skipsProjectMemory(workspaceRoot),
      }),
  });
  return result;
}
