import type { LocalConversations } from '@zolt/agent-runtime/conversations/local-conversations';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { Account } from '../accounts/session-state';
import type { CardBrokers } from '../cards/card-brokers';

/** An agent host, with the facts that were fixed when it was built. */
export interface BuiltAgentHost {
  host: AgentHost;
  account: Account;
  workspaceRoot: string;
  /** The platform's id of the folder's project. Null if that project was not active when the host was built. */
  projectId: string | null;
  promptFacts: PromptFacts;
}

/** The facts on which a host's system prompt is based. */
export interface PromptFacts {
  locale: 'ko' | 'en';
  toolNames: readonly string[];
  /** Whether the project was still empty. */
  fresh: boolean;
  projectMemory: boolean;
}

/** Reasons to report when a host stops: `denial` for open approvals, `cardReason` for other open cards. */
export interface HostEnding {
  denial: string;
  cardReason: string;
}

/** A change of the open folder. An empty path means that nobody is signed in. */
export interface FolderMove {
  left: string;
  entered: string;
}

/**
 * Owns the agent hosts, one for each open conversation. The front host is on screen, and parked hosts continue their
 * turns in the background.
 */
export interface HostManager {
  readonly front: BuiltAgentHost | undefined;
  /** The open folder. Stays the same while the front host is replaced, and is empty if nobody is signed in. */
  readonly currentWorkspaceRoot: string;
  onFolderMoved(listener: (move: FolderMove) => void): void;
  /** Calls the listener for every conversation that comes on screen, before the page reads it. */
  onOpened(listener: (host: AgentHost) => void): void;
  /** The conversation on screen. Stays the same while its host is replaced. */
  readonly currentConversationId: string | undefined;
  /** Brings a new host to the front and parks the previous one. If too many parked hosts are idle, stops the oldest. */
  commitBuiltAgentHost(built: BuiltAgentHost): void;
  /**
   * Brings a conversation's parked host back to the front and returns it. Stops an idle host instead if it is outdated.
   */
  adoptParkedAgentHost(conversationId: string): BuiltAgentHost | undefined;
  /** Call this when the agents' skills or tools have changed. Outdated hosts only finish their current work. */
  markParkedAgentHostsOutdated(): void;
  isOutdated(built: BuiltAgentHost): boolean;
  /** Stops the front host, so that a new one can take over its conversation or folder. */
  retireAgentHost(): Promise<BuiltAgentHost | undefined>;
  /** Brings a retired host back to the front, unless another host is there by now. */
  restoreRetiredAgentHost(retired: BuiltAgentHost | undefined): void;
  stopParkedAgentHosts(): Promise<void>;
  /** Stops the host of a deleted conversation, whether it is in front or parked. */
  stopConversation(conversationId: string): Promise<void>;
  /** Stops all hosts and leaves the folder. Also waits for hosts that are already stopping. */
  stopEveryAgentHost(ending: HostEnding): Promise<void>;
  /** Whether any open conversation has messages, and would be interrupted by a move to another folder. */
  readonly isInUse: boolean;
  isInFront(conversationId: string): boolean;
  isConversationRunning(conversationId: string): boolean;
}

/** Limit for idle parked hosts. A parked host reopens its conversation quickly, but keeps it in memory. */
const MAX_IDLE_HOSTS = 10;

const REPLACED: HostEnding = {
  denial: 'Conversation changed before approval was decided.',
  cardReason: 'conversation_switched',
};
const CLOSED: HostEnding = { denial: 'Conversation closed.', cardReason: 'turn_cancelled' };

