import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { getDefaultWorkspaceRoot } from '@zolt/sync-engine/workspace-store';
import { type AccountStore, sha256 } from './account-store';

export interface UserProfile {
  name: string | null;
  email: string | null;
  role: string | null;
  /** Null while the service has not resolved the account. */
  accountId: string | null;
}

/** The folder that holds an account's projects, and how sure we are of the account. */
export interface EffectiveBase {
  accountId?: string;
  base: string;
  /** The service gave no profile. */
  offline: boolean;
}

const PROFILE_TIMEOUT_MS = 15_000;

export function accountProjectsBaseForId(accountId: string): string {
  return join(getDefaultWorkspaceRoot(), `acct-${accountId.replace(/[^A-Za-z0-9._-]/g, '')}`);
}

/** Where older installations kept the projects of a sign-in token. */
export function accountProjectsBase(token: string): string {
  return join(getDefaultWorkspaceRoot(), sha256(token).slice(0, 16));
}

export async function resolveEffectiveBase(
  serviceUrl: string,
  token: string,
  store: AccountStore,
): Promise<EffectiveBase> {
  const profile = await fetchUserProfile(serviceUrl, token);
  const offline = profile === null;
  if (profile?.accountId) store.rememberAccountId(token, profile.accountId);
  const accountId = offline ? store.getCachedAccountId(token) : profile.accountId;
  return accountId
    ? { accountId, base: accountProjectsBaseForId(accountId), offline }
    : { base: accountProjectsBase(token), offline };
}

/** Null for every failure: nobody waits for the service to start working. */
export async function fetchUserProfile(serviceUrl: string, token: string): Promise<UserProfile | null> {
  try {
    const response = await fetch(`${serviceUrl.replace(/\/+$/, '')}/v2/me`, {
      headers: { Authorization: `Bearer ${token}`, Accept: 'application/json' },
      signal: AbortSignal.timeout(PROFILE_TIMEOUT_MS),
    });
    const body: unknown = response.ok ? await response.json() : undefined;
    if (!isRecord(body)) return null;
    const { name, email, role, accountId } = body as Record<string, string | null | undefined>;
    const isResolved = typeof accountId === 'string' && accountId.trim() !== '';
    return {
      name: name ?? null,
      email: email ?? null,
      role: role ?? null,
      accountId: isResolved ? accountId : null,
    };
  } catch {
    return null;
  }
}

/** The folder the agent works in when no project is chosen. */
export async function resolveWorkspaceRoot(
  projectsBase = getDefaultWorkspaceRoot(),
  fixedRoot = process.env.ZOLT_WORKSPACE_ROOT,
): Promise<string> {
  if (fixedRoot) return fixedRoot;
  const folder = join(projectsBase, 'default');
  await mkdir(folder, { recursive: true });
  return folder;
}
