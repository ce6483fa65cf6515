import { isRecord } from '@zolt/agent-protocol/records';
import { isProtectedUrl } from '../web-url';

export interface McpServer {
  url: string;
  /** Sent with every request. */
  headers?: Record<string, string>;
}

export interface McpConfig {
  /** By name, in the order of the file. */
  servers: ReadonlyMap<string, McpServer>;
}

export interface ParsedMcpConfig {
  config: McpConfig;
  /** Problems in the file, such as a skipped server. */
  warnings: string[];
}

const SERVER_NAME = /^[A-Za-z0-9_-]{1,48}$/;

/** Reads the servers from the parsed file. Skips invalid entries with a warning. */
export function parseMcpConfig(raw: unknown): ParsedMcpConfig {
  const servers = new Map<string, McpServer>();
  const parsed = (...warnings: string[]): ParsedMcpConfig => ({ config: { servers }, warnings });
  if (!isRecord(raw)) return parsed('mcp config is not an object');
  if (raw.servers === undefined) return parsed();
  if (!isRecord(raw.servers)) return parsed('"servers" is not an object');

  const warnings: string[] = [];
  for (const [name, entry] of Object.entries(raw.servers)) {
    const skip = (reason: string) => warnings.push(`server "${name}" skipped: ${reason}`);
    if (!SERVER_NAME.test(name)) {
      skip('name must be 1-48 chars of [A-Za-z0-9_-]');
    } else if (!isRecord(entry)) {
      skip('entry is not an object');
    } else if (typeof entry.url !== 'string' || !isAcceptableMcpUrl(entry.url)) {
      skip('url must be https, or http on localhost');
    } else {
      const headers = readHeaders(entry.headers, (problem) => warnings.push(`server "${name}": ${problem}`));
      servers.set(name, { url: entry.url, ...(headers && { headers }) });
    }
  }
  return parsed(...warnings);
}

/** Accepts only HTTPS and local URLs, because headers may hold a password. */
export const isAcceptableMcpUrl = isProtectedUrl;

function readHeaders(value: unknown, warn: (problem: string) => void): Record<string, string> | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) {
    warn('headers ignored (not an object)');
    return undefined;
  }
  const headers: Record<string, string> = {};
  for (const [key, text] of Object.entries(value)) {
    if (typeof text === 'string') headers[key] = text;
    else warn(`header "${key}" is not a string`);
  }
  return headers;
}
