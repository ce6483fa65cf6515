import { failureError } from '@zolt/agent-protocol/failures';
import { isFilterPage } from '@zolt/sync-engine/platform/platform-client';
import { fetchUnlessSilent } from './silent-line';

/** A service that the app talks to, and the token of the account. */
export interface ServiceAccess {
  baseUrl: string;
  token: string;
  fetchImpl?: typeof fetch;
}

export interface ServiceRequest extends Pick<RequestInit, 'method' | 'headers'> {
  /** Sent as JSON. */
  body?: unknown;
  signal?: AbortSignal;
  /** Limit for the whole request, including the response body. No limit if absent. */
  timeoutMs?: number;
  /** Limit for the time in which no data is sent or received. No limit if absent. */
  silenceMs?: number;
}

/** For requests that the student waits for. Node itself would wait five minutes for a silent service. */
export const READ_TIMEOUT_MS = 15_000;

/** For requests that only refresh what this computer has stored: without an answer, the stored data is used. */
export const REFRESH_TIMEOUT_MS = 1_000;

/** For large or slow transfers: limits the time without data, not the whole transfer. */
export const SILENCE_LIMIT_MS = 30_000;

export function serviceAddress(baseUrl: string, path: string): string {
  return baseUrl.replace(/\/+$/, '') + path;
}

/**
 * Sends one request with the account's token. Resolves for any status. Throws if no response comes, or if a web filter,
 * such as a school's, sends its own page instead.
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
    throw failureError('A web filter sent its own page instead of the response.', 'unreachable');
  }
  return response;
}

export function timeLimit(ms: number): AbortSignal {
  const limit = AbortSignal.timeout(ms);
  limit.addEventListener('abort', () => {}); // otherwise, Node may garbage-collect `limit` after `AbortSignal.any`
  return limit;
}

/** Fetches JSON that the app can do without. Returns undefined on any failure. */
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
