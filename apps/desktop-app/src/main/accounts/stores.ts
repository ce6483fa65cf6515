/*
 * Opens the local stores from one data folder and hands them out as a single object, so that code
 * that needs several of them takes one argument. `settleProjects` and `settleFolders` receive it
 * in this way to update stored paths after project folders move.
 */
import { type AccountStore, initAccountStore } from '@zolt/agent-runtime/accounts/account-store';
import { initPermissionStore, type PermissionStore } from '@zolt/agent-runtime/approvals/permission-store';
import { type CloudNotes, initCloudNotes } from '@zolt/agent-runtime/conversations/cloud-notes';
import {
  type ConversationScopes,
  initConversationScopes,
} from '@zolt/agent-runtime/conversations/conversation-scope-store';
import {
  initLocalConversations,
  type LocalConversations,
} from '@zolt/agent-runtime/conversations/local-conversations';
import { initProjectPorts, type ProjectPorts } from '@zolt/agent-runtime/preview/project-ports';
import { initMissionStore, type MissionStore } from '../learning/mission-store';
import { openPackStarters, type PackStarters } from '../learning/starters/pack-starters';

/** The data that this computer stores for its accounts, except tokens. Each store reads its file on first use. */
export interface Stores {
  accounts: AccountStore;
  conversations: LocalConversations;
  /**
   * When a project folder moves, this store, `conversations`, `missions`, `permissions` and
   * `ports` have to get the same path rewrites.
   */
  scopes: ConversationScopes;
  cloudNotes: CloudNotes;
  permissions: PermissionStore;
  missions: MissionStore;
  packs: PackStarters;
  ports: ProjectPorts;
}

export function openStores(userDataDir: string): Stores {
  // Opened first because the mission store takes it as an argument; both places then share this
  // one instance.
  const packs = openPackStarters(userDataDir);
  return {
    accounts: initAccountStore(userDataDir),
    conversations: initLocalConversations(userDataDir),
    scopes: initConversationScopes(userDataDir),
    cloudNotes: initCloudNotes(userDataDir),
    permissions: initPermissionStore(userDataDir),
    missions: initMissionStore(userDataDir, packs),
    packs,
    ports: initProjectPorts(userDataDir),
  };
}
