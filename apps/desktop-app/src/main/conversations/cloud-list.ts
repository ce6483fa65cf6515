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

/** The cloud's list of the student's conversations. The cloud may be slow, silent or out of reach. */
export interface CloudList {
  /** What the cloud has told this person last. */
  listedFor(account: Account): ListedConversations | undefined;
  rowOf(account: Account, clientId: string): ServerConversationSummary | undefined;
  /** Settles when the cloud has answered this person's first question, or has not. */
  firstAnswer(account: Account): Promise<void>;
  /** Asks the cloud to tell anew. */
  ask(account: Account): Promise<void>;
  /** Asks likewise, for a second at most; when somebody asks again, the answer that is owed comes first. */
  askBriefly(account: Account): Promise<void>;
  /** Takes a conversation that was deleted here from the list, and from the cloud whatever it still has or gets of it. */
  forget(account: Account, clientId: string): void;
  accessOf(account: Account): ServiceAccess;
}

export interface ListedConversations {
  rows: readonly ServerConversationSummary[];
  /** As an ISO-8601 text. */
  askedAt: string;
}

export const PATIENCE_MS = 1_000;

export function createCloudList(config: AppConfig, { cloudNotes }: Pick<Stores, 'cloudNotes'>): CloudList {
  let listed: (ListedConversations & { account: Account }) | undefined;
  let first: { account: Account; answer: Promise<void> } | undefined;
  /** The answer that nobody has waited for, on a slow network. */
  let late: { account: Account; answer: Promise<void> } | undefined;
  let questions = 0;
  /** The newest question that has an answer. */
  let answered = 0;

  const accessOf = ({ token }: Account) => ({ baseUrl: config.cloudUrl, token });
  const listedFor = (account: Account) => (listed?.account === account ? listed : undefined);

  async function ask(account: Account): Promise<void> {
    const question = ++questions;
    const askedAt = new Date().toISOString();
    const deletedBefore = cloudNotes.deletedBy(account.accountKey);
    const rows = await listConversations(accessOf(account));
    if (!rows || question < answered) return; // the last list stays
    answered = question;
    const deleted = new Set(cloudNotes.deletedBy(account.accountKey));
    for (const clientId of deletedBefore) void deleteAgain(account, clientId, rows);
    if (account.signal.aborted) return;
    listed = { account, askedAt, rows: rows.filter(({ clientId }) => !deleted.has(clientId)) };
  }

  /** What a turn has still said to the cloud after a conversation was deleted is a new one of that name there. */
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
      console.warn('[ZOLT] a deleted conversation is still in the cloud:', error); // the next list has it again
    }
  }

  return {
    listedFor,
    rowOf: (account, clientId) => listedFor(account)?.rows.find((row) => row.clientId === clientId),
    firstAnswer(account) {
      if (first?.account !== account) first = { account, answer: ask(account) };
      return first.answer;
    },
    ask,
    async askBriefly(account) {
      const owed = late?.account === account ? late.answer : undefined;
      late = undefined;
      if (owed) return owed;
      const answer = ask(account);
      const isLate = await Promise.race([answer, delay(PATIENCE_MS, true, { ref: false })]);
      if (isLate) late = { account, answer };
    },
    forget(account, clientId) {
      cloudNotes.noteDeleted(account.accountKey, clientId);
      if (listed) listed.rows = listed.rows.filter((row) => row.clientId !== clientId);
      void ask(account);
    },
    accessOf,
  };
}
