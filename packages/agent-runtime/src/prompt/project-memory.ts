import { isRecord } from '@zolt/agent-protocol/records';
import { readFromService, type ServiceAccess } from '../service-client';

export const PROJECT_MEMORY_TIMEOUT_MS = 2_500;

/**
 * Fetches what the web platform knows about the project, for the system prompt. Returns undefined on any failure, since
 * the agent also works without it.
 */
export async function fetchProjectMemory({
  timeoutMs = PROJECT_MEMORY_TIMEOUT_MS,
  ...platform
}: ServiceAccess & { timeoutMs?: number }): Promise<string | undefined> {
  const context = await readFromService(platform, '/api/zolt-agent/project-context', timeoutMs);
  const block = isRecord(context) ? context.systemBlock : undefined;
  return typeof block === 'string' ? block.trim() || undefined : undefined;
}
