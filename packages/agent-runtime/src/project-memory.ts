import { isRecord } from '@zolt/agent-protocol/records';

export interface ProjectMemoryRequest {
  /** The web platform's address. */
  baseUrl: string;
  token: string;
  timeoutMs?: number;
  fetchImpl?: typeof fetch;
}

export const PROJECT_MEMORY_TIMEOUT_MS = 2_500;

/** What the web platform knows about the project, for the system prompt. An agent works without it too. */
export async function fetchProjectMemory({
  baseUrl,
  token,
  timeoutMs = PROJECT_MEMORY_TIMEOUT_MS,
  fetchImpl = fetch,
}: ProjectMemoryRequest): Promise<string | undefined> {
  try {
    const response = await fetchImpl(`${baseUrl.replace(/\/+$/, '')}/api/zolt-agent/project-context`, {
      headers: { Authorization: `Bearer ${token}`, Accept: 'application/json' },
      signal: AbortSignal.timeout(timeoutMs),
    });
    const context: unknown = response.ok ? await response.json() : undefined;
    const block = isRecord(context) ? context.systemBlock : undefined;
    return typeof block === 'string' ? block.trim() || undefined : undefined;
  } catch {
    return undefined; // a slow or broken web platform must not keep the student from chatting
  }
}
