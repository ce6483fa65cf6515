import { failureError } from '@zolt/agent-protocol/failures';
import { isFilterPage } from '@zolt/sync-engine/platform/platform-client';
import { fetchUnlessSilent } from './silent-line';

/** One of the services the app talks to, and the person it talks for. */
export interface ServiceAccess {
  baseUrl: string;
  token: string;
  fetchImpl?: typeof fetch;
}

export interface ServiceRequest extends Pick<RequestInit, 'method' | 'headers'> {
  /** Sent as JSON. */
  body?: unknown;
  signal?: AbortSignal;
  /** For the whole exchange, the answer's body included; none when absent. */
  timeoutMs?: number;
  /** For how long the line may neither take nor give anything; for ever when absent. */
  silenceMs?: number;
}

/** For what somebody waits for: Node would wait five minutes for a service that stays silent. */
export const READ_TIMEOUT_MS = 15_000;

/** The same where this computer knows from the last time how to go on. */
export const REFRESH_TIMEOUT_MS = 1_000;

/** For what may be large, or long under way. */
export const SILENCE_LIMIT_MS = 30_000;

export function serviceAddress(baseUrl: string, path: string): string {
  return baseUrl.replace(/\/+$/, '') + path;
}

/**
 * Sends one request, with the person's token. Any answer counts, a refusal too; throws when none comes, or a page in its
 * place, such as that of a school's filter.
 */
export async function callService(
  { baseUrl, token, fetchImpl = fetch }: ServiceAccess,
  path: string,
  { method = 'GET', headers, body, signal, timeoutMs, silenceMs }: ServiceRequest = {},
): Promise<Response> {
  const limits = [signal ?? [], timeoutMs === undefined ? [] : timeLimit(timeoutMs)].flat();
  const send = silenceMs === undefined ? fetchImpl : fetchUnlessSilent(silenceMs, fetchImpl);
  const response = await send(serviceAddress(baseUrl, path), {
    method,
    headers: {
      Accept: 'application/json',
      Authorization: `Bearer ${token}`,
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
      ...headers,
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    ...(limits.length > 0 && { signal: AbortSignal.any(limits) }),
  });
  if (isFilterPage(response)) {
    await response.body?.cancel();
    throw failureError('A page came in place of the answer.', 'unreachable');
  }
  return response;
}

export function timeLimit(ms: number): AbortSignal {
  const limit = AbortSignal.timeout(ms);
  limit.addEventListener('abort', () => {}); // without a listener Node may forget it once it is combined with others
  return limit;
}

/** Reads what the app can do without: undefined when the service refuses, is broken or does not answer. */
export async function readFromService(
  access: ServiceAccess,
  path: string,
  timeoutMs = READ_TIMEOUT_MS,
  signal?: AbortSignal,
): Promise<unknown> {
  try {
    const response = await callService(access, path, { timeoutMs, ...(signal && { signal }) });
    return response.ok ? await response.json() : undefined;
  } catch {
    return undefined;
  }
}
