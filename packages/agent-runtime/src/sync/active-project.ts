import { sep } from 'node:path';
import type { SyncEngine } from '@zolt/sync-engine/sync-engine';
import type { SendToRenderer } from '../protocol';
import { raceAbort } from '../race-abort';
import { createSerialChain } from '../serial-chain';
import { STALE_SESSION } from './core';
import type { ActiveProject } from './records';

export type ActiveProjectListener = (project: ActiveProject | null) => Promise<void>;

/** Holds the project that the agent works in. */
export interface ActiveProjectOwner {
  get(): ActiveProject | null;
  onChanged(listener: ActiveProjectListener): void;
  /** Resolves when the app has switched to the project's folder. If that fails, the previous project stays active. */
  set(project: ActiveProject | null, signal: AbortSignal): Promise<void>;
  /** Clears the active project if it lies outside this projects folder, without calling the listeners. */
  forgetOutside(workspaceRoot: string): void;
  /** Resolves when no change is in progress. */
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
    active = project; // so that `get` returns the new project while the listeners switch to it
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

/** If a project has several folders, only the one that the agent works in is synced. */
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
