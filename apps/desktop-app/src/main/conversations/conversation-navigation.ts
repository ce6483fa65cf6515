import { existsSync } from 'node:fs';
import type { Conversation } from '@zolt/agent-protocol/conversation';
import { failureError } from '@zolt/agent-protocol/failures';
import {
  deleteServerConversation,
  hydrateConversationByServerId,
  type ServerConversationSummary,
  titleOf,
} from '@zolt/agent-runtime/conversations/conversation-hydration';
import { FREE_SCOPE, keepInScope } from '@zolt/agent-runtime/conversations/conversation-scope';
import type { StoredConversation } from '@zolt/agent-runtime/conversations/media-store';
import type {
  ConversationRow,
  ConversationScopeInfo,
  DeleteConversationResult,
  HydratedHistoryPayload,
} from '@zolt/agent-runtime/protocol/chat';
import { allMessagesOf } from '@zolt/runner-core/messages/earlier-messages';
import { freeRootPath } from '../accounts/project-folders';
import type { Account, SessionState } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { CardBrokers } from '../cards/card-brokers';
import type { HostAssembly } from '../hosts/host-assembly';
import { hydratedHistoryOf } from '../hosts/host-history';
import type { HostManager } from '../hosts/host-manager';
import type { HostTransitions } from '../hosts/host-transitions';
import type { Learning } from '../learning/learning';
import type { CloudList } from './cloud-list';
import type { ConversationNews } from './conversation-news';

/** Lists the student's conversations and switches between them. A running turn continues after a switch. */
export interface ConversationNavigation {
  /**
   * Returns the conversations of the open folder, last used first, or none if nobody is signed in. Throws if this
   * computer has none and the cloud's list has not arrived yet.
   */
  listConversationsForUi(): Promise<ConversationRow[]>;
  conversationScopeInfo(): ConversationScopeInfo;
  switchConversationTo(clientId: string): Promise<HydratedHistoryPayload>;
  startNewConversation(): Promise<HydratedHistoryPayload>;
  /** Asks the student to confirm, then deletes the conversation on this computer and in the cloud. */
  deleteConversationById(clientId: string): Promise<DeleteConversationResult>;
  /** Returns the conversation on screen after all pending changes. Null if nobody is signed in. */
  getHydratedHistory(): Promise<HydratedHistoryPayload | null>;
}

export interface ConversationNavigationOptions {
  state: SessionState;
  hosts: HostManager;
  learning: Pick<Learning, 'forgetConversation'>;
  transitions: HostTransitions;
  assembly: HostAssembly;
  brokers: CardBrokers;
  stores: Stores;
  cloudList: CloudList;
  news: ConversationNews;
  confirmDelete(): Promise<boolean>;
}

