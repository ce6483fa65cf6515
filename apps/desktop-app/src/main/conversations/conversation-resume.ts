import { FREE_SCOPE } from '@zolt/agent-runtime/conversations/conversation-scope';

/** Whether a conversation may go on in a folder: not in another one than it was started in. */
export function resumesHere(scope: string | undefined, folder: string): boolean {
  return scope === undefined || scope === FREE_SCOPE || scope === folder;
}

/** Whether a start should fetch the newest conversation from the cloud: only for somebody new to this computer. */
export function wantsBootBackfill(facts: { localMessages: number; accountHasHistory: boolean }): boolean {
  return facts.localMessages === 0 && !facts.accountHasHistory;
}
