import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { McpStatus } from '../protocol/app';
import type { ToolRegistration } from '../tools/types';
import { type ParsedMcpConfig, parseMcpConfig } from './config';
import { connectMcpServers } from './connect';
import { summarizeMcp } from './status';

/** What came of the tool servers that the user has listed. */
export interface McpStartup {
  tools: ToolRegistration[];
  status: McpStatus;
  dispose(): Promise<void>;
}

/** The tool servers of this process, shared by all its agents. */
export interface McpServers {
  /** The tools that are there by now: nobody waits for a server. */
  mcpTools(): readonly ToolRegistration[];
  /** Starts with the first call, and settles once every server has answered or failed. */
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

/** Reads the list of servers once and connects to them. Whatever goes wrong is a warning, never an error. */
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
    const { connectOverHttp } = await import('./client'); // slow to load, and most people need none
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

/** A parser quotes the text around its error, and here that may be a password. */
function withoutExcerpt(reason: string): string {
  return reason.replace(/, (?:\.\.\.)?".*"(?:\.\.\.)? is not valid/s, ': the text is not valid');
}
