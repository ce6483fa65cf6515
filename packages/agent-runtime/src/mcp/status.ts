import type { McpStatus } from '../protocol/app';
import { parseNamespacedToolName } from './tool-definition';

export interface McpSummaryInput {
  configPath: string;
  /** Names of servers, in the order of the file. */
  configured: readonly string[];
  toolNames: readonly string[];
  warnings: readonly string[];
}

/** Counts the tools of each server. A configured server without tools counts as failed. */
export function summarizeMcp({ configPath, configured, toolNames, warnings }: McpSummaryInput): McpStatus {
  const counts = new Map(configured.map((name) => [name, 0]));
  const byLength = configured.toSorted((a, b) => b.length - a.length);
  const serverOf = (toolName: string) =>
    byLength.find((name) => toolName.startsWith(`mcp__${name}__`)) ??
    parseNamespacedToolName(toolName)?.server;
  for (const server of toolNames.map(serverOf)) {
    if (server !== undefined) counts.set(server, (counts.get(server) ?? 0) + 1);
  }
  return {
    configPath,
    tools: [...counts.values()].reduce((sum, count) => sum + count, 0),
    servers: [...counts].map(([name, tools]) => ({ name, tools, failed: tools === 0 })),
    warnings: [...warnings],
  };
}
