import { setTimeout as delay } from 'node:timers/promises';
import type { Conversation } from '@zolt/agent-protocol/conversation';
import { hydrateConversationByServerId } from '@zolt/agent-runtime/conversations/conversation-hydration';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { Account } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { HostManager } from '../hosts/host-manager';
import { type CloudList, PATIENCE_MS } from './cloud-list';

/** Brings what was said in a conversation on another computer. */
export interface ConversationNews {
  /** Lets the cloud answer while a person's session comes up. */
  prepare(account: Account): void;
  /**
   * Looks for it, for a second at most, before a conversation that this computer has is opened. It belongs to the
   * conversation from the moment when that comes on screen.
   */
  fetch(account: Account, clientId: string | undefined): Promise<void>;
  /** The same for the conversation that a folder opens with. */
  fetchForFolder(account: Account, folder: string): Promise<void>;
  /** Looks anew, as long as it takes, for the one on screen, and tells whether there was anything. */
  fetchForOpen(): Promise<boolean>;
  /** After a turn here there is no news, until the cloud hears of the conversation once more. */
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

  async function look(account: Account, clientId: string): Promise<void> {
    if (!cloudList.listedFor(account)) await cloudList.firstAnswer(account);
    const row = cloudList.rowOf(account, clientId);
    if (!row || row.lastSeenAt === cloudNotes.getSeenAt(clientId)) return;
    const inCloud = await hydrateConversationByServerId(cloudList.accessOf(account), row);
    if (inCloud && !account.signal.aborted) fetched.set(clientId, inCloud);
  }

  function bringInto(host: AgentHost): boolean {
    const id = host.getConversationId();
    const inCloud = fetched.get(id);
    if (!inCloud || host.isBusy()) return false; // it waits for the end of the turn
    fetched.delete(id);
    cloudNotes.setSeenAt(id, inCloud.updatedAt);
    return host.followCloud(inCloud.messages);
  }

  hosts.onOpened(bringInto);

  const news: ConversationNews = {
    prepare: (account) => void cloudList.firstAnswer(account),
    async fetch(account, clientId = '') {
      const isHere = conversations.hasConversation(account.accountKey, clientId);
      if (!isHere || hosts.isInFront(clientId) || hosts.isConversationRunning(clientId)) return;
      await Promise.race([look(account, clientId), delay(PATIENCE_MS, undefined, { ref: false })]);
    },
    fetchForFolder: (account, folder) =>
      news.fetch(account, conversations.getActiveConversationId(account.accountKey, folder)),
    async fetchForOpen() {
      const { front } = hosts;
      if (!front || front.host.isBusy()) return false;
      if (bringInto(front.host)) return true; // came in the middle of the last turn
      await cloudList.ask(front.account);
      await look(front.account, front.host.getConversationId());
      return front === hosts.front && bringInto(front.host);
    },
    async noteTurnEnd(account, clientId) {
      await cloudList.ask(account);
      const row = cloudList.rowOf(account, clientId);
      if (row) cloudNotes.setSeenAt(clientId, row.lastSeenAt);
    },
  };
  return news;
}
