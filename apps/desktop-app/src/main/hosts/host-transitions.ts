import { createSerialChain } from '@zolt/agent-runtime/serial-chain';
import type { Account, SessionState } from '../accounts/session-state';

/** Queues tasks that use or replace the front host, so that they run one at a time. */
export interface HostTransitions {
  /**
   * Runs a task after all earlier tasks of the same session. The task gets the account that was signed in when the task
   * was queued, or undefined if that account has signed out. After each `await`, the task must check `account.signal`.
   */
  enqueueHostTransition<T>(task: (account: Account | undefined) => Promise<T>): Promise<T>;
  /** Settles when no sign-in, sign-out or host change is in progress. */
  waitForHostStateSettled(): Promise<void>;
}

export function createHostTransitions(session: SessionState): HostTransitions {
  let owner: Account | undefined;
  let chain = createSerialChain();

  return {
    enqueueHostTransition(task) {
      const account = session.currentAccount;
      if (account !== owner) {
        owner = account;
        chain = createSerialChain(); // a new session does not wait for host changes of the previous one
      }
      return chain.run(() => task(account?.signal.aborted ? undefined : account));
    },
    async waitForHostStateSettled() {
      do {
        await session.settled();
        await chain.idle();
      } while (!session.isSettled || !chain.isIdle);
    },
  };
}
