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

interface Whom {
  token: string | null;
  /** The folder of the account's projects. */
  workspaceRoot: string;
  /** Whose project opens first. */
  firstFolder?: string | undefined;
}

export interface SyncSession extends SyncCore {
  /** Settles when the session has changed, or when a newer change has taken over. */
  change(session: SessionRequest): Promise<void>;
  /** Takes the record as it is, as long as no other session is asked for. */
  setActiveProject(project: ActiveProject | null): Promise<void>;
  onActiveProjectChanged(listener: ActiveProjectListener): void;
  /** Sends what the cloud does not have yet, and asks nobody: the app is about to end. */
  sendLastEdits(): Promise<void>;
  /** Stops what goes on in the background; it goes on after the next start. */
  stopJobs(): void;
  /** Ends all work at once. A later change makes the session usable again. */
  dispose(): void;
}

/**
 * Owns the signed-in session: its token, the folder of the account's projects, and the engine that syncs them.
 * Each request for another session ends the signal of the one before.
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
  /** None while nobody is signed in, or while the session changes. */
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
      void session?.engine.syncNow(); // it may have been edited while it was closed, also on another computer
      if (project) void session?.engine.lookForNewerFiles(project.projectId, { isOpening: true });
    },
    send,
  };

  async function changeTo(next: Whom, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    await waitPatiently(finishWork(signal), () => engine?.endUploads());
    for (const chain of [projectOperations, active]) {
      signal.throwIfAborted();
      await chain.idle(); // a pull or a restore is never cut off
    }
    signal.throwIfAborted();
    stopJobs(); // the last of the operations may have started one
    const entered = await enter(next, signal);
    if (!entered) await active.set(null, signal);
    await commit(entered, signal);
  }

  /** Edits go up that were waiting for their folder to be quiet. */
  async function finishWork(signal: AbortSignal): Promise<void> {
    const edits = engine?.syncNow();
    for (const chain of [projectOperations, criticalMutations, active]) {
      await chain.idle();
      if (signal.aborted) return;
    }
    await edits;
  }

  async function enter(next: Whom, signal: AbortSignal): Promise<SessionOperation | undefined> {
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
    { token, workspaceRoot: root, firstFolder }: Whom & { token: string },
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

  // Nobody waits for the first session, which at a normal start is nobody's.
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

/** Names what is kept for one folder of projects, so that accounts on one computer never see each other's jobs. */
function avatarStateScopeFor(root: string): string {
  const path = resolve(root);
  const name = basename(path).replace(/[^A-Za-z0-9._-]/g, '_') || 'projects';
  return `${name}-${sha256(path).slice(0, 16)}`;
}

function limitedFetch(signal: AbortSignal): typeof fetch {
  return (input, init) =>
    fetch(input, { ...init, signal: AbortSignal.any([signal, timeLimit(READ_TIMEOUT_MS)]) });
}
