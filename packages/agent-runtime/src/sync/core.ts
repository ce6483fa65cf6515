import type { QarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import type { SyncEngine } from '@zolt/sync-engine/sync-engine';
import type { SendToRenderer } from '../protocol';
import type { ActiveProject } from './records';

/** The signed-in session as one operation found it when it began. */
export interface SessionOperation {
  readonly token: string;
  /** Ends with "stale_sync_session" as soon as another session is asked for. */
  readonly signal: AbortSignal;
  readonly engine: SyncEngine;
  /** The folder that holds the account's projects. */
  readonly workspaceRoot: string;
}

export type MutationSubject = 'versions' | 'publishing' | 'key' | 'pictures' | 'films' | 'notes';

/**
 * What the sync host's operations share. An operation captures the session before its first wait and asks the
 * session's signal after every wait: what it began for one person must not go on for the next.
 */
export interface SyncCore {
  /** The web platform's address, without a slash at the end. */
  readonly baseUrl: string;

  /** Undefined while nobody is signed in, or while the session changes. */
  findSessionOperation(): SessionOperation | undefined;
  /** Throws "not_signed_in" where `findSessionOperation` finds nothing. */
  captureSessionOperation(): SessionOperation;
  /** Somebody is signed in, and their first project is still on its way here. */
  isOpening(): boolean;

  /** With a signal it is for reads: they end with the session, or when the platform stays silent. */
  clientFor(token: string, signal?: AbortSignal): QarnApiClient;

  /** Creating, opening, pushing, pulling, switching and restoring, one at a time. */
  enqueueProjectOperation<T>(task: () => Promise<T>): Promise<T>;
  /** The same for what leads to another project: an upload that takes too long is given up for it. */
  enqueueMove<T>(task: () => Promise<T>): Promise<T>;
  /** Writes to the platform, one at a time for each subject. A session change waits for them, though not for ever. */
  enqueueCriticalMutation<T>(subject: MutationSubject, task: () => Promise<T>): Promise<T>;

  getActive(): ActiveProject | null;
  /** Settles when the agent works in the project's folder; null leads to the free folder. */
  setActive(project: ActiveProject | null, signal: AbortSignal): Promise<void>;

  readonly send: SendToRenderer;
}

/** Work that goes on between the agent's turns. Each projects folder has its own, and the session paces it. */
export interface BackgroundJobs {
  /** Takes up the records of one projects folder, named by `scope`, without starting anything. */
  enter(scope: string, session: { signal: AbortSignal; isSignedIn: boolean }): Promise<void>;
  /** Goes on with what an earlier run of the app left unfinished. */
  resume(): Promise<void>;
  /** Stops all work; what is saved can be resumed. */
  stop(): void;
}

/** What an operation fails with when the session changed under it. */
export const STALE_SESSION = 'stale_sync_session';

export function isStaleSessionError(error: unknown): boolean {
  return error instanceof Error && error.message === STALE_SESSION;
}
