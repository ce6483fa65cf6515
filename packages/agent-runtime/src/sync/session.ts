import { mkdir } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { ZoltIgnorer } from '@zolt/sync-engine/ignorer';
import { createQarnApiClient } from '@zolt/sync-engine/platform-client';
import { SyncEngine, type SyncStatus } from '@zolt/sync-engine/sync-engine';
import { getDefaultWorkspaceRoot } from '@zolt/sync-engine/workspace-store';
import { sha256 } from '../accounts/account-store';
import { accountProjectsBase } from '../accounts/projects-base';
import { raceAbort } from '../host/race-abort';
import { createSerialChain } from '../serial-chain';
import { fetchUnlessSilent, READ_TIMEOUT_MS, serviceAddress, timeLimit } from '../service-client';
import type { SyncHostOptions } from '../sync-host';
import { type ActiveProjectListener, createActiveProjectOwner } from './active-project';
import {
  type AuthSession,
  type BackgroundJobs,
  isStaleSessionError,
  STALE_SESSION,
  type SyncCore,
} from './core';
import { openMostRecentProject } from './recent-project';
import type { ActiveProject } from './records';

/** A session that was asked for and is not committed yet. */
type SessionChange = Pick<AuthSession, 'epoch' | 'signal'>;

interface Whom {
  token: string | null;
  /** The folder of the account's projects. */
  workspaceRoot: string;
}

export interface SyncSession extends SyncCore {
  /** Settles when the session has changed, or when a newer change has taken over. */
  change(token: string | null, projectsBase: string | null): Promise<void>;
  /** Takes the record as it is, as long as no other session is asked for. */
  setActiveProject(project: ActiveProject | null): Promise<void>;
  onActiveProjectChanged(listener: ActiveProjectListener): void;
  /** Stops what goes on in the background; it goes on after the next start. */
  stopJobs(): void;
  /** Ends all work at once. A later change makes the session usable again. */
  dispose(): void;
}

/**
 * Owns the signed-in session: its token, the folder of the account's projects, and the engine that syncs them.
 * Each request for another session gets the next epoch; it counts once it is committed.
 */
