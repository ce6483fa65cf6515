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

/** Creates, opens and syncs the projects of the account. */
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
  /**
   * Switches to a project of this account that has a folder here, or to the free folder for null. Checks the value,
   * because it comes from the page.
   */
  setActiveProjectById(projectId: unknown): Promise<void>;
}

/**
 * How long to wait for the platform's list of the student's projects. After that, local projects are listed and opened
 * without a check of their owner.
 */
const OWNER_TIMEOUT_MS = 1_000;
/**
 * How long a mission waits for the download of newer files to begin. After that, the download is skipped, so that no
 * file changes while the student works.
 */
const NEWER_WORK_LIMIT_MS = 3_000;

export function createProjectOperations(core: SyncCore): ProjectOperations {
  /** The last project whose creation did not finish. The platform may have created it all the same. */
  let unfinishedCreation: { name: string; workspaceRoot: string } | undefined;

  /** Runs the work after all earlier operations. Throws if the session changes before the work is done. */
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

  /** For work that switches to another project. */
  const moveInSession = <T>(work: (operation: SessionOperation) => Promise<T>) =>
    inSession(work, core.enqueueMove);

  /**
   * Returns the result of `work`. Throws "stale_sync_session" if the session has changed meanwhile, even if `work`
   * failed, because the change may have caused that failure.
   */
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

  /** Finds the empty project that a failed attempt to create this project has left on the platform. */
  async function findUnfinishedCreation(
    { token, signal, workspaceRoot }: SessionOperation,
    name: string,
  ): Promise<RemoteProject | undefined> {
    if (unfinishedCreation?.name !== name || unfinishedCreation.workspaceRoot !== workspaceRoot)
      return undefined;
    const client = core.clientFor(token, signal);
    for (const project of await client.listProjects()) {
      if (project.name === name && (await client.listFiles(project.id)).length === 0) return project;
    }
    return undefined;
  }

  const ownedInTime = ({ token, signal }: SessionOperation) =>
    ownedProjectIds(token, AbortSignal.any([signal, timeLimit(OWNER_TIMEOUT_MS)]));

  /** Returns undefined if the platform does not respond. */
  async function ownedProjectIds(token: string, signal: AbortSignal): Promise<Set<string> | undefined> {
    try {
      const projects = await core.clientFor(token, signal).listProjects();
      return new Set(projects.map(({ id }) => id));
    } catch {
      return undefined;
    }
  }

  /**
   * Finds a project that has a folder on this computer. Checks the owner too, because an edited `workspace.json` may
   * name another account's project.
   */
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
        const request = { name, slug, template, ...(visibility !== undefined && { visibility }) };
        const leftover = await findUnfinishedCreation(operation, name);
        unfinishedCreation = { name, workspaceRoot: operation.workspaceRoot };
        const remote = leftover ?? (await core.clientFor(operation.token).createProject(request));
        const project = await downloadProject(operation, remote, { isNew: true });
        unfinishedCreation = undefined;
        await operation.engine.push(project.projectId).catch(() => undefined); // the next sync tries again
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
        const kept = { source: 'pre_ai_turn_guard', turnId: `pull_${randomUUID()}` } as const;
        return reportIfUnfinished(engine, projectId, engine.pull(projectId, kept));
      }),
    findReplacedEdits: () => onActiveProject((engine, projectId) => engine.findReplacedEdits(projectId)),

    async takeNewerWork() {
      const operation = core.captureSessionOperation();
      const project = core.getActive();
      if (!project) return;
      const signal = AbortSignal.any([operation.signal, timeLimit(NEWER_WORK_LIMIT_MS)]);
      let isDownloading = false;
      const taking = takeNewerWork(core, operation, project, () => {
        signal.throwIfAborted();
        isDownloading = true;
      });
      // If nothing arrives in time, the student works with the local files. A download that is already running must
      // finish, because it would otherwise leave a mix of old and new files.
      await raceAbort(taking, signal).catch(() => (isDownloading ? taking : undefined));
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
          // Saves a version with the edits that were not pushed yet. The platform's own backup lacks them.
          kept: { source: 'pre_ai_turn_guard', turnId: `restore_${randomUUID()}` },
          ...(label !== undefined && { label }),
        });
        const { safetyNetVersion, restored } = await reportIfUnfinished(engine, projectId, restoring);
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

/** Reports an interrupted pull or restore as unfinished rather than failed, because the engine completes it later. */
async function reportIfUnfinished<T>(
  engine: SyncEngine,
  projectId: string,
  replacing: Promise<T>,
): Promise<T> {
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
