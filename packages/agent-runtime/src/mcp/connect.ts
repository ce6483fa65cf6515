import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { raceAbort } from '../race-abort';
import { errorResult } from '../tools/results';
import type { ToolRegistration } from '../tools/types';
import type { McpConfig, McpServer } from './config';
import { renderMcpResult, shorten } from './result';
import { defineMcpTool, type ListedTool } from './tool-definition';

export interface McpClient {
  /** Returns all tools as the server describes them, unchecked. */
  listTools(signal: AbortSignal): Promise<unknown[]>;
  callTool(name: string, input: Record<string, unknown>, signal: AbortSignal): Promise<unknown>;
  close(): Promise<void>;
}

/** Connects to one server. Leaves no connection open if the signal aborts first. */
export type ConnectMcpServer = (server: McpServer, signal: AbortSignal) => Promise<McpClient>;

export interface McpConnections {
  registrations: ToolRegistration[];
  warnings: string[];
  dispose(): Promise<void>;
}

/** Limit for connecting to a server, and again for listing its tools. */
export const CONNECT_TIMEOUT_MS = 10_000;
const MAX_WARNING_CHARS = 500;

/** Connects to all servers in parallel. Leaves out a server that fails, with a warning. */
export async function connectMcpServers(
  { servers }: McpConfig,
  connect: ConnectMcpServer,
): Promise<McpConnections> {
  const names = [...servers.keys()];
  const answers = await Promise.allSettled(
    [...servers.values()].map((server) => openServer(server, connect)),
  );
  const registrations: ToolRegistration[] = [];
  const warnings: string[] = [];
  const clients: McpClient[] = [];
  for (const [index, answer] of answers.entries()) {
    const name = names[index] ?? '';
    if (answer.status === 'rejected') {
      warnings.push(
        `MCP server "${name}" unavailable: ${cutText(errorMessageOf(answer.reason), MAX_WARNING_CHARS)}`,
      );
      continue;
    }
    const { client, tools } = answer.value;
    clients.push(client);
    for (const tool of tools) {
      if (isListedTool(tool)) registrations.push(registrationOf(name, tool, client));
      else warnings.push(`MCP server "${name}": a tool has no name`);
    }
  }
  return {
    registrations,
    warnings,
    async dispose() {
      await Promise.allSettled(clients.map((client) => client.close()));
    },
  };
}

async function openServer(server: McpServer, connect: ConnectMcpServer) {
  const client = await withinLimit((signal) => connect(server, signal));
  try {
    return { client, tools: await withinLimit((signal) => client.listTools(signal)) };
  } catch (error) {
    client.close().catch(() => undefined); // the caller needs the first error, not one from closing
    throw error;
  }
}

async function withinLimit<T>(action: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), CONNECT_TIMEOUT_MS);
  try {
    return await raceAbort(
      action(limit.signal),
      limit.signal,
      `no answer within ${CONNECT_TIMEOUT_MS / 1000} s`,
    );
  } finally {
    clearTimeout(timer);
  }
}

function isListedTool(tool: unknown): tool is ListedTool {
  return isRecord(tool) && typeof tool.name === 'string' && tool.name !== '';
}

function registrationOf(server: string, tool: ListedTool, client: McpClient): ToolRegistration {
  const definition = defineMcpTool(server, tool);
  return {
    definition,
    async execute({ input }, signal) {
      try {
        return renderMcpResult(await client.callTool(tool.name, isRecord(input) ? input : {}, signal));
      } catch (error) {
        return shorten(errorResult(`MCP tool "${definition.name}" failed: ${errorMessageOf(error)}`));
      }
    },
  };
}