export function createHostManager(
  brokers: CardBrokers,
  conversations: Pick<LocalConversations, 'saveConversation'>,
): HostManager {
  let front: BuiltAgentHost | undefined;
  let currentWorkspaceRoot = '';
  let currentConversationId: string | undefined;
  const folderListeners: ((move: FolderMove) => void)[] = [];
  const openedListeners: ((host: AgentHost) => void)[] = [];
  const parked = new Map<string, BuiltAgentHost>();
  const outdated = new WeakSet<BuiltAgentHost>();
  const endings = new Set<Promise<void>>();

  const isInFront = (conversationId: string) => front?.host.getConversationId() === conversationId;
  const hostOf = (conversationId: string) => (isInFront(conversationId) ? front : parked.get(conversationId));

  function enterFolder(entered: string): void {
    const left = currentWorkspaceRoot;
    if (left === entered) return;
    currentWorkspaceRoot = entered;
    for (const listener of folderListeners) listener({ left, entered });
  }

  function bringToFront(built: BuiltAgentHost): void {
    if (front) parked.set(front.host.getConversationId(), front);
    front = built;
    const idle = [...parked].filter(([, { host }]) => !host.isBusy());
    for (const [id, oldest] of idle.slice(0, -MAX_IDLE_HOSTS)) {
      parked.delete(id);
      void end(oldest, CLOSED);
    }
    currentConversationId = built.host.getConversationId();
    for (const listener of openedListeners) listener(built.host);
    // Makes the next start open this conversation.
    conversations.saveConversation(
      built.account.accountKey,
      built.workspaceRoot,
      built.host.snapshotConversation(),
    );
    enterFolder(built.workspaceRoot);
  }

  /** Stops a host and closes its cards. The host itself saves what its turn has produced. */
  function end({ host }: BuiltAgentHost, ending: HostEnding): Promise<void> {
    brokers.closeConversation(host.getConversationId(), ending.denial, ending.cardReason);
    const ended = host.cancelTurnAndWait().finally(() => endings.delete(ended));
    endings.add(ended);
    return ended;
  }

  async function stopParkedAgentHosts(): Promise<void> {
    const hosts = [...parked.values()];
    parked.clear();
    await Promise.all(hosts.map((built) => end(built, CLOSED)));
  }

  return {
    get front() {
      return front;
    },
    get currentWorkspaceRoot() {
      return currentWorkspaceRoot;
    },
    onFolderMoved: (listener) => void folderListeners.push(listener),
    onOpened: (listener) => void openedListeners.push(listener),
    get currentConversationId() {
      return currentConversationId;
    },
    commitBuiltAgentHost: bringToFront,
    adoptParkedAgentHost(conversationId) {
      const built = parked.get(conversationId);
      parked.delete(conversationId);
      if (built && outdated.has(built) && !built.host.isBusy()) {
        void end(built, CLOSED);
        return undefined;
      }
      if (built) bringToFront(built);
      return built;
    },
    markParkedAgentHostsOutdated() {
      for (const built of parked.values()) outdated.add(built);
    },
    isOutdated: (built) => outdated.has(built),
    async retireAgentHost() {
      const retired = front;
      front = undefined;
      if (retired) await end(retired, REPLACED);
      return retired;
    },
    restoreRetiredAgentHost(retired) {
      if (!retired || front) return;
      retired.host.reopen();
      bringToFront(retired);
    },
    stopParkedAgentHosts,
    async stopConversation(conversationId) {
      const built = hostOf(conversationId);
      if (built === front) front = undefined;
      parked.delete(conversationId);
      built?.host.withdrawQueuedTurn(); // prevents a notice that the queued message was dropped
      if (built) await end(built, CLOSED);
    },
    async stopEveryAgentHost(ending) {
      if (front) void end(front, ending);
      front = undefined;
      currentConversationId = undefined;
      enterFolder('');
      void stopParkedAgentHosts();
      await Promise.all(endings);
    },
    get isInUse() {
      return [front, ...parked.values()].some((built) => built?.host.snapshotConversation().messages.length);
    },
    isInFront,
    isConversationRunning: (conversationId) => hostOf(conversationId)?.host.isTurnInFlight() ?? false,
  };
}
