import type { Conversation } from '@zolt/agent-protocol/conversation';
import { resolveWorkspaceRoot } from '@zolt/agent-runtime/accounts/projects-base';
import { evaluatePermission } from '@zolt/agent-runtime/approvals/permissions';
import { FREE_SCOPE } from '@zolt/agent-runtime/conversations/conversation-scope';
import { AgentHost, createEmptyConversation } from '@zolt/agent-runtime/host/agent-host';
import { createZoltCloudClient } from '@zolt/agent-runtime/host/cloud-client';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import type { HostLifecycleEvent } from '@zolt/agent-runtime/protocol/chat';
import type { SyncHost } from '@zolt/agent-runtime/sync/sync-host';
import { describeShellSandbox, startShellSandbox } from '@zolt/agent-runtime/tools/shell/shell-sandbox';
import type { Account } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { CardBrokers } from '../cards/card-brokers';
import type { AppConfig } from '../config';
import type { ConversationNews } from '../conversations/conversation-news';
import { resumesHere } from '../conversations/conversation-resume';
import type { Learning } from '../learning/learning';
import type { BuiltAgentHost, HostManager } from './host-manager';
import { hostNotices, streamEvent } from './host-notices';
import { writeHostPrompt } from './host-prompt';
import type { HostToolsFactory } from './host-tools';
import { ANSWER_NOTES } from './locale-drift';

export interface HostAssembly {
  /**
   * Builds a host, which `commitBuiltAgentHost` then brings on screen. Without `workspaceRoot`, the host works in the
   * account's default folder. Without `conversation`, it continues the folder's last one, or starts a new one.
   */
  buildAgentHost(
    account: Account,
    conversation?: Conversation,
    workspaceRoot?: string,
  ): Promise<BuiltAgentHost>;
}

export interface HostAssemblyOptions {
  hosts: HostManager;
  learning: Learning;
  news: Pick<ConversationNews, 'noteTurnEnd'>;
  config: AppConfig;
  brokers: CardBrokers;
  stores: Stores;
  sync: SyncHost;
  sendToRenderer: SendToRenderer;
  createHostTools: HostToolsFactory;
  appVersion: string;
  userDataDir: string;
  /** Settles once the window has shown its page for the first time. */
  pageLoaded: Promise<void>;
}

export function createHostAssembly(options: HostAssemblyOptions): HostAssembly {
  const { hosts, learning, config, brokers, sync, sendToRenderer, userDataDir } = options;
  const { conversations, permissions, scopes } = options.stores;

  /** Returns the conversation that was last open in a folder, or a new one. */
  function conversationOf(account: Account, workspaceRoot: string): Conversation {
    const active = conversations.getActiveConversation(account.accountKey, workspaceRoot);
    if (active && resumesHere(scopes.getScope(active.id), workspaceRoot)) return active;
    if (active) {
      console.log(`[ZOLT] not resuming ${active.id} in ${workspaceRoot} — it was born in another folder`);
    }
    if (account.signal.aborted) return createEmptyConversation(); // not stored: the student has signed out
    const created = conversations.createConversation(account.accountKey, workspaceRoot);
    scopes.stampScopeIfAbsent(created.id, workspaceRoot);
    return created;
  }

  return {
    async buildAgentHost(account, givenConversation, givenFolder) {
      const { token, accountKey } = account;
      const workspaceRoot =
        givenFolder ?? config.workspaceRoot ?? (await resolveWorkspaceRoot(account.projectsBase));
      console.log(`[ZOLT] workspace=${workspaceRoot}`);
      const conversation = givenConversation ?? conversationOf(account, workspaceRoot);
      if (givenConversation) scopes.stampScopeIfAbsent(conversation.id, FREE_SCOPE);
      const project = sync.getActiveProject();
      const projectId = project?.folderPath === workspaceRoot ? project.projectId : null;

      // Starts the sandbox only after the page has loaded, so that the page is not slowed down. Until the sandbox is
      // active, every command needs approval.
      void options.pageLoaded.then(() => startShellSandbox({ workspaceRoot, userDataDir }));
      const provider = createZoltCloudClient({
        baseUrl: config.cloudUrl,
        token,
        conversationId: conversation.id,
        client: { name: 'zolt-desktop-app', version: options.appVersion },
      });
      const toolHost = options.createHostTools({
        conversationId: conversation.id,
        workspaceRoot,
        provider,
        isInFront: () => hosts.isInFront(conversation.id),
        getHost: () => host,
      });
      const { systemPrompt, promptFacts } = await writeHostPrompt({
        workspaceRoot,
        toolNames: toolHost.catalog.map(({ name }) => name),
        webUrl: config.webUrl,
        token,
        skipsProjectMemory: learning.skipsProjectMemory(workspaceRoot),
      });

      const host: AgentHost = new AgentHost({
        tools: toolHost.catalog,
        toolHost,
        workspaceRoot,
        provider,
        model: config.tiers.frontier,
        systemPrompt,
        initialConversation: conversation,
        workflowScopeId: workspaceRoot,
        learningContext: () => learning.learningContext(conversation.id),
        missionGuidance: learning.guidance,
        passingNotes: ANSWER_NOTES,
        missionApproval: learning.autoApproval,
        describeShellSandbox: () => describeShellSandbox(workspaceRoot),
        autoApproval: (call) => evaluatePermission({ ...permissions.getPermissions(workspaceRoot), ...call }),
        requestApprovalFromRenderer: brokers.requestApprovalViaRenderer,
        onConversationChanged(changed) {
          // A folder opens with the last conversation that was saved for it, so name the folder only for the
          // conversation on screen.
          conversations.saveConversation(
            accountKey,
            hosts.isInFront(changed.id) ? workspaceRoot : '',
            changed,
          );
        },
        ...hostNotices(hosts, sendToRenderer),
        onLifecycleEvent(event, sequence) {
          sendToRenderer('STREAM_EVENT', streamEvent(host, event, sequence));
          if (projectId) keepVersions(sync, host, event, projectId);
          const isOver = event.type === 'turn_completed' || event.type === 'turn_failed';
          if (isOver) void options.news.noteTurnEnd(account, conversation.id);
        },
      });
      return { host, account, workspaceRoot, projectId, promptFacts };
    },
  };
}

/** Lets the platform save a version of the project before and after each turn. */
function keepVersions(sync: SyncHost, host: AgentHost, event: HostLifecycleEvent, projectId: string): void {
  if (event.type === 'turn_started') sync.onAiTurnStarted(event.turnId, projectId);
  if (event.type === 'turn_completed' || event.type === 'turn_failed') {
    sync.onAiTurnCompleted(event.turnId, projectId, !host.hasHeldFolder());
  }
}
