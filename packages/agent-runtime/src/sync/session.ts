import { mkdir } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { abortError } from '@zolt/agent-protocol/errors';
import { failureError } from '@zolt/agent-protocol/failures';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { createQarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { getDefaultWorkspaceRoot } from '@zolt/sync-engine/project/workspace-store';
import { SyncEngine, type SyncStatus } from '@zolt/sync-engine/sync-engine';
import { sha256 } from '../accounts/account-store';
import { accountProjectsBase } from '../accounts/projects-base';
import { createSerialChain, createSerialChains } from '../serial-chain';
import { READ_TIMEOUT_MS, SILENCE_LIMIT_MS, serviceAddress, timeLimit } from '../service-client';
import { fetchUnlessSilent } from '../silent-line';
import { type ActiveProjectListener, createActiveProjectOwner } from './active-project';
import {
  type BackgroundJobs,
  isStaleSessionError,
  type MutationSubject,
  type SessionOperation,
  STALE_SESSION,
  type SyncCore,
} from './core';
import { createPatience } from './patience';
import { openMostRecentProject } from './recent-project';
import type { ActiveProject } from './records';
import type { SessionRequest, SyncHostOptions } from './sync-host';

interface SessionTarget {
  token: string | null;
  /** The folder of the account's projects. */
  workspaceRoot: string;
  /** The folder whose project opens first. */
  firstFolder?: string | undefined;
}

export interface SyncSession extends SyncCore {
  /** Resolves when the session has changed, or when a newer change has replaced this one. */
  change(session: SessionRequest): Promise<void>;
  /** Does not check whether the project belongs to the account. Throws if the session changes meanwhile. */
  setActiveProject(project: ActiveProject | null): Promise<void>;
  onActiveProjectChanged(listener: ActiveProjectListener): void;
  /** Uploads pending edits before the app quits, without asking the student about conflicts. */
  sendLastEdits(): Promise<void>;
  /** Stops the background jobs. They resume with the next session. */
  stopJobs(): void;
  /** Stops all work at once. A later `change` makes the session usable again. */
  dispose(): void;
}

/**
 * Owns the signed-in session: its token, the folder of the account's projects, and the engine that syncs them. Each
 * `change` aborts the signal of the previous session.
 */
export function createSyncSession(options: SyncHostOptions, jobs: readonly BackgroundJobs[]): SyncSession {
  const { isSessionReady = () => true, sendToRenderer: send } = options;
  const baseUrl = serviceAddress(options.baseUrl, '');
  const projectOperations = createSerialChain();
  const criticalMutations = createSerialChains<MutationSubject>();
  const transitions = createSerialChain();
  const waitPatiently = createPatience(send);
  const appEnd = new AbortController();
  const active = createActiveProjectOwner(send, () => engine);

  let workspaceRoot = projectsRootOf(options.initialToken, null);
  let ignorer: ZoltIgnorer | undefined;
  let engine: SyncEngine | null = null;
  /** Undefined while nobody is signed in, or while the session changes. */
  let session: SessionOperation | undefined;
  let abort = new AbortController();
  let isOpening = false;

  const core: SyncCore = {
    baseUrl,
    findSessionOperation: () => (isSessionReady() ? session : undefined),
    captureSessionOperation() {
      const operation = core.findSessionOperation();
      if (!operation) throw failureError('not_signed_in', 'projectsLoading');
      return operation;
    },
    isOpening: () => isOpening,
    clientFor: (token, signal) =>
      createQarnApiClient({
        baseUrl,
        token,
        fetchImpl: signal ? limitedFetch(signal) : fetchUnlessSilent(SILENCE_LIMIT_MS),
      }),
    enqueueProjectOperation: projectOperations.run,
    enqueueMove(task) {
      void waitPatiently(projectOperations.idle(), () => engine?.endUploads());
      return projectOperations.run(task);
    },
    enqueueCriticalMutation: criticalMutations.run,
    getActive: active.get,
    async setActive(project, signal) {
      await active.set(project, signal);
      void session?.engine.syncNow(); // the project may have been edited while closed, here or on another computer
      if (project) void session?.engine.lookForNewerFiles(project.projectId, { isOpening: true });
    },
    send,
  };

  async function changeTo(next: SessionTarget, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    await waitPatiently(finishWork(signal), () => engine?.endUploads());
    for (const chain of [projectOperations, active]) {
      signal.throwIfAborted();
      await chain.idle(); // no time limit, because a pull or restore must not be interrupted
    }
    signal.throwIfAborted();
    stopJobs(); // the last operation may have started a job
    const entered = await enter(next, signal);
    if (!entered) await active.set(null, signal);
    await commit(entered, signal);
  }

  /** Uploads pending edits and waits for running operations. */
  async function finishWork(signal: AbortSignal): Promise<void> {
    const edits = engine?.syncNow();
    for (const chain of [projectOperations, criticalMutations, active]) {
      await chain.idle();
      if (signal.aborted) return;
    }
    await edits;
  }

  async function enter(next: SessionTarget, signal: AbortSignal): Promise<SessionOperation | undefined> {
    const scope = avatarStateScopeFor(next.workspaceRoot);
    for (const job of jobs) await job.enter(scope, { signal, isSignedIn: next.token !== null });
    signal.throwIfAborted();
    engine?.detachAll();
    engine = null;
    if (next.token !== null) return openProjects({ ...next, token: next.token }, signal);
    send('SYNC_STATUS_CHANGED', { kind: 'detached', projectId: null, updatedAt: Date.now() });
    return undefined;
  }

  async function openProjects(
    { token, workspaceRoot: root, firstFolder }: SessionTarget & { token: string },
    signal: AbortSignal,
  ): Promise<SessionOperation> {
    if (root !== workspaceRoot) {
      workspaceRoot = root;
      ignorer = undefined;
      active.forgetOutside(root);
    }
    await mkdir(root, { recursive: true });
    signal.throwIfAborted();
    ignorer ??= await ZoltIgnorer.fromWorkspace(root);
    signal.throwIfAborted();
    engine = buildEngine(token, ignorer, signal);
    const operation = { token, signal, engine, workspaceRoot };
    const project = active.get();
    if (project) await active.set(project, signal);
    else await openMostRecentProject(core, operation, options, firstFolder);
    return operation;
  }

  async function commit(entered: SessionOperation | undefined, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    session = entered;
    void session?.engine.syncNow();
    if (session) for (const job of jobs) await job.resume();
    if (signal.aborted) stopJobs();
  }

  function buildEngine(token: string, rules: ZoltIgnorer, signal: AbortSignal): SyncEngine {
    const { resolveConflict = async () => 'keep_local' as const } = options;
    const leaving = AbortSignal.any([signal, appEnd.signal]);
    const built = new SyncEngine({
      workspaceRoot,
      apiClient: core.clientFor(token),
      ignorer: rules,
      holdFolder,
      conflictPolicy: async (pair) => (leaving.aborted ? 'keep_both' : resolveConflict(pair, leaving)),
      ...(options.quietMs !== undefined && { debounceMs: options.quietMs }),
    });
    built.on('status', (status) => {
      if (built === session?.engine) relay(status);
    });
    built.on('turnVersion', (version) => {
      if (built === session?.engine) send('SYNC_VERSION_CREATED', version);
    });
    built.on('refused', (files) => {
      if (built === session?.engine) send('SYNC_FILES_REFUSED', files);
    });
    return built;
  }

  function relay(status: SyncStatus): void {
    const project = active.get();
    const isAboutActive = project?.projectId === status.projectId;
    send('SYNC_STATUS_CHANGED', {
      ...status,
      projectName: isAboutActive ? project.name : null,
      folderPath: isAboutActive ? project.folderPath : null,
    });
  }

  function stopJobs(): void {
    for (const job of jobs) job.stop();
  }

  function endWork(): void {
    session = undefined;
    abort.abort(abortError(STALE_SESSION));
    stopJobs();
  }

  // Opens the first session in the background. At a normal start, nobody is signed in yet.
  const { signal: first } = abort;
  transitions
    .run(async () => commit(await enter({ token: options.initialToken, workspaceRoot }, first), first))
    .catch(() => undefined);

  return {
    ...core,
    async change({ token, projectsBase, firstFolder }) {
      endWork();
      abort = new AbortController();
      const { signal } = abort;
      const next = { token, workspaceRoot: projectsRootOf(token, projectsBase), firstFolder };
      isOpening = token !== null;
      try {
        await transitions.run(() => changeTo(next, signal));
      } catch (error) {
        if (!isStaleSessionError(error) || !signal.aborted) throw error;
      } finally {
        if (!signal.aborted) isOpening = false;
      }
    },
    onActiveProjectChanged: active.onChanged,
    setActiveProject: (project) => core.setActive(project, abort.signal),
    async sendLastEdits() {
      appEnd.abort();
      await engine?.syncNow();
    },
    stopJobs,
    dispose() {
      endWork();
      engine?.detachAll();
      engine = null;
    },
  };
}

function projectsRootOf(token: string | null, projectsBase: string | null): string {
  return projectsBase ?? (token === null ? getDefaultWorkspaceRoot() : accountProjectsBase(token));
}

/**
 * Returns the name under which jobs store the records of a projects folder. Accounts on the same computer must not see
 * each other's jobs.
 */
function avatarStateScopeFor(root: string): string {
  const path = resolve(root);
  const name = basename(path).replace(/[^A-Za-z0-9._-]/g, '_') || 'projects';
  return `${name}-${sha256(path).slice(0, 16)}`;
}

function limitedFetch(signal: AbortSignal): typeof fetch {
  return (input, init) =>
    fetch(input, { ...init, signal: AbortSignal.any([signal, timeLimit(READ_TIMEOUT_MS)]) });
}