export function createConversationNavigation(options: ConversationNavigationOptions): ConversationNavigation {
  const { state, hosts, learning, transitions, assembly, brokers, cloudList, news } = options;
  const { conversations, scopes, cloudNotes } = options.stores;
  /** Aborted when the student opens another conversation or folder. */
  let navigation = new AbortController();
  hosts.onFolderMoved(() => navigation.abort());

  function beginNavigation(): AbortSignal {
    navigation.abort();
    navigation = new AbortController();
    return navigation.signal;
  }

  /** Queues a change to the conversations. Throws if the student signs out before the change starts. */
  function enqueue<T>(requestedBy: Account, change: () => Promise<T>): Promise<T> {
    return transitions.enqueueHostTransition(async (account) => {
      if (account !== requestedBy) throw failureError('not_signed_in', 'projectsLoading');
      return change();
    });
  }

  async function switchTo(
    account: Account,
    clientId: string,
    inCloud: Conversation | null,
  ): Promise<HydratedHistoryPayload> {
    const front = hosts.isInFront(clientId) ? hosts.front : hosts.adoptParkedAgentHost(clientId);
    if (front) return hydratedHistoryOf(front.host, brokers);
    const conversation = conversations.getConversationById(account.accountKey, clientId) ?? inCloud;
    if (!conversation) throw failureError('conversation_not_found', 'chatNotLoaded');
    if (conversation === inCloud) cloudNotes.setSeenAt(clientId, inCloud.updatedAt);
    return open(account, conversation);
  }

  /** Records the deletion first, so that the next start can finish it if the app closes before the cloud responds. */
  async function deleteInCloud(account: Account, row: ServerConversationSummary): Promise<void> {
    cloudNotes.noteDeleted(account.accountKey, row.clientId);
    try {
      await deleteServerConversation(cloudList.accessOf(account), row.serverId);
    } catch (error) {
      cloudNotes.forgetDeleted(row.clientId);
      throw error;
    }
  }

  /**
   * Opens another conversation. An empty previous conversation is in no list, so the student cannot return to it: its
   * mission is released for the next conversation.
   */
  async function leaveFor(move: () => Promise<HydratedHistoryPayload>): Promise<HydratedHistoryPayload> {
    const left = hosts.front?.host;
    const history = await move();
    const isLeft = left !== hosts.front?.host;
    if (isLeft && left?.snapshotConversation().messages.length === 0) {
      learning.forgetConversation(left.getConversationId());
    }
    return history;
  }

  /** Downloads a conversation that only the cloud has. Null if that fails or the conversation was deleted meanwhile. */
  async function fetchConversation(
    account: Account,
    clientId: string,
    signal: AbortSignal,
  ): Promise<Conversation | null> {
    const row = cloudList.rowOf(account, clientId);
    if (!row) return null;
    const conversation = await hydrateConversationByServerId(cloudList.accessOf(account), row, signal);
    return cloudList.rowOf(account, clientId) ? conversation : null;
  }

  function openNew(account: Account): Promise<HydratedHistoryPayload> {
    const conversation = conversations.createConversation(account.accountKey, hosts.currentWorkspaceRoot);
    scopes.stampScopeIfAbsent(conversation.id, hosts.currentWorkspaceRoot);
    return open(account, conversation);
  }

  /** Opens a conversation in a new host. The previous conversation stays on screen until that host is built. */
  async function open(account: Account, conversation: Conversation): Promise<HydratedHistoryPayload> {
    const built = await assembly.buildAgentHost(account, conversation, hosts.currentWorkspaceRoot);
    if (account.signal.aborted) throw failureError('conversation_switch_superseded', 'chatLeft');
    hosts.commitBuiltAgentHost(built);
    return hydratedHistoryOf(built.host, brokers);
  }

  /** Refreshes the cloud's list, but waits only briefly if there are already conversations to show. */
  function refreshList(account: Account): Promise<void> {
    const isKnown = cloudList.listedFor(account) || conversations.hasConversationHistory(account.accountKey);
    return isKnown ? cloudList.refreshBriefly(account) : cloudList.refresh(account);
  }

  /**
   * Returns the cloud's list, plus local conversations that the list may lack. Without a list, returns all local ones.
   */
  function summariesFor(account: Account): ServerConversationSummary[] {
    const { accountKey } = account;
    const listed = cloudList.listedFor(account);
    if (!listed) return conversations.listLocalConversations(accountKey).map(localSummary);
    const possiblyMissing = conversations
      .listPossiblyMissingFromCloud(accountKey, listed.askedAt)
      .map(localSummary);
    const listedIds = new Set(listed.rows.map(({ clientId }) => clientId));
    return [...listed.rows, ...possiblyMissing.filter(({ clientId }) => !listedIds.has(clientId))].sort(
      (a, b) => b.lastSeenAt.localeCompare(a.lastSeenAt),
    );
  }

  /**
   * Whether a conversation's folder still exists. If not, the conversation is listed as one without a folder, so that
   * the student can still open it.
   */
  function isExistingFolder(scope: string): boolean {
    return scope !== FREE_SCOPE && (scope === hosts.currentWorkspaceRoot || existsSync(scope));
  }

  function toRow({ serverId, clientId, title, lastSeenAt }: ServerConversationSummary): ConversationRow {
    const scope = scopes.getScope(clientId);
    return {
      serverId,
      clientId,
      title,
      lastSeenAt,
      ...(scope !== undefined && isExistingFolder(scope) && { scope }),
      ...(hosts.isConversationRunning(clientId) && { running: true }),
      ...(brokers.isAwaitingStudent(clientId) && { awaiting: true }),
    };
  }

  return {
    async listConversationsForUi() {
      const account = state.readyAccount;
      if (!account) return [];
      await refreshList(account);
      if (account.signal.aborted) return [];
      const view = { here: hosts.currentWorkspaceRoot, freeRoot: freeRootPath(account.projectsBase) };
      const rows = summariesFor(account)
        .map(toRow)
        .filter((row) => hosts.isInFront(row.clientId) || keepInScope(row.scope, view));
      if (rows.length === 0 && !cloudList.listedFor(account))
        throw failureError('conversations_unknown', 'unreachable');
      return rows;
    },
    conversationScopeInfo() {
      const scope = hosts.currentWorkspaceRoot;
      const packId = scopes.missionPackFor(scope);
      const freeRoot = freeRootPath(state.currentAccount?.projectsBase);
      return { scope, kind: packId === null ? 'free' : 'mission', packId, freeRoot };
    },
    async switchConversationTo(clientId) {
      const account = state.captureReadySession();
      const signal = beginNavigation();
      // Contact the cloud before joining the queue: the cloud may be slow, and other changes must not wait for it.
      const isHere = conversations.hasConversation(account.accountKey, clientId);
      const inCloud = isHere ? null : await fetchConversation(account, clientId, signal);
      if (isHere) await news.fetch(account, clientId);
      if (signal.aborted) throw failureError('conversation_switch_superseded', 'chatLeft');
      return enqueue(account, () => leaveFor(() => switchTo(account, clientId, inCloud)));
    },
    async startNewConversation() {
      const account = state.captureReadySession();
      beginNavigation();
      return enqueue(account, () => leaveFor(() => openNew(account)));
    },
    async deleteConversationById(clientId) {
      const account = state.captureReadySession();
      if (!cloudList.listedFor(account)) await cloudList.refresh(account);
      // Only the list has the id for deleting the cloud's copy, which other computers would still show.
      if (!cloudList.listedFor(account)) throw failureError('conversation_delete_failed', 'unreachable');
      const row = cloudList.rowOf(account, clientId);
      if (!(await options.confirmDelete())) return { status: 'cancelled' };
      if (account.signal.aborted) throw failureError('not_signed_in', 'projectsLoading');
      if (hosts.isInFront(clientId)) beginNavigation(); // cancels a pending switch: a new conversation opens instead
      if (row) await deleteInCloud(account, row);
      return enqueue(account, async () => {
        const wasOnScreen = hosts.isInFront(clientId);
        await hosts.stopConversation(clientId); // a running host would save the conversation again
        cloudList.forget(account, clientId);
        conversations.deleteConversation(account.accountKey, clientId);
        scopes.forgetConversation(clientId);
        learning.forgetConversation(clientId);
        return { status: 'deleted', ...(wasOnScreen && { history: await openNew(account) }) };
      });
    },
    async getHydratedHistory() {
      await transitions.waitForHostStateSettled();
      return state.getAuthState().signedIn && hosts.front
        ? hydratedHistoryOf(hosts.front.host, brokers)
        : null;
    },
  };
}

/** `serverId` is empty, because only the cloud's list contains it. */
function localSummary(conversation: StoredConversation): ServerConversationSummary {
  return {
    serverId: '',
    clientId: conversation.id,
    title: titleOf(allMessagesOf(conversation)),
    firstSeenAt: conversation.createdAt,
    lastSeenAt: conversation.updatedAt,
  };
}
