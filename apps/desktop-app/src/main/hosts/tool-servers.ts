import { setTimeout as delay } from 'node:timers/promises';
import type { McpServers } from '@zolt/agent-runtime/mcp/start';
import type { HostManager } from './host-manager';
import type { HostReplacement } from './host-replacement';

/** Delays loading the client for tool servers, which would slow down the page's first requests. */
const START_DELAY_MS = 1_000;

export interface ToolServersOptions {
  hosts: HostManager;
  replacement: HostReplacement;
}

/** Connects to the tool servers, then rebuilds agents' hosts that were built without the servers' tools. */
export async function startToolServers(
  mcp: McpServers,
  { hosts, replacement }: ToolServersOptions,
): Promise<void> {
  await delay(START_DELAY_MS, undefined, { ref: false });
  const { tools } = await mcp.start();
  if (tools.length === 0) return;
  try {
    hosts.markParkedAgentHostsOutdated();
    await replacement.renewOnceIdle(({ promptFacts }) =>
      tools.some(({ definition }) => !promptFacts.toolNames.includes(definition.name)),
    );
  } catch (error) {
    console.warn('[ZOLT] mcp: the agent goes on without its new tools:', error);
  }
}
