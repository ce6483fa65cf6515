import type { FileVersionRecord } from '@zolt/sync-engine/platform/platform-records';
import { isStaleSessionError, type SyncCore } from './core';
import type { SyncHost } from './sync-host';

/** Keeps a version of the project before and after each turn of the agent. */
export function createTurnSnapshots(core: SyncCore): Pick<SyncHost, 'onAiTurnStarted' | 'onAiTurnCompleted'> {
  const snapshot = (source: 'pre_ai_turn_guard' | 'ai_turn') => (turnId: string, projectId: string) => {
    const operation = core.findSessionOperation();
    if (!operation) return;
    const { engine, signal } = operation;
    if (core.getActive()?.projectId !== projectId) {
      const end = async () => engine.endTurn(projectId, turnId); // the student has left the project, which is still synced
      if (source === 'ai_turn') void core.enqueueCriticalMutation(end);
      return;
    }
    const files = engine.captureFiles(projectId); // now: the agent may have gone on when the queue gets to it

    const record = async () => {
      signal.throwIfAborted();
      let first: FileVersionRecord | undefined;
      const snapshot = engine.createSnapshot(projectId, { source, turnId, files }).finally(() => {
        if (source === 'ai_turn') first = engine.endTurn(projectId, turnId);
        else engine.beginTurn(projectId, turnId);
      });
      const version = (await snapshot).version ?? first;
      if (!version) return;
      signal.throwIfAborted();
      core.send('SYNC_VERSION_CREATED', {
        projectId,
        versionId: version.id,
        parentVersionId: (first ?? version).parentVersionId,
        sourceTurnId: turnId,
        source,
        createdAt: version.createdAt,
      });
    };

    core.enqueueCriticalMutation(record).catch((error) => {
      if (!isStaleSessionError(error)) console.warn(`[sync] ${source} snapshot failed`, error);
    });
  };
  return { onAiTurnStarted: snapshot('pre_ai_turn_guard'), onAiTurnCompleted: snapshot('ai_turn') };
}
