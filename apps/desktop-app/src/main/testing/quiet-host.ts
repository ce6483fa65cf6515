import type { Conversation } from '@zolt/agent-protocol/conversation';
import { AgentHost, createEmptyConversation } from '@zolt/agent-runtime/host/agent-host';
import type { AgentHostOptions } from '@zolt/agent-runtime/host/types';
import type { ModelProvider } from '@zolt/runner-core/engine-types';
import type { Account } from '../accounts/session-state';
import type { BuiltAgentHost } from '../hosts/host-manager';

/** Sends nothing until the turn is cancelled. */
const silentModel: ModelProvider = {
  name: 'silent',
  async *streamTurn(_request, signal) {
    await new Promise((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(new DOMException('', 'AbortError')));
    });
  },
};

/** Builds a host without tools, whose turns run until they are cancelled. */
export function buildQuietHost(
  account: Account,
  conversation: Conversation = createEmptyConversation(),
  workspaceRoot = '/projects/default',
  options: Partial<AgentHostOptions> = {},
): BuiltAgentHost {
  const host = new AgentHost({
    tools: [],
    provider: silentModel,
    toolHost: { execute: async () => ({ content: [], failed: false }) },
    systemPrompt: '',
    model: 'm',
    initialConversation: conversation,
    onLifecycleEvent: () => {},
    requestApprovalFromRenderer: async () => ({ approved: false }),
    ...options,
  });
  return {
    host,
    account,
    workspaceRoot,
    projectId: workspaceRoot === '/game' ? 'p1' : null,
    promptFacts: { locale: 'en', toolNames: [], fresh: true, projectMemory: false },
  };
}
