import { setTimeout as delay } from 'node:timers/promises';
import type { Conversation } from '@zolt/agent-protocol/conversation';
import { hydrateConversationByServerId } from '@zolt/agent-runtime/conversations/conversation-hydration';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { Account } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { HostManager } from '../hosts/host-manager';
import { CLOUD_WAIT_MS, type CloudList } from './cloud-list';

/** Fetches messages that were added to a conversation on another computer. */
export interface ConversationNews {
  /** Requests the cloud's list early, while the session is still starting. */
  prepare(account: Account): void;
  /**
   * Call this before opening a conversation that is stored on this computer. Waits one second at most. New messages are
   * added when the conversation comes on screen.
   */
  fetch(account: Account, clientId: string | undefined): Promise<void>;
  /** Like `fetch`, for the conversation that a folder opens with. */
  fetchForFolder(account: Account, folder: string): Promise<void>;
  /** Like `fetch`, for the conversation on screen and without the time limit. Returns whether anything was new. */
  fetchForOpen(): Promise<boolean>;
  /** Call this after a turn on this computer, so that the turn's messages in the cloud do not count as new. */
  noteTurnEnd(account: Account, clientId: string): Promise<void>;
}

export interface ConversationNewsOptions {
  cloudList: CloudList;
  hosts: HostManager;
  stores: Pick<Stores, 'cloudNotes' | 'conversations'>;
}

export function createConversationNews({
  cloudList,
  hosts,
  stores,
}: ConversationNewsOptions): ConversationNews {
  const { cloudNotes, conversations } = stores;
  const fetched = new Map<string, Conversation>();

  async function fetchIfChanged(account: Account, clientId: string): Promise<void> {
    if (!cloudList.listedFor(account)) await cloudList.refreshOnce(account);
    const row = cloudList.rowOf(account, clientId);
    if (!row || row.lastSeenAt === cloudNotes.getSeenAt(clientId)) return;
    const inCloud = await hydrateConversationByServerId(cloudList.accessOf(account), row);
    if (inCloud && !account.signal.aborted) fetched.set(clientId, inCloud);
  }

  function addFetched(host: AgentHost): boolean {
    const id = host.getConversationId();
    const inCloud = fetched.get(id);
    if (!inCloud || host.isBusy()) return false; // the messages are added after the turn
    fetched.delete(id);
    cloudNotes.setSeenAt(id, inCloud.updatedAt);
    return host.followCloud(inCloud.messages);
  }

  hosts.onOpened(addFetched);

  const news: ConversationNews = {
    prepare: (account) => void cloudList.refreshOnce(account),
    async fetch(account, clientId = '') {
      const isHere = conversations.hasConversation(account.accountKey, clientId);
      if (!isHere || hosts.isInFront(clientId) || hosts.isConversationRunning(clientId)) return;
      await Promise.race([
        fetchIfChanged(account, clientId),
        delay(CLOUD_WAIT_MS, undefined, { ref: false }),
      ]);
    },
    fetchForFolder: (account, folder) =>
      news.fetch(account, conversations.getActiveConversationId(account.accountKey, folder)),
    async fetchForOpen() {
      const { front } = hosts;
      if (!front || front.host.isBusy()) return false;
      if (addFetched(front.host)) return true; // fetched during the last turn
      await cloudList.refresh(front.account);
      await fetchIfChanged(front.account, front.host.getConversationId());
      return front === hosts.front && addFetched(front.host);
    },
    async noteTurnEnd(account, clientId) {
      await cloudList.refresh(account);
      const row = cloudList.rowOf(account, clientId);
      if (row) cloudNotes.setSeenAt(clientId, row.lastSeenAt);
    },
  };
  return news;
}
