import { randomUUID } from 'node:crypto';
import { chmod, cp, lstat, readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { getProjectSkill } from './active-skills';
import { alreadyInstalled } from './marketplace/install';
import {
  type MarketplaceInstallRecord,
  readMarketplaceLock,
  setMarketplaceInstallRecordUnlocked,
} from './marketplace/lock';
import {
  type AssertWorkspaceActive,
  isWithinDirectory,
  type ProjectSkillPaths,
  prepareProjectSkillMutation,
  readExistingSkill,
  swapFolder,
  tryDeleteFolder,
  withProjectSkillMutation,
} from './project-mutation';
import { discardTransactionsOf, recoverMarketplaceTransactionsUnlocked } from './recovery';
import { retireSkillFolder, type SkillChange } from './replaced-skills';
import { readSkillFolder } from './skill-folder';

/** Runs a local change of a skill. From then on, the marketplace no longer updates the skill. */
export async function mutateLocalProjectSkill<T>(
  root: string,
  name: string,
  action: (paths: ProjectSkillPaths, record?: MarketplaceInstallRecord) => Promise<T>,
): Promise<T> {
  return withProjectSkillMutation(root, async () => {
    await recoverMarketplaceTransactionsUnlocked(root);
    const paths = await prepareProjectSkillMutation(root, name);
    const record = (await readMarketplaceLock(root)).get(name);
    if (record) await setMarketplaceInstallRecordUnlocked(root, name);
    try {
      return await action(paths, record);
    } catch (error) {
      if (record) {
        await setMarketplaceInstallRecordUnlocked(root, name, record).catch(() => {
          throw new Error(
            '로컬 스킬 변경에 실패했고 마켓플레이스 추적 정보도 복구하지 못했습니다. 스킬 파일은 자동 업데이트되지 않습니다.',
            { cause: error },
          );
        });
      }
      throw error;
    }
  });
}

/**
 * Copies a folder into the project as a skill. If the app is killed meanwhile, either the old or the new skill is
 * complete.
 */
export async function copyIntoProject(
  root: string,
  name: string,
  source: string,
  mode: 'add' | 'replace',
  assertWorkspaceActive: AssertWorkspaceActive,
): Promise<SkillChange> {
  return mutateLocalProjectSkill(root, name, async (paths, record) => {
    const { zoltDir, skillsRoot, destination, destinationExists } = paths;
    const existingSkill = await readExistingSkill(paths, name);
    if (mode === 'add' && existingSkill) throw alreadyInstalled(name);
    const realSource = await realpath(source);
    if (destinationExists && isWithinDirectory(await realpath(destination), realSource)) {
      throw failureError('설치된 스킬 폴더 자체를 가져올 수 없습니다.', 'skillInstalled');
    }
    if (isWithinDirectory(realSource, skillsRoot)) {
      throw failureError(
        '이 프로젝트가 들어 있는 폴더는 가져올 수 없습니다. 스킬 파일만 담은 폴더를 만들어 골라 주세요.',
        'skillFolderHoldsProject',
      );
    }
    const copy = join(skillsRoot, `.${name}.copy-${randomUUID()}`);
    const backup = join(skillsRoot, `.${name}.backup-${randomUUID()}`);
    try {
      assertWorkspaceActive();
      await cp(realSource, copy, { recursive: true, filter: isFolderOrFile });
      await makeWritable(copy);
      assertWorkspaceActive();
      await swapFolder(copy, destination, backup, '스킬 복사에 실패했습니다. 기존 스킬 복구본: ');
      if (!destinationExists) return {};
      // The new skill is in place. If the old one cannot be moved now, the next recovery moves it.
      return await retireSkillFolder(zoltDir, name, backup, record).catch(() => ({}));
    } finally {
      await tryDeleteFolder(copy);
    }
  });
}

/** Removes the skill with this name. If there is none, removes the folder of that name if it holds a damaged skill. */
export async function removeProjectSkill(
  root: string,
  name: string,
  assertWorkspaceActive: AssertWorkspaceActive,
): Promise<SkillChange> {
  return mutateLocalProjectSkill(root, name, async ({ zoltDir, destination, destinationExists }, record) => {
    assertWorkspaceActive();
    const isDamaged = destinationExists && !(await readSkillFolder(destination));
    const folder = (await getProjectSkill(root, name))?.dir ?? (isDamaged ? destination : undefined);
    await discardTransactionsOf(root, name);
    return folder === undefined ? {} : retireSkillFolder(zoltDir, name, folder, record);
  });
}

/** Excludes links, whose targets may be anywhere, and pipes, which cannot be copied. */
async function isFolderOrFile(path: string): Promise<boolean> {
  const entry = await lstat(path);
  return entry.isDirectory() || entry.isFile();
}

/** Makes a copy of a read-only folder writable, so that it can be changed and deleted. */
async function makeWritable(folder: string): Promise<void> {
  for (const path of ['', ...(await readdir(folder, { recursive: true }))]) {
    const entry = join(folder, path);
    await chmod(entry, (await lstat(entry)).mode | 0o200);
  }
}
