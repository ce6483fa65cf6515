import { setTimeout as delay } from 'node:timers/promises';
import type { McpServers } from '@zolt/agent-runtime/mcp/start';
import type { HostManager } from './host-manager';
import type { HostReplacement } from './host-replacement';
import type { HostTransitions } from './host-transitions';

/** The page has much to ask when it has just loaded, and what speaks to tool servers is slow to load. */
const PAGE_FIRST_MS = 1_000;
const IDLE_CHECK_MS = 500;

export interface ToolServersOptions {
  hosts: HostManager;
  transitions: HostTransitions;
  replacement: HostReplacement;
}

/** Connects to the tool servers, and gives their tools to the agent that was built before they answered. */
export async function startToolServers(mcp: McpServers, options: ToolServersOptions): Promise<void> {
  await delay(PAGE_FIRST_MS, undefined, { ref: false });
  const { tools } = await mcp.start();
  try {
    await renewOnceIdle(
      options,
      tools.map(({ definition }) => definition.name),
    );
  } catch (error) {
    console.warn('[ZOLT] mcp: the agent goes on without its new tools:', error);
  }
}

async function renewOnceIdle(options: ToolServersOptions, toolNames: readonly string[]): Promise<void> {
  const { hosts, transitions, replacement } = options;
  for (;;) {
    await transitions.waitForHostStateSettled();
    const { front } = hosts;
    if (!front || toolNames.every((name) => front.promptFacts.toolNames.includes(name))) return;
    if (front.host.isBusy()) await delay(IDLE_CHECK_MS, undefined, { ref: false });
    else await replacement.rebuildHostInPlace({ skipIfTurnInFlight: true });
  }
}
