import { sep } from 'node:path';
import type { SyncEngine } from '@zolt/sync-engine/sync-engine';
import type { SendToRenderer } from '../protocol';
import { raceAbort } from '../race-abort';
import { createSerialChain } from '../serial-chain';
import { STALE_SESSION } from './core';
import type { ActiveProject } from './records';

export type ActiveProjectListener = (project: ActiveProject | null) => Promise<void>;

/** Knows which project the agent works in, and changes it. */
export interface ActiveProjectOwner {
  get(): ActiveProject | null;
  onChanged(listener: ActiveProjectListener): void;
  /** Settles when the app has moved to the project's folder; a failure leaves the project before. */
  set(project: ActiveProject | null, signal: AbortSignal): Promise<void>;
  /** Drops a project that does not lie in this folder of projects, without a word. */
  forgetOutside(workspaceRoot: string): void;
  /** Settles when no change is under way. */
  idle(): Promise<void>;
}

export function createActiveProjectOwner(
  sendToRenderer: SendToRenderer,
  currentEngine: () => SyncEngine | null,
): ActiveProjectOwner {
  const chain = createSerialChain();
  const listeners: ActiveProjectListener[] = [];
  let active: ActiveProject | null = null;

  async function apply(project: ActiveProject | null, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    const previous = active;
    const engine = currentEngine();
    active = project; // whoever asks during the move already gets the new one
    try {
      if (project && engine) attach(engine, project);
      const moved = Promise.all(listeners.map((listener) => listener(project)));
      await raceAbort(moved, signal, STALE_SESSION);
      signal.throwIfAborted();
    } catch (error) {
      active = previous;
      if (engine && project?.folderPath !== previous?.folderPath) reattach(engine, project, previous);
      throw error;
    }
    sendToRenderer('SYNC_STATUS_CHANGED', statusOf(project));
  }

  return {
    get: () => active,
    onChanged: (listener) => void listeners.push(listener),
    set: (project, signal) => chain.run(() => apply(project, signal)),
    forgetOutside(workspaceRoot) {
      if (!active?.folderPath.startsWith(workspaceRoot + sep)) active = null;
    },
    idle: chain.idle,
  };
}

/** Of a project with several folders, the one that the agent works in is synced. */
function attach(engine: SyncEngine, { projectId, slug, folderPath }: ActiveProject): void {
  if (engine.folderOf(projectId) !== folderPath) engine.detach(projectId);
  engine.attach(projectId, slug);
}

function reattach(engine: SyncEngine, failed: ActiveProject | null, previous: ActiveProject | null): void {
  try {
    if (failed) engine.detach(failed.projectId);
    if (previous) attach(engine, previous);
  } catch (error) {
    console.warn('[sync] active-project attachment rollback failed', error);
  }
}

function statusOf(project: ActiveProject | null) {
  const updatedAt = Date.now();
  if (!project) {
    return { kind: 'detached', projectId: null, projectName: null, folderPath: null, updatedAt } as const;
  }
  const { projectId, name, folderPath } = project;
  return {
    kind: 'idle',
    projectId,
    projectName: name,
    folderPath,
    detail: folderPath,
    updatedAt,
  } as const;
}
