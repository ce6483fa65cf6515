import { isStaleSessionError, type SyncCore } from './core';
import type { SyncHost } from './sync-host';

/** Keeps a version of the project before and after each turn of the agent. The session tells the page of them. */
export function createTurnSnapshots(core: SyncCore): Pick<SyncHost, 'onAiTurnStarted' | 'onAiTurnCompleted'> {
  const snapshot = (source: 'pre_ai_turn_guard' | 'ai_turn') => (turnId: string, projectId: string) => {
    const operation = core.findSessionOperation();
    if (!operation) return;
    const { engine, signal } = operation;
    // The student may have gone on to another project; this one is still synced, and needs its versions all the same.
    if (engine.folderOf(projectId) === undefined) return;
    const files = engine.captureFiles(projectId); // now: the agent may have gone on when the queue gets to it

    const record = async () => {
      signal.throwIfAborted();
      await engine.createSnapshot(projectId, { source, turnId, files });
    };
    core.enqueueCriticalMutation('versions', record).catch((error) => {
      if (!isStaleSessionError(error)) console.warn(`[sync] ${source} snapshot failed`, error);
    });
  };
  return { onAiTurnStarted: snapshot('pre_ai_turn_guard'), onAiTurnCompleted: snapshot('ai_turn') };
}
