import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { McpStatus } from '../protocol/app';
import type { ToolRegistration } from '../tools/types';
import { type ParsedMcpConfig, parseMcpConfig } from './config';
import { connectMcpServers } from './connect';
import { summarizeMcp } from './status';

/** The result of connecting to the tool servers in `mcp.json`. */
export interface McpStartup {
  tools: ToolRegistration[];
  status: McpStatus;
  dispose(): Promise<void>;
}

/** The tool servers of this process, shared by all its agents. */
export interface McpServers {
  /** The tools of all connected servers. Empty until `start` has settled, so that no turn waits for a server. */
  mcpTools(): readonly ToolRegistration[];
  /** Connects on the first call. Settles once every server has answered or failed. */
  start(): Promise<McpStartup>;
}

export function createMcpServers(userDataDir: string): McpServers {
  let tools: readonly ToolRegistration[] = [];
  let startup: Promise<McpStartup> | undefined;
  return {
    mcpTools: () => tools,
    start() {
      startup ??= startMcp(userDataDir).then((started) => {
        tools = started.tools;
        return started;
      });
      return startup;
    },
  };
}

/** Reads `mcp.json` and connects to its servers. Reports every problem as a warning and never throws. */
export async function startMcp(userDataDir: string): Promise<McpStartup> {
  const configPath = join(userDataDir, 'mcp.json');
  const withoutTools = (configured: string[], warnings: string[]): McpStartup => ({
    tools: [],
    status: summarizeMcp({ configPath, configured, toolNames: [], warnings }),
    dispose: async () => {},
  });

  let parsed: ParsedMcpConfig;
  try {
    parsed = parseMcpConfig(JSON.parse(await readFile(configPath, 'utf8')));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return withoutTools([], []);
    const reason = withoutExcerpt(String(error));
    console.warn('[ZOLT] mcp.json could not be read:', reason);
    return withoutTools([], [`mcp.json could not be read: ${reason}`]);
  }
  const { config, warnings } = parsed;
  for (const warning of warnings) console.warn('[ZOLT] mcp config:', warning);
  const configured = [...config.servers.keys()];
  if (configured.length === 0) return withoutTools([], warnings);

  try {
    const { connectOverHttp } = await import('./client'); // slow to load, and most users have no tool servers
    const connections = await connectMcpServers(config, connectOverHttp);
    for (const warning of connections.warnings) console.warn('[ZOLT] mcp:', warning);
    const { registrations: tools, dispose } = connections;
    console.log(`[ZOLT] mcp: ${tools.length} tool(s) from ${configured.length} server(s)`);
    const toolNames = tools.map(({ definition }) => definition.name);
    const status = summarizeMcp({
      configPath,
      configured,
      toolNames,
      warnings: [...warnings, ...connections.warnings],
    });
    return { tools, status, dispose };
  } catch (error) {
    console.warn('[ZOLT] mcp: startup failed, continuing without it:', error);
    return withoutTools(configured, [...warnings, `startup failed: ${error}`]);
  }
}

/** Removes the text that `JSON.parse` quotes in its error, because it may hold a password. */
function withoutExcerpt(reason: string): string {
  return reason.replace(/, (?:\.\.\.)?".*"(?:\.\.\.)? is not valid/s, ': the text is not valid');
}
