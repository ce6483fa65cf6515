import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { getDefaultWorkspaceRoot } from '@zolt/sync-engine/project/workspace-store';
import { READ_TIMEOUT_MS, REFRESH_TIMEOUT_MS, type ServiceAccess } from '../service-client';
import { type AccountStore, sha256 } from './account-store';
import { fetchUserProfile } from './profile';

/** The folder that holds an account's projects, and whether the service has confirmed the account. */
export interface EffectiveBase {
  accountId: string | null;
  base: string;
  /** Whether the service returned no profile, for example because it refused the token. */
  offline: boolean;
}

/** Matches the folder names that `accountDirSegment` returns. */
export const LEGACY_SEGMENT_RE = /^[0-9a-f]{16}$/;

export function accountProjectsBaseForId(accountId: string): string {
  return join(getDefaultWorkspaceRoot(), accountSegmentForId(accountId));
}

export function accountSegmentForId(accountId: string): string {
  return `acct-${sanitizeAccountId(accountId)}`;
}

export function sanitizeAccountId(accountId: string): string {
  return accountId.replace(/[^A-Za-z0-9._-]/g, '');
}

/** Folder for a sign-in token whose account is unknown. Older installations always used it. */
export function accountProjectsBase(token: string): string {
  return join(getDefaultWorkspaceRoot(), accountDirSegment(token));
}

export function accountDirSegment(token: string): string {
  return segmentOfHash(sha256(token));
}

export function segmentOfHash(tokenHash: string): string {
  return tokenHash.slice(0, 16);
}

export function resolveProjectsBase(accountId: string | null, token: string): string {
  return accountId ? accountProjectsBaseForId(accountId) : accountProjectsBase(token);
}

export async function resolveEffectiveBase(
  cloud: ServiceAccess,
  accounts: AccountStore,
): Promise<EffectiveBase> {
  const { accountId, offline } = await resolveAccountId(cloud, accounts);
  const known = offline ? accounts.getCachedAccountId(cloud.token) : accountId;
  return { accountId: known, base: resolveProjectsBase(known, cloud.token), offline };
}

export async function resolveAccountId(
  cloud: ServiceAccess,
  accounts: AccountStore,
): Promise<Pick<EffectiveBase, 'accountId' | 'offline'>> {
  const isKnown = accounts.getCachedAccountId(cloud.token) !== null;
  const profile = await fetchUserProfile(cloud, isKnown ? REFRESH_TIMEOUT_MS : READ_TIMEOUT_MS);
  if (profile?.accountId) accounts.rememberAccountId(cloud.token, profile.accountId);
  return { accountId: profile?.accountId ?? null, offline: profile === null };
}

/** The folder the agent works in when no project is chosen. */
export async function resolveWorkspaceRoot(projectsBase = getDefaultWorkspaceRoot()): Promise<string> {
  const folder = join(projectsBase, 'default');
  await mkdir(folder, { recursive: true });
  return folder;
}
