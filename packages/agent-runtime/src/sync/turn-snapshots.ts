import type { SyncCore } from './core';
import type { SyncHost } from './sync-host';

/** Keeps a version of the project before and after each turn of the agent. The session tells the page of them. */
export function createTurnSnapshots(core: SyncCore): Pick<SyncHost, 'onAiTurnStarted' | 'onAiTurnCompleted'> {
  const snapshot = (source: 'pre_ai_turn_guard' | 'ai_turn') => (turnId: string, projectId: string) => {
    const operation = core.findSessionOperation();
    if (!operation) return;
    const { engine, signal } = operation;
    // The student may have gone on to another project; this one is still synced, and needs its versions all the same.
    if (engine.folderOf(projectId) === undefined) return;
    const recording = engine.createSnapshot(projectId, { source, turnId }).catch((error) => {
      if (!signal.aborted) console.warn(`[sync] ${source} snapshot failed`, error);
    });
    void core.enqueueCriticalMutation('versions', () => recording); // a change of session waits for it
  };
  return { onAiTurnStarted: snapshot('pre_ai_turn_guard'), onAiTurnCompleted: snapshot('ai_turn') };
}
