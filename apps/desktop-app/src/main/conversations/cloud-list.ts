import { setTimeout as delay } from 'node:timers/promises';
import {
  deleteServerConversation,
  listConversations,
  type ServerConversationSummary,
} from '@zolt/agent-runtime/conversations/conversation-hydration';
import type { ServiceAccess } from '@zolt/agent-runtime/service-client';
import type { Account } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { AppConfig } from '../config';

/** Caches the cloud's list of the student's conversations, because the cloud may be slow or unreachable. */
export interface CloudList {
  /** The last list that the cloud sent for this account. Undefined until the first one arrives. */
  listedFor(account: Account): ListedConversations | undefined;
  rowOf(account: Account, clientId: string): ServerConversationSummary | undefined;
  /** Requests the list once per sign-in. Settles when that request has succeeded or failed. */
  refreshOnce(account: Account): Promise<void>;
  /** Requests the list again. Keeps the old one if that fails. */
  refresh(account: Account): Promise<void>;
  /**
   * Like `refresh`, but waits one second at most. The next call after a timeout waits for the same request, without a
   * limit.
   */
  refreshBriefly(account: Account): Promise<void>;
  /** Removes a deleted conversation from the list, and deletes what the cloud still has of it. */
  forget(account: Account, clientId: string): void;
  accessOf(account: Account): ServiceAccess;
}

export interface ListedConversations {
  rows: readonly ServerConversationSummary[];
  /** When the list was requested, in ISO 8601 format. */
  askedAt: string;
}

export const CLOUD_WAIT_MS = 1_000;

export function createCloudList(config: AppConfig, { cloudNotes }: Pick<Stores, 'cloudNotes'>): CloudList {
  let listed: (ListedConversations & { account: Account }) | undefined;
  let first: { account: Account; answer: Promise<void> } | undefined;
  /** The request for which `refreshBriefly` has stopped waiting. */
  let unfinished: { account: Account; answer: Promise<void> } | undefined;
  let requestCount = 0;
  /** Number of the newest request that has succeeded. Responses to older requests are ignored from then on. */
  let newestAnswered = 0;

  const accessOf = ({ token }: Account) => ({ baseUrl: config.cloudUrl, token });
  const listedFor = (account: Account) => (listed?.account === account ? listed : undefined);

  async function refresh(account: Account): Promise<void> {
    const requestNumber = ++requestCount;
    const askedAt = new Date().toISOString();
    const deletedBefore = cloudNotes.deletedBy(account.accountKey);
    const rows = await listConversations(accessOf(account));
    if (!rows || requestNumber < newestAnswered) return; // failed, or a newer request was faster
    newestAnswered = requestNumber;
    const deleted = new Set(cloudNotes.deletedBy(account.accountKey));
    for (const clientId of deletedBefore) void deleteAgain(account, clientId, rows);
    if (account.signal.aborted) return;
    listed = { account, askedAt, rows: rows.filter(({ clientId }) => !deleted.has(clientId)) };
  }

  /** Deletes a conversation again if the cloud still lists it: a running turn may have recreated it there. */
  async function deleteAgain(
    account: Account,
    clientId: string,
    rows: readonly ServerConversationSummary[],
  ): Promise<void> {
    const leftover = rows.find((row) => row.clientId === clientId);
    try {
      if (leftover) await deleteServerConversation(accessOf(account), leftover.serverId);
      cloudNotes.forgetDeleted(clientId);
    } catch (error) {
      console.warn('[ZOLT] a deleted conversation is still in the cloud:', error); // the next refresh tries again
    }
  }

  return {
    listedFor,
    rowOf: (account, clientId) => listedFor(account)?.rows.find((row) => row.clientId === clientId),
    refreshOnce(account) {
      if (first?.account !== account) first = { account, answer: refresh(account) };
      return first.answer;
    },
    refresh,
    async refreshBriefly(account) {
      const earlier = unfinished?.account === account ? unfinished.answer : undefined;
      unfinished = undefined;
      if (earlier) return earlier;
      const answer = refresh(account);
      const isLate = await Promise.race([answer, delay(CLOUD_WAIT_MS, true, { ref: false })]);
      if (isLate) unfinished = { account, answer };
    },
    forget(account, clientId) {
      cloudNotes.noteDeleted(account.accountKey, clientId);
      if (listed) listed.rows = listed.rows.filter((row) => row.clientId !== clientId);
      void refresh(account);
    },
    accessOf,
  };
}
