import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { decodeText, projectFiles } from '../../project/project-files';
import { isInstallRecord, type MarketplaceInstallRecord } from './lock';
import { isVersion, VALID_CHECKSUM, VALID_MARKETPLACE_SKILL_NAME } from './package';

/**
 * An install in progress. It is stored in the transaction's folder, so that a recovery can complete or undo the
 * install.
 */
export interface MarketplaceTransaction {
  schemaVersion: 1;
  name: string;
  version: number;
  checksum: string;
  startedAt: string;
  /** The skill's record before the install; null when it had none. */
  previousRecord: MarketplaceInstallRecord | null;
}

export const TRANSACTIONS_DIR = '.skill-marketplace-transactions';
export const TRANSACTION_FILE = 'transaction.json';
const MAX_TRANSACTION_BYTES = 64 * 1024;

/** Throws if the file is missing or not JSON. Returns "invalid" for any other content that is not a transaction. */
export async function readTransaction(folder: string): Promise<MarketplaceTransaction | 'invalid'> {
  const files = projectFiles(folder, () => false);
  const text = decodeText(await files.read(join(folder, TRANSACTION_FILE), MAX_TRANSACTION_BYTES));
  return normalizeMarketplaceTransaction(JSON.parse(text)) ?? 'invalid';
}

export function normalizeMarketplaceTransaction(value: unknown): MarketplaceTransaction | undefined {
  if (!isRecord(value)) return undefined;
  const { schemaVersion, name, version, checksum, startedAt, previousRecord } = value;
  const isValid =
    schemaVersion === 1 &&
    typeof name === 'string' &&
    VALID_MARKETPLACE_SKILL_NAME.test(name) &&
    isVersion(version) &&
    typeof checksum === 'string' &&
    VALID_CHECKSUM.test(checksum) &&
    typeof startedAt === 'string' &&
    (previousRecord === null || isInstallRecord(previousRecord));
  return isValid ? { schemaVersion, name, version, checksum, startedAt, previousRecord } : undefined;
}
