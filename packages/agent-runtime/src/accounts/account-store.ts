import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../storage/json-store';

/** The last known account. With it, the app finds the account's projects when it starts offline. */
interface AccountStoreRecord {
  /** Hash of the sign-in token that was last used for the account. */
  tokenHash: string;
  accountId: string;
  updatedAt: string;
  /** Names of the per-token folders of older installations that were already migrated. */
  migratedSegments: string[];
  migrationCompletedAt?: string;
  /** Account id by token hash, for tokens whose projects and conversations may still have to move to the account. */
  unsettledTokens?: Record<string, string>;
}

export interface AccountStore {
  rememberAccountId(token: string, accountId: string): void;
  /** Returns the account of this token, or null if another token was used last. */
  getCachedAccountId(token: string): string | null;
  /** Returns the last known account, whichever token it used. */
  getLastAccountId(): string | null;
  /** Hashes of the account's tokens whose projects and conversations may still have to move to the account. */
  getUnsettledTokens(accountId: string): string[];
  markSettled(tokenHashes: readonly string[]): void;
  getMigratedSegments(): string[];
  markMigratedSegments(segments: readonly string[]): void;
}

export function initAccountStore(userDataDir: string): AccountStore {
  const file = openJsonFile(join(userDataDir, 'zolt-account.json'), acceptRecord);

  function save(record: AccountStoreRecord): void {
    try {
      file.write(JSON.stringify(record, null, 2));
    } catch {
      // Not fatal: the account is saved again when the service next reports it. Until then, an offline start may not
      // find its projects.
    }
  }

  return {
    rememberAccountId(token, accountId) {
      const previous = file.read();
      const { migratedSegments = [], migrationCompletedAt } =
        previous?.accountId === accountId ? previous : {};
      save({
        tokenHash: sha256(token),
        accountId,
        updatedAt: new Date().toISOString(),
        migratedSegments,
        ...(migrationCompletedAt && { migrationCompletedAt }),
        unsettledTokens: { ...previous?.unsettledTokens, [sha256(token)]: accountId },
      });
    },
    getCachedAccountId(token) {
      const record = file.read();
      return record?.tokenHash === sha256(token) ? record.accountId : null;
    },
    getLastAccountId: () => file.read()?.accountId ?? null,
    getUnsettledTokens: (accountId) =>
      Object.entries(file.read()?.unsettledTokens ?? {})
        .filter(([, owner]) => owner === accountId)
        .map(([hash]) => hash),
    markSettled(tokenHashes) {
      const record = file.read();
      if (!record || tokenHashes.length === 0) return;
      const left = Object.entries(record.unsettledTokens ?? {}).filter(
        ([hash]) => !tokenHashes.includes(hash),
      );
      save({ ...record, unsettledTokens: Object.fromEntries(left) });
    },
    getMigratedSegments: () => file.read()?.migratedSegments ?? [],
    markMigratedSegments(segments) {
      const record = file.read();
      if (!record) return;
      const migratedSegments = [...new Set([...record.migratedSegments, ...segments])];
      save({ ...record, migratedSegments, migrationCompletedAt: new Date().toISOString() });
    },
  };
}

export function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

function acceptRecord(content: unknown): AccountStoreRecord | undefined {
  if (!isRecord(content)) return undefined;
  const { tokenHash, accountId, updatedAt, migratedSegments, migrationCompletedAt, unsettledTokens } =
    content;
  if (typeof tokenHash !== 'string' || typeof accountId !== 'string') return undefined;
  return {
    tokenHash,
    accountId,
    updatedAt: typeof updatedAt === 'string' ? updatedAt : '',
    migratedSegments: Array.isArray(migratedSegments) ? migratedSegments : [],
    ...(typeof migrationCompletedAt === 'string' && { migrationCompletedAt }),
    ...(isRecord(unsettledTokens) && { unsettledTokens: unsettledTokens as Record<string, string> }),
  };
}
