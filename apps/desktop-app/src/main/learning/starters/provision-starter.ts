/*
 * Runs one request to copy a starter: it checks the request, copies the files, records the result
 * and then lets the host refresh its prompt. The folder is captured once at the start, so a switch
 * during the copying cannot redirect the later steps.
 */
import type { ProvisionResult } from '@zolt/agent-runtime/protocol/learning';
import { isFreshProject } from '../../accounts/project-folders';
import type { Stores } from '../../accounts/stores';
import type { HostReplacement } from '../../hosts/host-replacement';
import type { Learning } from '../learning';
import { promptGoesStaleAfterProvision } from '../project-memory-gate';
import { assertStarterFolder, learnMissionFolder } from './mission-folders';
import { type AssetFolders, provisionTemplate, resolveTemplatesDir } from './starters';

/** Copies a pack's starter into the open folder, and updates the agent's prompt if necessary. */
export async function provisionStarter(
  learning: Learning,
  stores: Stores,
  replacement: HostReplacement,
  assets: AssetFolders,
  templateId: unknown,
): Promise<ProvisionResult> {
  const { account, workspaceRoot } = learning.captureWorkspace();
  if (typeof templateId !== 'string') throw new Error('unknown_template');
  // Must come before the copying, so that a wrong folder is refused while it is still untouched.
  assertStarterFolder(workspaceRoot, templateId, stores);
  const result = await provisionTemplate(resolveTemplatesDir(assets, templateId), templateId, workspaceRoot);
  const { status } = result;
  // Learning the folder reads the marker, which exists only after these two outcomes. "already" is
  // included because the claim may still be missing or outdated.
  if (status === 'provisioned' || status === 'already') {
    learning.noteProvisioned({ workspaceRoot, templateId });
    learnMissionFolder(workspaceRoot, account.projectsBase, stores);
  }
  // Not awaited, because the student's next message waits for the rebuild anyway.
  void replacement.refreshHostAfterProvision({
    status,
    workspaceRoot,
    // Passed as a function, so the folder's freshness is read when the host asks, after the
    // copying.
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
