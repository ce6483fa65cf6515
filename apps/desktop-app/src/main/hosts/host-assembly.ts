import type { Conversation } from '@zolt/agent-protocol/conversation';
import { resolveWorkspaceRoot } from '@zolt/agent-runtime/accounts/projects-base';
import {
  createConversation,
  getActiveConversation,
  saveConversation,
} from '@zolt/agent-runtime/conversations/local-conversations';
import { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import { createZoltCloudClient } from '@zolt/agent-runtime/host/cloud-client';
import type { QueuedTurn } from '@zolt/agent-runtime/host/types';
import { getMainLocale } from '@zolt/agent-runtime/i18n';
import { getPermissions } from '@zolt/agent-runtime/permission-store';
import { evaluatePermission } from '@zolt/agent-runtime/permissions';
import { fetchProjectMemory } from '@zolt/agent-runtime/project-memory';
import type { HostLifecycleEvent, QueueEventPayload, StreamEventPayload } from '@zolt/agent-runtime/protocol';
import { buildSystemPrompt, describeEnvironment } from '@zolt/agent-runtime/system-prompt';
import { createDesktopToolHost } from '@zolt/agent-runtime/tools/desktop-tool-host';
import { describeShellSandbox, startShellSandbox } from '@zolt/agent-runtime/tools/terminal-tools';
import { isFreshProject } from '../accounts/project-folders';
import type { Account, SessionState } from '../accounts/session-state';
import type { CardBrokers } from '../cards/card-brokers';
import type { AppConfig } from '../config';
import type { MainWindow } from '../system/main-window';
import type { BuiltAgentHost, HostManager } from './host-manager';
import { setHostPromptLocale } from './locale-drift';

/** Makes the agent hosts of the app. */
export interface HostAssembly {
  /** Builds a host for a folder's conversation; it does nothing until it is committed. */
  buildAgentHost(account: Account): Promise<BuiltAgentHost>;
}

export interface HostAssemblyOptions {
  state: SessionState;
  hosts: HostManager;
  config: AppConfig;
  brokers: CardBrokers;
  sendToRenderer: MainWindow['sendToRenderer'];
  appVersion: string;
  userDataDir: string;
}

export function createHostAssembly(options: HostAssemblyOptions): HostAssembly {
  const { state, hosts, config, brokers, sendToRenderer, userDataDir } = options;

  const sendQueueEvent = ({ id }: QueuedTurn, fate: Pick<QueueEventPayload, 'kind' | 'reason'>) =>
    sendToRenderer('QUEUE_EVENT', {
      conversationId: hosts.front?.host.getConversationId() ?? '',
      id,
      ...fate,
    } satisfies QueueEventPayload);

  return {
    async buildAgentHost(account) {
      const { token, accountKey } = account;
      const workspaceRoot = await resolveWorkspaceRoot(account.projectsBase);
      console.log(`[ZOLT] workspace=${workspaceRoot}`);
      const conversation =
        getActiveConversation(accountKey, workspaceRoot) ?? createConversation(accountKey, workspaceRoot);
      const save = (changed: Conversation) => {
        if (state.currentAccount === account) saveConversation(accountKey, workspaceRoot, changed);
      };

      void startShellSandbox({ workspaceRoot, userDataDir }); // until it stands, every command asks
      const toolHost = createDesktopToolHost({ workspaceRoot, userDataDir });
      const projectMemory = await fetchProjectMemory({ baseUrl: config.webUrl, token });
      const responseLocale = getMainLocale();
      setHostPromptLocale(responseLocale);
      const host: AgentHost = new AgentHost({
        tools: toolHost.catalog,
        toolHost,
        workspaceRoot,
        provider: createZoltCloudClient({
          baseUrl: config.cloudUrl,
          token,
          conversationId: conversation.id,
          client: { name: 'zolt-desktop-app', version: options.appVersion },
        }),
        model: config.tiers.frontier,
        systemPrompt: buildSystemPrompt({
          toolNames: toolHost.catalog.map(({ name }) => name),
          workspaceRoot,
          responseLocale,
          environment: await describeEnvironment(workspaceRoot),
          ...((await isFreshProject(workspaceRoot)) && { projectSetup: { isFresh: true } }),
          ...(projectMemory && { projectMemory }),
        }),
        initialConversation: conversation,
        workflowScopeId: workspaceRoot,
        describeShellSandbox: () => describeShellSandbox(workspaceRoot),
        autoApproval: ({ toolName, input, isShellTool }) =>
          evaluatePermission({
            ...getPermissions(workspaceRoot),
            toolName,
            toolInput: input,
            isShellTool,
            shellSandboxActive: describeShellSandbox(workspaceRoot).active,
          }),
        onAutoApproved: (payload) => sendToRenderer('AUTO_APPROVED', payload),
        requestApprovalFromRenderer: brokers.requestApprovalViaRenderer,
        onConversationChanged: save,
        onLifecycleEvent: (event, sequence) =>
          sendToRenderer('STREAM_EVENT', streamEvent(host, event, sequence)),
        onPlanReady: (plan) => sendToRenderer('PLAN_READY', plan),
        onPlanStatusChanged: (status) => sendToRenderer('PLAN_STATUS_CHANGED', status),
        onQueuedTurnStarting: (message) => sendQueueEvent(message, { kind: 'started' }),
        onQueuedTurnDropped: (message) =>
          sendQueueEvent(message, { kind: 'dropped', reason: 'host_retired' }),
        onQueuedTurnFailed(message, error) {
          console.error('[ZOLT] queued turn failed to start:', error);
          sendQueueEvent(message, { kind: 'dropped', reason: 'start_failed' });
        },
      });
      return { host, workspaceRoot, account };
    },
  };
}

export function streamEvent(
  host: AgentHost,
  event: HostLifecycleEvent,
  sequence: number,
): StreamEventPayload {
  return {
    conversationId: host.getConversationId(),
    streamId: host.getStreamId(),
    sequence,
    event,
    ...(host.isActiveTurnClientAwaiting() && { clientAwaiting: true }),
  };
}
