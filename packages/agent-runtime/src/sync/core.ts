import type { QarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import type { SyncEngine } from '@zolt/sync-engine/sync-engine';
import type { SendToRenderer } from '../protocol';
import type { ActiveProject } from './records';

/** The signed-in session, as it was when an operation began. */
export interface SessionOperation {
  readonly token: string;
  /** Aborted with "stale_sync_session" as soon as another session is requested. */
  readonly signal: AbortSignal;
  readonly engine: SyncEngine;
  /** The folder that holds the account's projects. */
  readonly workspaceRoot: string;
}

export type MutationSubject = 'versions' | 'publishing' | 'key' | 'pictures' | 'films' | 'notes';

/**
 * What the sync host's operations share. An operation captures the session before its first `await`, and checks the
 * session's signal after each one: work for one account must not continue for the next.
 */
export interface SyncCore {
  /** The URL of the web platform, without a slash at the end. */
  readonly baseUrl: string;

  /** Undefined while nobody is signed in, or while the session changes. */
  findSessionOperation(): SessionOperation | undefined;
  /** Like `findSessionOperation`, but throws "not_signed_in" if there is no session. */
  captureSessionOperation(): SessionOperation;
  /** Whether a student is signed in and the first project is still loading. */
  isOpening(): boolean;

  /** Pass a signal only for reads: it aborts their requests, and adds a time limit to each. */
  clientFor(token: string, signal?: AbortSignal): QarnApiClient;

  /** Runs one operation at a time: creating, opening, pushing, pulling, switching or restoring. */
  enqueueProjectOperation<T>(task: () => Promise<T>): Promise<T>;
  /** Like `enqueueProjectOperation`, but for switching to another project: cancels uploads that take too long. */
  enqueueMove<T>(task: () => Promise<T>): Promise<T>;
  /** Runs writes to the platform one at a time per subject. A change of session waits for them up to a time limit. */
  enqueueCriticalMutation<T>(subject: MutationSubject, task: () => Promise<T>): Promise<T>;

  getActive(): ActiveProject | null;
  /**
   * Resolves when the agent works in the project's folder. Null switches to the free folder, which belongs to no
   * project.
   */
  setActive(project: ActiveProject | null, signal: AbortSignal): Promise<void>;

  readonly send: SendToRenderer;
}

/**
 * Work that continues between the agent's turns, such as making a video. The session starts and stops this work for
 * each projects folder.
 */
export interface BackgroundJobs {
  /** Loads the records of one projects folder, named by `scope`, without starting anything. */
  enter(scope: string, session: { signal: AbortSignal; isSignedIn: boolean }): Promise<void>;
  /** Continues what an earlier run of the app left unfinished. */
  resume(): Promise<void>;
  /** Stops all work. Saved work can be resumed. */
  stop(): void;
}

/** The error message of operations whose session has changed meanwhile. */
export const STALE_SESSION = 'stale_sync_session';

export function isStaleSessionError(error: unknown): boolean {
  return error instanceof Error && error.message === STALE_SESSION;
}
