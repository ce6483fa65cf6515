import { type FailureReport, failureError } from '@zolt/agent-protocol/failures';
import { sha256 } from '@zolt/agent-runtime/accounts/account-store';
import type { AuthState } from '@zolt/agent-runtime/protocol/app';
import { createSerialChain } from '@zolt/agent-runtime/serial-chain';

/** A signed-in person. Every sign-in makes a new record. */
export interface Account extends Person {
  /** Ends when the person signs out: what was begun for them must not go on for the next. */
  signal: AbortSignal;
}

export interface Person {
  token: string;
  source: 'real' | 'dev';
  /** The lasting id, as far as the service or its local cache gave one. */
  accountId: string | null;
  /** The folder that holds the person's projects. */
  projectsBase: string;
  /** Names the owner of everything that is stored for the person on this computer. */
  accountKey: string;
}

/** Who is signed in. Everybody may ask; only signing in and out changes it. */
export interface SessionState {
  /** Known a little before the session is ready, so that the first project can open. */
  readonly currentAccount: Account | undefined;
  getAuthState(): AuthState;
  /** The person a request of the page speaks for. */
  readonly readyAccount: Account | undefined;
  /** The same, or throws "not_signed_in". */
  captureReadySession(): Account;
  readonly isSettled: boolean;
  /** Settles once nobody is being signed in or out. */
  settled(): Promise<void>;
}

/** The session's state in the hands of the module that signs in and out. */
export interface SessionOwner extends SessionState {
  /** Runs a sign-in or sign-out once the earlier ones have ended. */
  enqueueSessionTransition<T>(step: () => Promise<T>): Promise<T>;
  setAccount(person: Person): Account;
  setReady(): void;
  /** Nobody is signed in any more, or not yet because of a problem. */
  clear(problem?: FailureReport): void;
}

export function createSessionState(): SessionOwner {
  const chain = createSerialChain();
  let current: Account | undefined;
  let isReady = false;
  let problem: FailureReport | undefined;
  let abort = new AbortController();

  function clear(met?: FailureReport): void {
    abort.abort();
    current = undefined;
    isReady = false;
    problem = met;
  }

  return {
    get currentAccount() {
      return current;
    },
    get readyAccount() {
      return isReady ? current : undefined;
    },
    getAuthState: () =>
      current && isReady
        ? { signedIn: true, source: current.source }
        : { signedIn: false, source: 'none', ...(problem && { problem }) },
    captureReadySession() {
      if (!current || !isReady) throw failureError('not_signed_in', 'projectsLoading');
      return current;
    },
    get isSettled() {
      return chain.isIdle;
    },
    settled: chain.idle,
    enqueueSessionTransition: chain.run,
    setAccount(person) {
      clear();
      abort = new AbortController();
      current = { ...person, signal: abort.signal };
      return current;
    },
    setReady() {
      isReady = true;
    },
    clear,
  };
}

export function accountKeyFor(token: string, accountId: string | null): string {
  return accountId ? `acct:${accountId}` : sha256(token);
}
