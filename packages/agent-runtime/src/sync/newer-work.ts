import { randomUUID } from 'node:crypto';
import { failureOf } from '@zolt/agent-protocol/failures';
import type { SessionOperation, SyncCore } from './core';
import type { ActiveProject } from './records';

/**
 * Brings what another computer has done in a project since the last sync, and sends what was done here, for which nobody
 * waits unless there is something to bring. What was edited here stays. Fails, and changes nothing, while the platform
 * gives no answer.
 */
export async function takeNewerWork(
  core: SyncCore,
  { engine }: SessionOperation,
  { projectId }: ActiveProject,
  assertStillWanted: () => void,
): Promise<void> {
  const pushing = engine.push(projectId).catch(() => 'unsynced' as const);
  /** A file that cannot be sent or fetched holds up no other. */
  const bringRest = () =>
    engine.push(projectId).catch((error) => {
      if (!('file' in (failureOf(error) ?? {}))) throw error;
    });
  if (!(await engine.hasNewerFiles(projectId))) return;
  const outcome = await pushing;
  if (!(await engine.hasNewerFiles(projectId))) return; // the push may have brought them
  await core.enqueueProjectOperation(async () => {
    assertStillWanted();
    const kept = { source: 'pre_ai_turn_guard', turnId: `pull_${randomUUID()}` };
    await engine.pull(projectId, kept, { sparesEdits: true }).catch(bringRest);
    engine.emitStatus({ kind: outcome === 'behind' ? 'idle' : outcome, projectId, updatedAt: Date.now() });
  });
}
