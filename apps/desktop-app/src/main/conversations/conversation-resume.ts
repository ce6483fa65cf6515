import { FREE_SCOPE } from '@zolt/agent-runtime/conversations/conversation-scope';

/** Whether a conversation can continue in a folder: it must have started there, or belong to no folder. */
export function resumesHere(scope: string | undefined, folder: string): boolean {
  return scope === undefined || scope === FREE_SCOPE || scope === folder;
}

/** Whether to fetch the newest conversation from the cloud: only if the account is new on this computer. */
export function wantsBootBackfill(facts: { localMessages: number; accountHasHistory: boolean }): boolean {
  return facts.localMessages === 0 && !facts.accountHasHistory;
}
