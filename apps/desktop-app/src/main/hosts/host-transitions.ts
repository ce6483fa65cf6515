import { createSerialChain } from '@zolt/agent-runtime/serial-chain';
import type { Account, SessionState } from '../accounts/session-state';

/** Lets the front host be replaced by one task at a time. */
export interface HostTransitions {
  /**
   * Runs the task after those queued before it. It is given the person who was signed in when it was queued, or
   * nothing when that person has left; whatever waits in the task must look again whether the person is still
   * the current one.
   */
  enqueueHostTransition<T>(task: (account: Account | undefined) => Promise<T>): Promise<T>;
  /** Settles once no change of the session or its hosts is under way. */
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
        chain = createSerialChain(); // a new session never waits for host changes of the last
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
