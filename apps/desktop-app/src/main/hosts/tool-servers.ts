import { setTimeout as delay } from 'node:timers/promises';
import type { McpServers } from '@zolt/agent-runtime/mcp/start';
import type { HostManager } from './host-manager';
import type { HostReplacement } from './host-replacement';

/** The page has much to ask when it has just loaded, and what speaks to tool servers is slow to load. */
const PAGE_FIRST_MS = 1_000;

export interface ToolServersOptions {
  hosts: HostManager;
  replacement: HostReplacement;
}

/** Connects to the tool servers, and gives their tools to the agent that was built before they answered. */
export async function startToolServers(
  mcp: McpServers,
  { hosts, replacement }: ToolServersOptions,
): Promise<void> {
  await delay(PAGE_FIRST_MS, undefined, { ref: false });
  const { tools } = await mcp.start();
  if (tools.length === 0) return;
  try {
    hosts.outdateParkedAgentHosts();
    await replacement.renewOnceIdle(({ promptFacts }) =>
      tools.some(({ definition }) => !promptFacts.toolNames.includes(definition.name)),
    );
  } catch (error) {
    console.warn('[ZOLT] mcp: the agent goes on without its new tools:', error);
  }
}
