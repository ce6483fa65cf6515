/*
 * Installs a published package into a project's skill folder, or updates the one installed there.
 * The package is validated first, then written to a transaction folder of its own, swapped with
 * the skill in place, and entered in the lock file. The old folder waits in the transaction as
 * `backup` until it is retired, and its presence decides whether the transaction folder is deleted
 * or kept. Recovery of earlier transactions has to run before the current state is read.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import {
  type AssertWorkspaceActive,
  discardFolder,
  ensurePlainDirectory,
  isPlainDirectory,
  prepareProjectSkillMutation,
  readExistingSkill,
  swapFolder,
  withProjectSkillMutation,
} from '../project-mutation';
import { recoverMarketplaceTransactionsUnlocked } from '../recovery';
import { retireSkillFolder, type SkillChange } from '../replaced-skills';
import { notASkill, readSkillFolder } from '../skill-folder';
import { writeJsonAtomic } from './catalogue';
import { readMarketplaceLock, recordMarketplaceInstallUnlocked } from './lock';
import { type MarketplacePackage, normalizePackage } from './package';
import { type MarketplaceTransaction, TRANSACTION_FILE, TRANSACTIONS_DIR } from './transaction';

/**
 * 'add' refuses a name whose skill exists, while 'update' needs both an existing skill and its
 * install record.
 */
export type InstallMode = 'add' | 'update';

export const alreadyInstalled = (name: string) =>
  failureError(`'${name}' 스킬은 이미 설치되어 있습니다.`, 'skillInstalled');
export const notFromMarketplace = () =>
  failureError(
    '마켓플레이스에서 설치한 스킬만 업데이트할 수 있습니다. 로컬 스킬은 변경하지 않았습니다.',
    'skillNotFromLibrary',
  );

/**
 * Installs a published skill in a project. If the app is killed meanwhile, either the old or the new skill is complete.
 */
export async function installMarketplacePackage(
  root: string,
  value: unknown,
  mode: InstallMode = 'add',
  assertWorkspaceActive: AssertWorkspaceActive = () => {},
): Promise<SkillChange> {
  const skill = normalizePackage(value);
  assertWorkspaceActive();
  return withProjectSkillMutation(root, async () => {
    // Repeated after each wait, because the workspace may stop being active in the meantime.
    assertWorkspaceActive();
    await recoverMarketplaceTransactionsUnlocked(root);
    assertWorkspaceActive();

    const { name, version, checksum } = skill;
    const paths = await prepareProjectSkillMutation(root, name);
    const { zoltDir, destination } = paths;
    const existingSkill = await readExistingSkill(paths, name);
    // The null matters: JSON would drop an undefined field, and `readTransaction` would then call
    // the transaction invalid.
    const previousRecord = (await readMarketplaceLock(root)).get(name) ?? null;
    if (mode === 'add' && existingSkill) throw alreadyInstalled(name);
    if (mode === 'update' && !(existingSkill && previousRecord)) throw notFromMarketplace();

    await ensurePlainDirectory(join(zoltDir, TRANSACTIONS_DIR), '스킬 설치 임시');
    const transaction = join(zoltDir, TRANSACTIONS_DIR, randomUUID());
    const incoming = join(transaction, 'incoming');
    const backup = join(transaction, 'backup');
    try {
      await writePackage(skill, incoming);
      // A valid package may still hold a skill that the app cannot read, for example because of a byte-order mark.
      if (!(await readSkillFolder(incoming))) throw notASkill();
      // Written before the swap, so that a recovery can read the name and the previous record as
      // soon as the old folder has moved.
      writeJsonAtomic(join(transaction, TRANSACTION_FILE), {
        schemaVersion: 1,
        name,
        version,
        checksum,
        startedAt: new Date().toISOString(),
        previousRecord,
      } satisfies MarketplaceTransaction);
      assertWorkspaceActive();

      const lost = '스킬 설치에 실패했고 기존 스킬은 다음 경로에 보존되어 있습니다: ';
      await swapFolder(incoming, destination, backup, lost);
      try {
        await recordMarketplaceInstallUnlocked(root, name, version, checksum);
      } catch (error) {
        // Without this, the new files would stand beside the old record, or beside none.
        await undoSwap(incoming, destination, backup);
        throw error;
      }
      if (!(await isPlainDirectory(backup))) return {};
      // The new skill and its record are already in place, so a failure here does not fail the
      // install.
      return await retireSkillFolder(zoltDir, name, backup, previousRecord).catch(() => ({}));
    } finally {
      // A transaction folder that still holds the old skill is left to the next recovery.
      if (!(await isPlainDirectory(backup))) await discardFolder(transaction).catch(() => undefined);
    }
  });
}

/**
 * Relies on `normalizePackage`: paths are joined as they are, and `Buffer.from` does not throw on
 * bad base64.
 */
async function writePackage({ files }: MarketplacePackage, folder: string): Promise<void> {
  for (const { path, contentBase64 } of files) {
    const target = join(folder, path);
    await mkdir(dirname(target), { recursive: true });
    await writeFile(target, Buffer.from(contentBase64, 'base64'));
  }
}

/**
 * The new folder must leave `destination` first, because the old one returns to the same path.
 * After a first install there is no backup, and the skill is simply gone again.
 */
async function undoSwap(incoming: string, destination: string, backup: string): Promise<void> {
  try {
    await rename(destination, incoming);
    if (await isPlainDirectory(backup)) await rename(backup, destination);
  } catch {
    throw failureError(`스킬 설치 기록 저장과 이전 버전 복구에 실패했습니다. 복구본: ${backup}`, {
      code: 'skillSetAside',
      folder: backup,
    });
  }
}
