/*
 * Answers an account's requests for its profile, token usage and conversations, and takes in model
 * exchanges through `record`. A recorded exchange goes two ways: its messages into the account's
 * conversation log, and its token counts onto the account, where the usage route reads them. Logs
 * are created on first use and then shared by the recorder and the routes.
 */
import type { Account, Accounts } from './accounts';
import { type ConversationLog, createConversationLog } from './conversation-log';
import { Refusal, type Route } from './http';
import type { Memory } from './memory';
import type { ModelRequest, ReplyStep } from './model-reply';

/** The account data of the agent's cloud service: profile, usage and conversations. */
export interface CloudRecords {
  routes: Route[];
  /** Logs a model request with its reply, and counts the tokens used. */
  record(account: Account, request: ModelRequest, reply: ReplyStep[]): void;
}

const TOKEN_CAP = 1_000_000;

export function createCloudRecords(accounts: Accounts, memory: Memory): CloudRecords {
  const logs = new Map<string, ConversationLog>();

  function logOf({ id }: Account): ConversationLog {
    // Reuses the account's log object, so that a recorded exchange shows up in the next list.
    const log = logs.get(id) ?? createConversationLog(memory, id);
    logs.set(id, log);
    return log;
  }

  return {
    record(account, request, reply) {
      logOf(account).record(request, reply);
      for (const step of reply) {
        if (step.type !== 'usage') continue;
        // A missing count adds 0, and several usage steps in one reply add up.
        accounts.countTokens(account, (step.inputTokens ?? 0) + (step.outputTokens ?? 0));
      }
    },
    routes: [
      {
        method: 'GET',
        path: /^\/v2\/me$/,
        answer: ({ account: { id, name, email, role } }) => ({ name, email, role, accountId: id }),
      },
      {
        method: 'GET',
        path: /^\/v2\/usage$/,
        // Usage may pass the cap, but `remaining` stops at 0: 1,200,000 used tokens give 0, not
        // -200,000.
        answer: ({ account: { usedTokens } }) => ({
          used: usedTokens,
          cap: TOKEN_CAP,
          unlimited: false,
          remaining: Math.max(0, TOKEN_CAP - usedTokens),
        }),
      },
      {
        method: 'POST',
        path: /^\/v2\/feedback$/,
        answer: () => ({ ok: true, stored: false, notified: false }),
      },
      {
        method: 'GET',
        path: /^\/v2\/conversations$/,
        answer: ({ account }) => ({ conversations: logOf(account).list() }),
      },
      {
        method: 'GET',
        path: /^\/v2\/conversations\/([^/]+)\/messages$/,
        answer: ({ account }, _response, id = '') => ({ messages: logOf(account).messages(id) }),
      },
      {
        method: 'DELETE',
        path: /^\/v2\/conversations\/([^/]+)$/,
        answer({ account }, _response, id = '') {
          if (!logOf(account).remove(id)) throw new Refusal(404, 'not_found');
          // An empty object is sent as JSON with status 200; undefined would give an empty 204
          // response.
          return {};
        },
      },
    ],
  };
}
