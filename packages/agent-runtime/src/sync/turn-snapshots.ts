import type { VersionSource } from '@zolt/sync-engine/versions';
import type { SyncCore } from './core';
import type { SyncHost } from './sync-host';

/**
 * Saves a version of the project before and after each turn of the agent. The session reports each version to the page.
 */
export function createTurnSnapshots(core: SyncCore): Pick<SyncHost, 'onAiTurnStarted' | 'onAiTurnCompleted'> {
  const snapshot = (source: VersionSource) => (turnId: string, projectId: string, isReadOnly?: boolean) => {
    const operation = core.findSessionOperation();
    if (!operation) return;
    const { engine, signal } = operation;
    // The student may have switched to another project. The turn's project still gets its version while it is synced.
    if (engine.folderOf(projectId) === undefined) return;
    const recording = engine.createSnapshot(projectId, { source, turnId, isReadOnly }).catch((error) => {
      if (!signal.aborted) console.warn(`[sync] ${source} snapshot failed`, error);
    });
    void core.enqueueCriticalMutation('versions', () => recording); // makes a change of session wait for the version
  };
  return { onAiTurnStarted: snapshot('pre_ai_turn_guard'), onAiTurnCompleted: snapshot('ai_turn') };
}
