import { randomUUID } from 'node:crypto';
import { failureError } from '@zolt/agent-protocol/failures';
import type { RemoteProject } from '@zolt/sync-engine/platform/platform-records';
import { sortOutCopies } from '@zolt/sync-engine/project/copied-folders';
import { listLocalProjects, readWorkspaceMeta } from '@zolt/sync-engine/project/workspace-store';
import type { SyncEngine } from '@zolt/sync-engine/sync-engine';
import { raceAbort } from '../race-abort';
import { READ_TIMEOUT_MS, REFRESH_TIMEOUT_MS, timeLimit } from '../service-client';
import type { SessionOperation, SyncCore } from './core';
import { findProjectOf, unlinkIfGone } from './folder-owner';
import { takeNewerWork } from './newer-work';
import { activeProjectOf, downloadProject, finishDownload, listLinkedProjects } from './project-folders';
import type { ActiveProject, OpenedProject, WayBackPayload } from './records';
import type { SyncHost } from './sync-host';

/** What the page does with the projects of the account. */
export interface ProjectOperations
  extends Pick<
    SyncHost,
    | 'listProjects'
    | 'findProjectOf'
    | 'createProject'
    | 'fetchOwnedProjectIdsFor'
    | 'unlinkGoneProjects'
    | 'restoreVersion'
  > {
  listRemoteProjects(): Promise<RemoteProject[]>;
  openProject(projectId: string): Promise<OpenedProject>;
  push(): ReturnType<SyncEngine['push']>;
  pull(): Promise<void>;
  findReplacedEdits(): Promise<string[]>;
  takeNewerWork(): Promise<void>;
  lookForNewerWork(): void;
  findWayBack(): Promise<WayBackPayload | null>;
  /** Takes what the page sent: a project of this account that has a folder here, or null for the free folder. */
  setActiveProjectById(projectId: unknown): Promise<void>;
}

/** What lies on this computer is worth showing, and opening, before a slow platform has said whose it is. */
const OWNER_PATIENCE_MS = 1_000;
/** A mission waits no longer for new files to begin to come, and none come later under its student's hands. */
const NEWER_WORK_LIMIT_MS = 3_000;

