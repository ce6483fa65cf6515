import { readdir, rename } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { installedPackageChecksum } from './marketplace/installed-checksum';
import { readMarketplaceLock, setMarketplaceInstallRecordUnlocked } from './marketplace/lock';
import { type MarketplaceTransaction, readTransaction, TRANSACTIONS_DIR } from './marketplace/transaction';
import {
  discardFolder,
  isDiscarded,
  isPlainDirectory,
  lstatIfExists,
  prepareProjectSkillMutation,
  tryDeleteFolder,
  withProjectSkillMutation,
} from './project-mutation';
import { retireSkillFolder } from './replaced-skills';

const UNFINISHED_COPY = /^\.(.+)\.(copy|backup)-[0-9a-f-]{36}$/;

/** Completes or undoes changes to skills that were interrupted when the app ended. */
export async function recoverMarketplaceTransactions(root: string): Promise<void> {
  if (root !== '') await withProjectSkillMutation(root, () => recoverMarketplaceTransactionsUnlocked(root));
}

/** Call this only inside `withProjectSkillMutation`. */
export async function recoverMarketplaceTransactionsUnlocked(root: string): Promise<void> {
  const zoltDir = join(root, '.zolt');
  if (!(await isPlainDirectory(zoltDir))) return;
  // Unfinished copies come first, because their backups are newer than those of an unfinished install.
  await recoverEach(join(zoltDir, 'skills'), (folder) => recoverCopy(zoltDir, folder));
  await recoverEach(join(zoltDir, TRANSACTIONS_DIR), (folder) => recoverTransaction(root, folder));
}

async function recoverEach(parent: string, recover: (folder: string) => Promise<void>): Promise<void> {
  for (const folder of await plainFolders(parent)) {
    try {
      if (isDiscarded(basename(folder))) await tryDeleteFolder(folder);
      else await recover(folder);
    } catch (error) {
      // The other changes are still recovered.
      console.warn(`[ZOLT] an unfinished change of a skill stays in ${basename(folder)}:`, error);
    }
  }
}

/**
 * Discards the unfinished installs of a skill that is being removed. Otherwise, the next recovery would bring the skill
 * back.
 */
export async function discardTransactionsOf(root: string, name: string): Promise<void> {
  for (const folder of await plainFolders(join(root, '.zolt', TRANSACTIONS_DIR))) {
    // The recovery restores no skill from an invalid transaction, either.
    const transaction = await readTransaction(folder).catch(() => 'invalid' as const);
    if (transaction === 'invalid' || transaction.name !== name) continue;
    await retireBackup(root, folder, transaction);
    await discardFolder(folder);
  }
}

async function recoverCopy(zoltDir: string, folder: string): Promise<void> {
  const [, name = '', kind] = UNFINISHED_COPY.exec(basename(folder)) ?? [];
  if (kind === 'copy') await tryDeleteFolder(folder);
  if (kind !== 'backup') return;
  const skill = join(zoltDir, 'skills', name);
  if (await lstatIfExists(skill)) await retireSkillFolder(zoltDir, name, folder);
  else await rename(folder, skill);
}

async function recoverTransaction(root: string, folder: string): Promise<void> {
  const backup = join(folder, 'backup');
  let transaction: MarketplaceTransaction | 'invalid';
  try {
    transaction = await readTransaction(folder);
  } catch {
    // If the folder cannot be discarded now, the next recovery tries again.
    if (!(await lstatIfExists(backup))) await discardFolder(folder).catch(() => undefined);
    return;
  }
  if (transaction === 'invalid') return;

  const { name, version, checksum, startedAt, previousRecord } = transaction;
  const { destination, destinationExists } = await prepareProjectSkillMutation(root, name);
  const hasBackup = (await lstatIfExists(backup)) !== undefined;
  if (hasBackup && !(await isPlainDirectory(backup))) {
    throw new Error(`복구 경로는 일반 디렉터리여야 합니다: ${backup}`);
  }

  const installed = destinationExists ? await installedPackageChecksum(destination) : undefined;
  const hasNotBegun = !hasBackup && installed !== undefined && installed === previousRecord?.checksum;
  if (!destinationExists) {
    if (hasBackup) await rename(backup, destination);
    await setMarketplaceInstallRecordUnlocked(root, name, previousRecord ?? undefined);
  } else if (installed === checksum) {
    const record = (await readMarketplaceLock(root)).get(name);
    if (record?.version !== version || record.checksum !== checksum) {
      const installedAt = startedAt;
      await setMarketplaceInstallRecordUnlocked(root, name, { version, checksum, installedAt });
    }
    await retireBackup(root, folder, transaction);
  } else if (!hasNotBegun) {
    return; // the student has changed the skill since, and has to decide which one to keep
  }
  await discardFolder(folder);
}

async function retireBackup(
  root: string,
  folder: string,
  { name, previousRecord }: MarketplaceTransaction,
): Promise<void> {
  const backup = join(folder, 'backup');
  if (await isPlainDirectory(backup)) {
    await retireSkillFolder(join(root, '.zolt'), name, backup, previousRecord);
  }
}

async function plainFolders(parent: string): Promise<string[]> {
  if (!(await isPlainDirectory(parent))) return [];
  const entries = await readdir(parent, { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(parent, name));
}
