import { chmod, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { getBundledSkill } from './active-skills';
import { installedPackageChecksum } from './marketplace/installed-checksum';
import type { MarketplaceInstallRecord } from './marketplace/lock';
import { discardFolder, ensurePlainDirectory, lstatIfExists } from './project-mutation';

/** The result of a change to a project's skills. */
export interface SkillChange {
  /** Where the replaced or removed folder was kept, relative to the project. Undefined if it was deleted. */
  keptIn?: string;
}

const REPLACED_DIR = 'replaced-skills';

/**
 * Deletes a skill's folder if it is unchanged since the marketplace or the app installed it. Otherwise moves the folder
 * to `replaced-skills`, because it may hold the student's own work.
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
  let freeName = name;
  for (let number = 2; await lstatIfExists(join(replacedDir, freeName)); number++)
    freeName = `${name}-${number}`;
  await chmod(folder, 0o755); // a read-only folder cannot be moved into another folder
  await rename(folder, join(replacedDir, freeName));
  return { keptIn: `.zolt/${REPLACED_DIR}/${freeName}` };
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
