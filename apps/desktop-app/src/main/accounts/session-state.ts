import { type FailureReport, failureError } from '@zolt/agent-protocol/failures';
import { sha256 } from '@zolt/agent-runtime/accounts/account-store';
import type { AuthState } from '@zolt/agent-runtime/protocol/app';
import { createSerialChain } from '@zolt/agent-runtime/serial-chain';

/** The signed-in account. Each sign-in creates a new object. */
export interface Account extends Person {
  /** Aborted at the next sign-in or sign-out, so that pending work does not continue for the next account. */
  signal: AbortSignal;
}

export interface Person {
  token: string;
  source: 'real' | 'dev';
  /** The account's permanent id; null while it is unknown. */
  accountId: string | null;
  /** The folder that holds the account's projects. */
  projectsBase: string;
  /** Key under which this computer stores the account's data. */
  accountKey: string;
}

/** Read-only view of who is signed in. Only `SessionOwner` can change it. */
export interface SessionState {
  /** Set shortly before the session is ready, so that the first project can open. */
  readonly currentAccount: Account | undefined;
  getAuthState(): AuthState;
  /** The account for the page's requests; undefined until the session is ready. */
  readonly readyAccount: Account | undefined;
  /** Returns `readyAccount`, or throws "not_signed_in". */
  captureReadySession(): Account;
  readonly isSettled: boolean;
  /** Resolves once no sign-in or sign-out is running. */
  settled(): Promise<void>;
}

/** The writable session state, for the module that signs in and out. */
export interface SessionOwner extends SessionState {
  /** Runs a sign-in or sign-out once the earlier ones have ended. */
  enqueueSessionTransition<T>(step: () => Promise<T>): Promise<T>;
  setAccount(person: Person): Account;
  setReady(): void;
  /** Marks the student as signed out; `problem` says why a sign-in failed. */
  clear(problem?: FailureReport): void;
}

export function createSessionState(): SessionOwner {
  const chain = createSerialChain();
  let current: Account | undefined;
  let isReady = false;
  let problem: FailureReport | undefined;
  let abort = new AbortController();

  function clear(newProblem?: FailureReport): void {
    abort.abort();
    current = undefined;
    isReady = false;
    problem = newProblem;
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
