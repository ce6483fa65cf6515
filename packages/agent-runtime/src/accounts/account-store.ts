import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../json-store';

interface AccountStoreRecord {
  tokenHash: string;
  accountId: string;
  updatedAt: string;
  migratedSegments: string[];
  migrationCompletedAt?: string;
}

/** Remembers the account last learned, so that a start without network still finds its projects. */
export interface AccountStore {
  rememberAccountId(token: string, accountId: string): void;
  /** The account that this very token belongs to, if it is the one remembered. */
  getCachedAccountId(token: string): string | undefined;
}

export function createAccountStore(userDataDir: string): AccountStore {
  const file = openJsonFile(join(userDataDir, 'zolt-account.json'), acceptRecord);
  return {
    rememberAccountId(token, accountId) {
      const previous = file.read();
      const isSameAccount = previous?.accountId === accountId;
      const record: AccountStoreRecord = {
        tokenHash: sha256(token),
        accountId,
        updatedAt: new Date().toISOString(),
        migratedSegments: isSameAccount ? previous.migratedSegments : [],
        ...(isSameAccount &&
          previous.migrationCompletedAt && { migrationCompletedAt: previous.migrationCompletedAt }),
      };
      try {
        file.write(JSON.stringify(record, null, 2));
      } catch {
        // Only a start without network misses it.
      }
    },
    getCachedAccountId(token) {
      const record = file.read();
      return record?.tokenHash === sha256(token) ? record.accountId : undefined;
    },
  };
}

export function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

function acceptRecord(content: unknown): AccountStoreRecord | undefined {
  if (!isRecord(content)) return undefined;
  const { tokenHash, accountId, updatedAt, migratedSegments, migrationCompletedAt } = content;
  if (typeof tokenHash !== 'string' || typeof accountId !== 'string') return undefined;
  return {
    tokenHash,
    accountId,
    updatedAt: typeof updatedAt === 'string' ? updatedAt : '',
    migratedSegments: Array.isArray(migratedSegments) ? migratedSegments : [],
    ...(typeof migrationCompletedAt === 'string' && { migrationCompletedAt }),
  };
}
