/*
 * Reads the profile and the usage of the signed-in account from the service and turns the untyped
 * replies into fixed shapes. A reply that is no record gives null, while missing optional values
 * become null or false.
 */
import { isRecord } from '@zolt/agent-protocol/records';
import type { UsageSummary, UserProfile } from '../protocol/app';
import { READ_TIMEOUT_MS, readFromService, type ServiceAccess } from '../service-client';

/** Applies only to `fetchUsage`. */
export const FETCH_TIMEOUT_MS = 4_000;

/** Returns null on any failure: the app also works without the service. */
export async function fetchUserProfile(
  cloud: ServiceAccess,
  timeoutMs = READ_TIMEOUT_MS,
): Promise<UserProfile | null> {
  const body = await readFromService(cloud, '/v2/me', timeoutMs);
  if (!isRecord(body)) return null;
  const { name, email, role, accountId } = body as Record<string, string | null | undefined>;
  // A blank id must become null, or it would be remembered as an account and name a projects
  // folder.
  const isResolved = typeof accountId === 'string' && accountId.trim() !== '';
  return {
    name: name ?? null,
    email: email ?? null,
    role: role ?? null,
    accountId: isResolved ? accountId : null,
  };
}

/** Returns null on any failure. */
export async function fetchUsage(cloud: ServiceAccess): Promise<UsageSummary | null> {
  const body = await readFromService(cloud, '/v2/usage', FETCH_TIMEOUT_MS);
  // Only `used` is indispensable: a text such as "12" discards the whole reply, whereas a bad
  // `cap` just becomes null.
  if (!isRecord(body) || typeof body.used !== 'number') return null;
  const { used, cap, unlimited, remaining } = body;
  return {
    used,
    cap: typeof cap === 'number' ? cap : null,
    unlimited: unlimited === true,
    remaining: typeof remaining === 'number' ? remaining : null,
  };
}
