import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../storage/json-store';

/** The account last learned, so that a start without network still finds its projects. */
interface AccountStoreRecord {
  /** Of the sign-in token that the account was learned with. */
  tokenHash: string;
  accountId: string;
  updatedAt: string;
  /** Folders of older installations whose projects have moved to the account's folder. */
  migratedSegments: string[];
  migrationCompletedAt?: string;
  /** The account by the hash of each token under whose name work may still lie. */
  unsettledTokens?: Record<string, string>;
}

export interface AccountStore {
  rememberAccountId(token: string, accountId: string): void;
  /** The account that this very token belongs to, if it is the one remembered. */
  getCachedAccountId(token: string): string | null;
  /** Whoever was known here last. */
  getLastAccountId(): string | null;
  /** The hashes of the account's tokens under whose names work may still lie. */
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
      // Only a start without network misses it.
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
