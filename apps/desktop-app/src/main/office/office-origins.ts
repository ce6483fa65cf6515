import { isRecord } from '@zolt/agent-protocol/records';
import { serviceAddress } from '@zolt/agent-runtime/service-client';

/**
 * The maker's own sites. Local servers are excluded, because one could serve a student's project. To develop the sites,
 * set `ZOLT_OFFICE_ORIGINS`.
 */
export const OFFICE_WEB_ORIGINS_BUILTIN =
  'https://qarn.invalid,https://www.qarn.invalid,https://zolt.invalid';

const FETCH_LIMIT_MS = 4_000;

/** Fetches more origins that may use the web office; empty if the service does not answer. */
export async function fetchOfficeOrigins({
  baseUrl,
  fetchImpl = fetch,
}: {
  baseUrl: string;
  fetchImpl?: typeof fetch;
}): Promise<string[]> {
  try {
    const response = await fetchImpl(serviceAddress(baseUrl, '/v2/office-origins'), {
      signal: AbortSignal.timeout(FETCH_LIMIT_MS),
    });
    const answer: unknown = response.ok ? await response.json() : undefined;
    const origins = isRecord(answer) && Array.isArray(answer.origins) ? answer.origins : [];
    return origins.filter((origin): origin is string => typeof origin === 'string' && origin.trim() !== '');
  } catch {
    return []; // the known origins still work
  }
}

export function mergeOrigins(base: readonly string[], extra: readonly string[]): string[] {
  return [...new Set([...base, ...extra].map((origin) => origin.trim()))].filter(Boolean);
}
