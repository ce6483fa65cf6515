import { type AccountStore, initAccountStore } from '@zolt/agent-runtime/accounts/account-store';
import { initPermissionStore, type PermissionStore } from '@zolt/agent-runtime/approvals/permission-store';
import {
  type ConversationScopes,
  initConversationScopes,
} from '@zolt/agent-runtime/conversations/conversation-scope-store';
import {
  initLocalConversations,
  type LocalConversations,
} from '@zolt/agent-runtime/conversations/local-conversations';
import { initMissionStore, type MissionStore } from '../learning/mission-store';

/** What this computer keeps of the people who use it. Each store reads its file when it is first asked. */
export interface Stores {
  accounts: AccountStore;
  conversations: LocalConversations;
  scopes: ConversationScopes;
  permissions: PermissionStore;
  missions: MissionStore;
}

export function openStores(userDataDir: string): Stores {
  return {
    accounts: initAccountStore(userDataDir),
    conversations: initLocalConversations(userDataDir),
    scopes: initConversationScopes(userDataDir),
    permissions: initPermissionStore(userDataDir),
    missions: initMissionStore(userDataDir),
  };
}
