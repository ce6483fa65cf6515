import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { RunningCommand } from '@zolt/agent-runtime/tools/command-process';
import { createDesktopToolHost } from '@zolt/agent-runtime/tools/desktop-tool-host';
import type { CatalogToolHost } from '@zolt/agent-runtime/tools/types';

/** The conversation whose agent gets the tools. */
export interface HostedConversation {
  conversationId: string;
  workspaceRoot: string;
  /** Only a conversation on screen may show something in the window. */
  isInFront(): boolean;
  /** To be called by running tools: they are made before their host. */
  getHost(): AgentHost;
}

export interface HostTools {
  toolHost: CatalogToolHost;
  awaitedCommands: ReadonlySet<RunningCommand>;
}

/** Makes the tools of one agent, and connects those that reach beyond its folder. */
export type HostToolsFactory = (conversation: HostedConversation) => HostTools;

export function createHostToolsFactory({ userDataDir }: { userDataDir: string }): HostToolsFactory {
  return ({ workspaceRoot }) => {
    const awaitedCommands = new Set<RunningCommand>();
    return {
      toolHost: createDesktopToolHost({ workspaceRoot, userDataDir, awaitedCommands }),
      awaitedCommands,
    };
  };
}
