import type { LocalConversations } from '@zolt/agent-runtime/conversations/local-conversations';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { Account } from '../accounts/session-state';
import type { CardBrokers } from '../cards/card-brokers';

/** An agent host with what it was built for: none of it changes in the host's life. */
export interface BuiltAgentHost {
  host: AgentHost;
  account: Account;
  workspaceRoot: string;
  /** The platform's project in the folder, as far as it was the active one. */
  projectId: string | null;
  promptFacts: PromptFacts;
}

/** What the system prompt of a host was written for. */
export interface PromptFacts {
  locale: 'ko' | 'en';
  toolNames: readonly string[];
  /** The project was still empty. */
  fresh: boolean;
  projectMemory: boolean;
}

/** What the cards of a host that ends are told. */
export interface HostEnding {
  denial: string;
  cardReason: string;
}

/** The app goes from one folder to another. An empty one stands for none: nobody is signed in there. */
export interface FolderMove {
  left: string;
  entered: string;
}

/**
 * Owns the agent hosts, one for each live conversation: the one in front is on screen, parked ones go on with
 * their turns out of sight.
 */
export interface HostManager {
  readonly front: BuiltAgentHost | undefined;
  /** The folder on screen. It stays while one host follows another, and is empty when nobody is signed in. */
  readonly currentWorkspaceRoot: string;
  onFolderMoved(listener: (move: FolderMove) => void): void;
  /** Told of every conversation that comes on screen, before anybody reads it there. */
  onOpened(listener: (host: AgentHost) => void): void;
  /** The conversation on screen, likewise. */
  readonly currentConversationId: string | undefined;
  /** Puts a new host in front and parks the one before. Of the parked ones without work, only the newest stay. */
  commitBuiltAgentHost(built: BuiltAgentHost): void;
  /** Brings the parked host of a conversation back to the front, if there is one that can go on. */
  adoptParkedAgentHost(conversationId: string): BuiltAgentHost | undefined;
  /** What parked hosts were told at their start has changed. They can only finish their work. */
  outdateParkedAgentHosts(): void;
  isOutdated(built: BuiltAgentHost): boolean;
  /** Ends the front host, so that another can take over its conversation or folder. */
  retireAgentHost(): Promise<BuiltAgentHost | undefined>;
  /** Takes a retired host back, unless another one is in front by now. */
  restoreRetiredAgentHost(retired: BuiltAgentHost | undefined): void;
  stopParkedAgentHosts(): Promise<void>;
  /** Ends the host of a conversation that is deleted, wherever it is. */
  stopConversation(conversationId: string): Promise<void>;
  /** Ends all hosts, also those that are already ending, and leaves the folder. */
  stopEveryAgentHost(ending: HostEnding): Promise<void>;
  /** Whether a conversation has begun that a move to another folder would break off. */
  readonly isInUse: boolean;
  isInFront(conversationId: string): boolean;
  isConversationRunning(conversationId: string): boolean;
}

/** Going back to a conversation is quick while its host is still there, but each holds the whole conversation. */
const MAX_RESTING_HOSTS = 10;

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
    const resting = [...parked].filter(([, { host }]) => !host.isBusy());
    for (const [id, oldest] of resting.slice(0, -MAX_RESTING_HOSTS)) {
      parked.delete(id);
      void end(oldest, CLOSED);
    }
    currentConversationId = built.host.getConversationId();
    for (const listener of openedListeners) listener(built.host);
    // The next start opens what was on screen last.
    conversations.saveConversation(
      built.account.accountKey,
      built.workspaceRoot,
      built.host.snapshotConversation(),
    );
    enterFolder(built.workspaceRoot);
  }

  /** Every host that ends does so here. It saves what its turn leaves by itself. */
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
    outdateParkedAgentHosts() {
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
      built?.host.withdrawQueuedTurn(); // whoever deletes the conversation need not hear of it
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
