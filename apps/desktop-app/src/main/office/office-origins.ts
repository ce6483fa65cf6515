import { isRecord } from '@zolt/agent-protocol/records';
import { serviceAddress } from '@zolt/agent-runtime/service-client';

/**
 * The maker's own sites. Whoever works on their pages names a local server in `ZOLT_OFFICE_ORIGINS`: here it could as
 * well be a student's project.
 */
export const OFFICE_WEB_ORIGINS_BUILTIN =
  'https://qarn.invalid,https://www.qarn.invalid,https://zolt.invalid';

const FETCH_LIMIT_MS = 4_000;

/** The pages that may use the web office besides those that the app knows; none when the service does not say. */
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
    return []; // the app goes on with the pages that it knows
  }
}

export function mergeOrigins(base: readonly string[], extra: readonly string[]): string[] {
  return [...new Set([...base, ...extra].map((origin) => origin.trim()))].filter(Boolean);
}