export function createSyncSession(options: SyncHostOptions, jobs: readonly BackgroundJobs[]): SyncSession {
  const { isSessionReady = () => true, sendToRenderer: send } = options;
  const baseUrl = serviceAddress(options.baseUrl, '');
  const projectOperations = createSerialChain();
  const criticalMutations = createSerialChain();
  const transitions = createSerialChain();
  const active = createActiveProjectOwner(send, () => engine);

  let token = options.initialToken;
  let workspaceRoot = projectsRootOf(token, null);
  let ignorer: ZoltIgnorer | undefined;
  let engine: SyncEngine | null = null;
  let epoch = 0;
  let committedEpoch = -1;
  let abort = new AbortController();

  const isCommitted = (wanted: AuthSession) =>
    wanted.epoch === epoch && wanted.epoch === committedEpoch && isCurrent(wanted.signal);
  const isCurrent = (signal: AbortSignal) => signal === abort.signal && !signal.aborted;

  function findAuthSession(): AuthSession | undefined {
    const { signal } = abort;
    if (!isSessionReady() || committedEpoch !== epoch || token === null || signal.aborted) return undefined;
    return { epoch, token, signal };
  }

  const core: SyncCore = {
    baseUrl,
    findSessionOperation() {
      const session = findAuthSession();
      return session && engine ? { ...session, engine, workspaceRoot } : undefined;
    },
    captureSessionOperation: () => core.findSessionOperation() ?? refuse('not_signed_in'),
    assertSessionOperation(operation) {
      const { token: itsToken, engine: itsEngine, workspaceRoot: itsRoot } = operation;
      const isSame = itsToken === token && itsEngine === engine && itsRoot === workspaceRoot;
      if (!isSame || !isCommitted(operation)) refuse(STALE_SESSION);
    },
    captureAuthSession: () => findAuthSession() ?? refuse('not_signed_in'),
    assertAuthSession(session) {
      if (!core.authSessionIsCurrent(session)) refuse(STALE_SESSION);
    },
    authSessionIsCurrent: (session) => isSessionReady() && session.token === token && isCommitted(session),
    assertSessionEpoch(wanted, signal) {
      if (wanted !== epoch || !isCurrent(signal)) refuse(STALE_SESSION);
    },
    abortable: (promise, signal) => raceAbort(promise, signal, STALE_SESSION),
    clientFor: (forToken, signal) =>
      createQarnApiClient({
        baseUrl,
        token: forToken,
        fetchImpl: signal ? limitedFetch(signal) : fetchUnlessSilent,
      }),
    enqueueProjectOperation: projectOperations.run,
    enqueueCriticalMutation: criticalMutations.run,
    getActive: active.get,
    setActive: active.set,
    send,
  };

  async function changeTo(next: Whom, change: SessionChange): Promise<void> {
    const check = () => core.assertSessionEpoch(change.epoch, change.signal);
    check();
    for (const chain of [projectOperations, criticalMutations, active]) {
      await chain.idle();
      check();
    }
    stopJobs(); // the last of the operations may have started one
    await enter(next, change);
    if (token === null) await active.set(null, check, change.signal);
    check();
    await commit(change);
  }

  async function enter(next: Whom, change: SessionChange): Promise<void> {
    const isSignedIn = next.token !== null;
    const scope = avatarStateScopeFor(next.workspaceRoot);
    for (const job of jobs) await job.enter(scope, { signal: change.signal, isSignedIn });
    core.assertSessionEpoch(change.epoch, change.signal);
    token = next.token;
    await rebuildEngine(next.workspaceRoot, change);
  }

  async function commit(change: SessionChange): Promise<void> {
    committedEpoch = change.epoch;
    if (token !== null) for (const job of jobs) await job.resume();
    if (change.signal.aborted) stopJobs();
  }

  async function rebuildEngine(nextRoot: string, change: SessionChange): Promise<void> {
    const check = () => core.assertSessionEpoch(change.epoch, change.signal);
    engine?.detachAll();
    engine = null;
    if (token === null) {
      send('SYNC_STATUS_CHANGED', { kind: 'detached', projectId: null, updatedAt: Date.now() });
      return;
    }
    if (nextRoot !== workspaceRoot) {
      workspaceRoot = nextRoot;
      ignorer = undefined;
      active.forgetOutside(nextRoot);
    }
    await mkdir(workspaceRoot, { recursive: true });
    check();
    ignorer ??= await ZoltIgnorer.fromWorkspace(workspaceRoot);
    check();
    engine = buildEngine({ ...change, token }, ignorer);
    const project = active.get();
    if (project) await active.set(project, check, change.signal);
    else await openMostRecentProject(core, { ...change, token, engine, workspaceRoot }, options);
    check();
  }

  function buildEngine(session: AuthSession, rules: ZoltIgnorer): SyncEngine {
    const built = new SyncEngine({
      workspaceRoot,
      apiClient: core.clientFor(session.token),
      ignorer: rules,
      conflictPolicy: options.resolveConflict ?? (async () => 'keep_local'),
      ...(options.quietMs !== undefined && { debounceMs: options.quietMs }),
    });
    built.on('status', (status) => {
      if (built === engine && isCommitted(session)) relay(status);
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
    epoch += 1;
    abort.abort();
    stopJobs();
  }

  // Nobody waits for the first session, which at a normal start is nobody's.
  const first = { epoch, signal: abort.signal };
  transitions
    .run(async () => {
      await enter({ token, workspaceRoot }, first);
      core.assertSessionEpoch(first.epoch, first.signal);
      await commit(first);
    })
    .catch(() => undefined);

  return {
    ...core,
    async change(nextToken, projectsBase) {
      endWork();
      abort = new AbortController();
      const change = { epoch, signal: abort.signal };
      const next = { token: nextToken, workspaceRoot: projectsRootOf(nextToken, projectsBase) };
      try {
        await transitions.run(() => changeTo(next, change));
      } catch (error) {
        if (!isStaleSessionError(error) || change.epoch === epoch) throw error;
      }
    },
    onActiveProjectChanged: active.onChanged,
    setActiveProject(project) {
      const { signal } = abort;
      return active.set(project, () => signal.aborted && refuse(STALE_SESSION), signal);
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

function refuse(code: string): never {
  throw new Error(code);
}
