import { chmod, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { getBundledSkill } from './active-skills';
import { installedPackageChecksum } from './marketplace/installed-checksum';
import type { MarketplaceInstallRecord } from './marketplace/lock';
import { discardFolder, ensurePlainDirectory, lookAt } from './project-mutation';

/** What became of a change of a project's skills. */
export interface SkillChange {
  /** Where a folder lies now that the change took away and that was not deleted, relative to the project. */
  keptIn?: string;
}

const REPLACED_DIR = 'replaced-skills';

/**
 * Takes a skill's folder away at one blow. It is deleted when it is still as the marketplace or the app has made it;
 * otherwise the student may miss something in it, so it is kept.
 */
export async function retireSkillFolder(
  zoltDir: string,
  name: string,
  folder: string,
  record?: MarketplaceInstallRecord | null,
): Promise<SkillChange> {
  if (await isAsInstalled(name, folder, record)) {
    await discardFolder(folder);
    return {};
  }
  const replacedDir = join(zoltDir, REPLACED_DIR);
  await ensurePlainDirectory(replacedDir, '이전 스킬');
  let place = name;
  for (let number = 2; await lookAt(join(replacedDir, place)); number++) place = `${name}-${number}`;
  await chmod(folder, 0o755); // a read-only folder can't be moved to another one
  await rename(folder, join(replacedDir, place));
  return { keptIn: `.zolt/${REPLACED_DIR}/${place}` };
}

async function isAsInstalled(
  name: string,
  folder: string,
  record?: MarketplaceInstallRecord | null,
): Promise<boolean> {
  const checksum = await installedPackageChecksum(folder);
  if (checksum === undefined) return false;
  if (checksum === record?.checksum) return true;
  const bundled = await getBundledSkill(name);
  return bundled !== undefined && checksum === (await installedPackageChecksum(bundled.dir));
}
