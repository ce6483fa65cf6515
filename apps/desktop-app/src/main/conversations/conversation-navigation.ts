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

/** Lists the student's conversations and moves between them; the one left goes on with its turn. */
export interface ConversationNavigation {
  /**
   * The conversations of the open folder, the most recent first; empty when there is nobody to ask for. Throws when
   * this computer has none and the cloud has not told yet.
   */
  listConversationsForUi(): Promise<ConversationRow[]>;
  conversationScopeInfo(): ConversationScopeInfo;
  switchConversationTo(clientId: string): Promise<HydratedHistoryPayload>;
  startNewConversation(): Promise<HydratedHistoryPayload>;
  /** Asks first, then deletes here and in the cloud. */
  deleteConversationById(clientId: string): Promise<DeleteConversationResult>;
  /** What is on screen, once no change is under way; null when nobody is signed in. */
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
  /** Whether the student really wants to delete a conversation. */
  confirmDelete(): Promise<boolean>;
}

export function createConversationNavigation(options: ConversationNavigationOptions): ConversationNavigation {
  const { state, hosts, learning, transitions, assembly, brokers, cloudList, news } = options;
  const { conversations, scopes, cloudNotes } = options.stores;
  /** Ends when the student wishes to see something else, or has gone to another folder. */
  let wish = new AbortController();
  hosts.onFolderMoved(() => wish.abort());

  function beginWish(): AbortSignal {
    wish.abort();
    wish = new AbortController();
    return wish.signal;
  }

  /** Runs a change of the conversations when it is its turn, unless the person who asked for it has left. */
  function enqueue<T>(asked: Account, change: () => Promise<T>): Promise<T> {
    return transitions.enqueueHostTransition(async (account) => {
      if (account !== asked) throw failureError('not_signed_in', 'projectsLoading');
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

  /** The student may close the app before the cloud has answered: the next start then finishes the deletion. */
  async function deleteInCloud(account: Account, row: ServerConversationSummary): Promise<void> {
    cloudNotes.noteDeleted(account.accountKey, row.clientId);
    try {
      await deleteServerConversation(cloudList.accessOf(account), row.serverId);
    } catch (error) {
      cloudNotes.forgetDeleted(row.clientId);
      throw error;
    }
  }

  /** Nobody finds an empty conversation again, since no list has it: its mission goes along to the next one. */
  async function leaveFor(move: () => Promise<HydratedHistoryPayload>): Promise<HydratedHistoryPayload> {
    const left = hosts.front?.host;
    const history = await move();
    const isLeft = left !== hosts.front?.host;
    if (isLeft && left?.snapshotConversation().messages.length === 0) {
      learning.forgetConversation(left.getConversationId());
    }
    return history;
  }

  /** A conversation that only the cloud has; null also when it was deleted meanwhile. */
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

  /** The host is built first: until it stands, the student keeps what is on screen. */
  async function open(account: Account, conversation: Conversation): Promise<HydratedHistoryPayload> {
    const built = await assembly.buildAgentHost(account, conversation, hosts.currentWorkspaceRoot);
    if (account.signal.aborted) throw failureError('conversation_switch_superseded', 'chatLeft');
    hosts.commitBuiltAgentHost(built);
    return hydratedHistoryOf(built.host, brokers);
  }

  /** Whoever has conversations here sees them soon. */
  function refreshList(account: Account): Promise<void> {
    const isKnown = cloudList.listedFor(account) || conversations.hasConversationHistory(account.accountKey);
    return isKnown ? cloudList.askBriefly(account) : cloudList.ask(account);
  }

  /** What the cloud has told of, and what it could not know; until it has told, all that this computer knows. */
  function summariesFor(account: Account): ServerConversationSummary[] {
    const { accountKey } = account;
    const listed = cloudList.listedFor(account);
    if (!listed) return conversations.listLocalConversations(accountKey).map(summaryHere);
    const unheard = conversations.listConversationsUnheard(accountKey, listed.askedAt).map(summaryHere);
    const listedIds = new Set(listed.rows.map(({ clientId }) => clientId));
    return [...listed.rows, ...unheard.filter(({ clientId }) => !listedIds.has(clientId))].sort((a, b) =>
      b.lastSeenAt.localeCompare(a.lastSeenAt),
    );
  }

  /** A conversation whose folder is gone is listed among those without one, or it would never be seen again. */
  function isFolder(scope: string): boolean {
    return scope !== FREE_SCOPE && (scope === hosts.currentWorkspaceRoot || existsSync(scope));
  }

  function toRow({ serverId, clientId, title, lastSeenAt }: ServerConversationSummary): ConversationRow {
    const scope = scopes.getScope(clientId);
    return {
      serverId,
      clientId,
      title,
      lastSeenAt,
      ...(scope !== undefined && isFolder(scope) && { scope }),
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
      const signal = beginWish();
      // The cloud may be slow, and other changes must not wait for it: so it is asked before the queue is taken.
      const isHere = conversations.hasConversation(account.accountKey, clientId);
      const inCloud = isHere ? null : await fetchConversation(account, clientId, signal);
      if (isHere) await news.fetch(account, clientId);
      if (signal.aborted) throw failureError('conversation_switch_superseded', 'chatLeft');
      return enqueue(account, () => leaveFor(() => switchTo(account, clientId, inCloud)));
    },
    async startNewConversation() {
      const account = state.captureReadySession();
      beginWish();
      return enqueue(account, () => leaveFor(() => openNew(account)));
    },
    async deleteConversationById(clientId) {
      const account = state.captureReadySession();
      if (!cloudList.listedFor(account)) await cloudList.ask(account);
      if (!cloudList.listedFor(account)) throw failureError('conversation_delete_failed', 'unreachable'); // the cloud would bring it back
      const row = cloudList.rowOf(account, clientId);
      if (!(await options.confirmDelete())) return { status: 'cancelled' };
      if (account.signal.aborted) throw failureError('not_signed_in', 'projectsLoading');
      if (hosts.isInFront(clientId)) beginWish(); // a new conversation takes its place
      if (row) await deleteInCloud(account, row);
      return enqueue(account, async () => {
        const wasOnScreen = hosts.isInFront(clientId);
        await hosts.stopConversation(clientId); // it saves to the last, so only now can its record go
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

/** Nobody knows its id in the cloud. */
function summaryHere(conversation: StoredConversation): ServerConversationSummary {
  return {
    serverId: '',
    clientId: conversation.id,
    title: titleOf(allMessagesOf(conversation)),
    firstSeenAt: conversation.createdAt,
    lastSeenAt: conversation.updatedAt,
  };
}
