import { saveConversation } from '@zolt/agent-runtime/conversations/local-conversations';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { Account } from '../accounts/session-state';
import type { CardBrokers } from '../cards/card-brokers';

/** An agent host with what it was built for: none of it changes in the host's life. */
export interface BuiltAgentHost {
  host: AgentHost;
  workspaceRoot: string;
  account: Account;
}

/** Owns the agent hosts: one in front, whose conversation is on screen. */
export interface HostManager {
  readonly front: BuiltAgentHost | undefined;
  /** The folder on screen. It stays while one host follows another, and is empty when nobody is signed in. */
  readonly currentWorkspaceRoot: string;
  /** Puts a new host in front. */
  commitBuiltAgentHost(built: BuiltAgentHost): void;
  /** Ends the front host for good: closes its cards, cancels its turn and saves what that left. */
  retireAgentHost(ending: HostEnding): Promise<void>;
  leaveWorkspace(): void;
}

/** What the cards of a host that ends are told. */
export interface HostEnding {
  denial: string;
  cardReason: string;
}

export function createHostManager(brokers: CardBrokers): HostManager {
  let front: BuiltAgentHost | undefined;
  let currentWorkspaceRoot = '';

  return {
    get front() {
      return front;
    },
    get currentWorkspaceRoot() {
      return currentWorkspaceRoot;
    },
    commitBuiltAgentHost(built) {
      front = built;
      currentWorkspaceRoot = built.workspaceRoot;
    },
    async retireAgentHost({ denial, cardReason }) {
      if (!front) return;
      const { host, workspaceRoot, account } = front;
      front = undefined;
      brokers.closeConversation(host.getConversationId(), denial, cardReason);
      await host.cancelTurnAndWait();
      saveConversation(account.accountKey, workspaceRoot, host.snapshotConversation());
    },
    leaveWorkspace() {
      currentWorkspaceRoot = '';
    },
  };
}
