import { randomUUID } from 'node:crypto';
import { failureOf } from '@zolt/agent-protocol/failures';
import type { SessionOperation, SyncCore } from './core';
import type { ActiveProject } from './records';

/**
 * Downloads what another computer changed in the project since the last sync, but replaces no file that was edited
 * here. Uploads local edits too, and waits for this upload only if there is something to download. If the platform does
 * not respond, throws and changes nothing.
 */
export async function takeNewerWork(
  core: SyncCore,
  { engine }: SessionOperation,
  { projectId }: ActiveProject,
  assertStillWanted: () => void,
): Promise<void> {
  const pushing = engine.push(projectId).catch(() => 'unsynced' as const);
  /** Syncs the remaining files after a failed pull. Ignores an error that concerns only a single file. */
  const syncRest = () =>
    engine.push(projectId).catch((error) => {
      if (!('file' in (failureOf(error) ?? {}))) throw error;
    });
  if (!(await engine.hasNewerFiles(projectId))) return;
  const outcome = await pushing;
  if (!(await engine.hasNewerFiles(projectId))) return; // the push may have downloaded the newer files already
  await core.enqueueProjectOperation(async () => {
    assertStillWanted();
    const kept = { source: 'pre_ai_turn_guard', turnId: `pull_${randomUUID()}` } as const;
    await engine.pull(projectId, kept, { sparesEdits: true }).catch(syncRest);
    engine.emitStatus({ kind: outcome === 'behind' ? 'idle' : outcome, projectId, updatedAt: Date.now() });
  });
}