export function createProjectOperations(core: SyncCore): ProjectOperations {
  /** The newest project whose making has broken off: the platform may have it all the same. */
  let begun: { name: string; workspaceRoot: string } | undefined;

  /** Runs the work after the operations asked for before it, if the session is still the same by then. */
  async function inSession<T>(
    work: (operation: SessionOperation) => Promise<T>,
    enqueue = core.enqueueProjectOperation,
  ): Promise<T> {
    const operation = core.captureSessionOperation();
    return enqueue(async () => {
      operation.signal.throwIfAborted();
      return whileCurrent(operation, work(operation));
    });
  }

  /** For work that leads to another project. */
  const moveInSession = <T>(work: (operation: SessionOperation) => Promise<T>) =>
    inSession(work, core.enqueueMove);

  /** Settles as the work does; a changed session counts before a failure, which it may have caused. */
  async function whileCurrent<T>(operation: SessionOperation, work: Promise<T>): Promise<T> {
    try {
      return await work;
    } finally {
      operation.signal.throwIfAborted();
    }
  }

  function onActiveProject<T>(work: (engine: SyncEngine, projectId: string) => Promise<T>): Promise<T> {
    return inSession(async (operation) => {
      const projectId = core.getActive()?.projectId;
      if (!projectId) throw failureError('no_active_project', 'noProject');
      const result = await work(operation.engine, projectId);
      operation.signal.throwIfAborted();
      if (core.getActive()?.projectId !== projectId)
        throw failureError('stale_active_project', 'projectLeft');
      return result;
    });
  }

  /** The project that the same wish has left on the platform; nothing lies in it yet. */
  async function findBegun(
    { token, signal, workspaceRoot }: SessionOperation,
    name: string,
  ): Promise<RemoteProject | undefined> {
    if (begun?.name !== name || begun.workspaceRoot !== workspaceRoot) return undefined;
    const client = core.clientFor(token, signal);
    for (const project of await client.listProjects()) {
      if (project.name === name && (await client.listFiles(project.id)).length === 0) return project;
    }
    return undefined;
  }

  const ownedInTime = ({ token, signal }: SessionOperation) =>
    ownedProjectIds(token, AbortSignal.any([signal, timeLimit(OWNER_PATIENCE_MS)]));

  /** Undefined when the platform gives no answer: work goes on without it. */
  async function ownedProjectIds(token: string, signal: AbortSignal): Promise<Set<string> | undefined> {
    try {
      const projects = await core.clientFor(token, signal).listProjects();
      return new Set(projects.map(({ id }) => id));
    } catch {
      return undefined;
    }
  }

  /** Finds a project by its folder: neither a stranger's project nor an edited note may lead the agent away. */
  async function findOwnProject(operation: SessionOperation, projectId: string): Promise<ActiveProject> {
    if (projectId === '') throw new Error('invalid_project_id');
    const found = (await listLinkedProjects(operation.workspaceRoot)).find(
      ({ meta }) => meta.projectId === projectId,
    );
    if (!found) throw failureError('local_project_not_found', 'folderGone');
    const owned = await ownedInTime(operation);
    operation.signal.throwIfAborted();
    if (owned && !owned.has(projectId)) throw failureError('project_not_owned', 'folderOfAnother');
    const meta = await readWorkspaceMeta(found.folderPath);
    if (meta?.projectId !== projectId) throw failureError('local_project_not_found', 'folderGone');
    await finishDownload(operation, found);
    return activeProjectOf(found);
  }

  return {
    async listProjects() {
      const operation = core.findSessionOperation();
      if (!operation) return [];
      const projects = await listLocalProjects(operation.workspaceRoot);
      const { copies } = await sortOutCopies(projects);
      const owned = await ownedInTime(operation);
      operation.signal.throwIfAborted();
      return projects
        .map((project) => (copies.some((copy) => copy === project) ? { ...project, meta: null } : project))
        .filter(({ meta }) => !owned || !meta || owned.has(meta.projectId))
        .map(({ slug, folderPath, meta }) => ({
          slug,
          folderPath,
          projectId: meta?.projectId ?? null,
          name: meta?.name ?? slug,
        }));
    },

    async findProjectOf(folderPath) {
      if (!core.findSessionOperation()) return null;
      return moveInSession(async (operation) => {
        const client = core.clientFor(operation.token, operation.signal);
        const owned = await client.listProjects().catch(() => undefined);
        return findProjectOf(folderPath, operation, client, owned);
      });
    },

    async listRemoteProjects() {
      const operation = core.captureSessionOperation();
      return whileCurrent(operation, core.clientFor(operation.token, operation.signal).listProjects());
    },

    createProject: ({ name, slug, template = 'dynamic', visibility }) =>
      moveInSession(async (operation) => {
        const wish = { name, slug, template, ...(visibility !== undefined && { visibility }) };
        const left = await findBegun(operation, name);
        begun = { name, workspaceRoot: operation.workspaceRoot };
        const remote = left ?? (await core.clientFor(operation.token).createProject(wish));
        const project = await downloadProject(operation, remote, { isNew: true });
        begun = undefined;
        await operation.engine.push(project.projectId).catch(() => undefined); // the next sync makes up for it
        await core.setActive(project, operation.signal);
        return openedProjectOf(project);
      }),

    openProject: (projectId) =>
      moveInSession(async (operation) => {
        const { token, signal, workspaceRoot } = operation;
        const remote = await core.clientFor(token, signal).getProject(projectId);
        operation.signal.throwIfAborted();
        const local = (await listLinkedProjects(workspaceRoot)).find(
          ({ meta }) => meta.projectId === remote.id,
        );
        if (local) await finishDownload(operation, local);
        const project = local ? activeProjectOf(local) : await downloadProject(operation, remote);
        await core.setActive(project, operation.signal);
        return openedProjectOf(project);
      }),

    push: () => onActiveProject((engine, projectId) => engine.push(projectId, { asksAgain: true })),
    pull: () =>
      onActiveProject((engine, projectId) => {
        const kept = { source: 'pre_ai_turn_guard', turnId: `pull_${randomUUID()}` };
        return toItsEnd(engine, projectId, engine.pull(projectId, kept));
      }),
    findReplacedEdits: () => onActiveProject((engine, projectId) => engine.findReplacedEdits(projectId)),

    async takeNewerWork() {
      const operation = core.captureSessionOperation();
      const project = core.getActive();
      if (!project) return;
      const signal = AbortSignal.any([operation.signal, timeLimit(NEWER_WORK_LIMIT_MS)]);
      let isComing = false;
      const taking = takeNewerWork(core, operation, project, () => {
        signal.throwIfAborted();
        isComing = true;
      });
      // What is here has to do, but no mix of old and new files.
      await raceAbort(taking, signal).catch(() => (isComing ? taking : undefined));
    },

    lookForNewerWork() {
      const projectId = core.getActive()?.projectId;
      if (projectId) void core.findSessionOperation()?.engine.lookForNewerFiles(projectId);
    },

    async findWayBack() {
      const projectId = core.getActive()?.projectId;
      return (projectId && (await core.findSessionOperation()?.engine.findWayBack(projectId))) || null;
    },

    async setActiveProjectById(projectId) {
      if (projectId !== null && typeof projectId !== 'string') throw new Error('invalid_project_id');
      await moveInSession(async (operation) =>
        core.setActive(
          projectId === null ? null : await findOwnProject(operation, projectId),
          operation.signal,
        ),
      );
    },

    restoreVersion: ({ versionId, label }) =>
      onActiveProject(async (engine, projectId) => {
        const restoring = engine.restoreVersion(projectId, versionId, {
          // The platform keeps its own files before it replaces them, and knows nothing of edits not pushed yet.
          kept: { source: 'pre_ai_turn_guard', turnId: `restore_${randomUUID()}` },
          ...(label !== undefined && { label }),
        });
        const { safetyNetVersion, restored } = await toItsEnd(engine, projectId, restoring);
        return {
          wayBackVersionId: (await engine.findWayBack(projectId))?.versionId ?? safetyNetVersion.id,
          safetyNetVersionId: safetyNetVersion.id,
          restoredVersionId: restored.versionId,
          fileCount: restored.fileCount,
          deletedPaths: restored.deletedPaths,
        };
      }),

    fetchOwnedProjectIdsFor: async (token, timeoutMs = READ_TIMEOUT_MS) =>
      (await ownedProjectIds(token, timeLimit(timeoutMs))) ?? null,

    async unlinkGoneProjects(token, folders) {
      const client = core.clientFor(token, timeLimit(REFRESH_TIMEOUT_MS));
      await Promise.all(folders.map((folder) => unlinkIfGone(folder, client)));
    },
  };
}

/** What breaks off after it has begun is no failure like others: the engine brings the rest. */
async function toItsEnd<T>(engine: SyncEngine, projectId: string, replacing: Promise<T>): Promise<T> {
  try {
    return await replacing;
  } catch (error) {
    throw (await engine.isPullUnfinished(projectId))
      ? failureError('pull_unfinished', 'finishedLater', { cause: error })
      : error;
  }
}

function openedProjectOf({ projectId, slug, folderPath }: ActiveProject): OpenedProject {
  return { projectId, slug, folderPath };
}
