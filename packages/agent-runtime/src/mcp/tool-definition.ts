import { isRecord } from '@zolt/agent-protocol/records';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type { JsonSchema } from '@zolt/agent-protocol/tools/schema-validator';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { sha256 } from '../accounts/account-store';

/** A tool as its server lists it. */
export interface ListedTool {
  name: string;
  description?: unknown;
  inputSchema?: unknown;
}

/** Some model services reject a whole request if it contains a longer tool name. */
const NAME_MAX_CHARS = 64;
const DESCRIPTION_MAX_CHARS = 4_000;
const ANY_INPUT: JsonSchema = { type: 'object', properties: {}, additionalProperties: true };

/** Defines a tool whose every call needs the student's approval, because the app cannot know what the tool does. */
export function defineMcpTool(server: string, tool: ListedTool): ToolDefinition {
  const description = typeof tool.description === 'string' && tool.description ? tool.description : tool.name;
  return {
    name: namespacedToolName(server, tool.name),
    description:
      `${cutText(`[${server}] ${description}`, DESCRIPTION_MAX_CHARS)}\n\n` +
      `Provided by the "${server}" MCP server, not by this app.`,
    approvalPolicy: 'approval_required',
    sideEffect: 'runs_command',
    inputSchema: toInputSchema(tool.inputSchema),
  };
}

export function toInputSchema(schema: unknown): JsonSchema {
  return isRecord(schema) && schema.type === 'object' ? (schema as JsonSchema) : ANY_INPUT;
}

export function namespacedToolName(server: string, tool: string): string {
  const name = `mcp__${server}__${tool.replace(/[^A-Za-z0-9_-]/g, '_')}`;
  if (name.length <= NAME_MAX_CHARS) return name;
  const mark = `_${sha256(tool).slice(0, 8)}`; // keeps shortened names distinct
  return name.slice(0, NAME_MAX_CHARS - mark.length) + mark;
}

/** If the name can be split in several ways, the longest server name wins. */
export function parseNamespacedToolName(name: string): { server: string; tool: string } | undefined {
  const [, server, tool] = /^mcp__([a-zA-Z0-9_-]{1,48})__(.+)$/.exec(name) ?? [];
  return server && tool ? { server, tool } : undefined;
}
