import { failureError } from '@zolt/agent-protocol/failures';
import type { SkillLibraryEntry, SkillLibraryView } from '../protocol/skills';
import {
  getBundledSkill,
  getProjectSkill,
  loadBundledLibrary,
  loadPlatformSkills,
  loadProjectSkills,
} from './active-skills';
import { copyIntoProject } from './local-change';
import {
  getMarketplacePackage,
  loadMarketplaceCatalog,
  type MarketplaceCatalog,
  type MarketplaceOptions,
} from './marketplace/catalogue';
import {
  alreadyInstalled,
  type InstallMode,
  installMarketplacePackage,
  notFromMarketplace,
} from './marketplace/install';
import { readMarketplaceLock } from './marketplace/lock';
import { type AssertWorkspaceActive, assertSkillName } from './project-mutation';
import { recoverMarketplaceTransactions } from './recovery';
import type { SkillChange } from './replaced-skills';
import { notASkill, readSkillFolder, type SkillDetail } from './skill-folder';

const NO_CATALOG: MarketplaceCatalog = { source: 'unavailable', skills: [] };

/** Returns the skills that are always on, those of the project, and those that can be added. Never throws. */
export async function getSkillLibrary(root: string, options?: MarketplaceOptions): Promise<SkillLibraryView> {
  try {
    await recoverMarketplaceTransactions(root);
  } catch (error) {
    console.warn('[ZOLT] skill marketplace recovery failed:', error);
  }
  const [project, bundled, platform, catalog, lock] = await Promise.all([
    loadProjectSkills(root),
    loadBundledLibrary(),
    loadPlatformSkills(),
    options ? loadMarketplaceCatalog(options) : NO_CATALOG,
    readMarketplaceLock(root),
  ]);
  const isNew = ({ name }: { name: string }) =>
    ![...project, ...platform].some((skill) => skill.name === name);

  const installed = project.map((skill): SkillLibraryEntry => {
    const record = lock.get(skill.name);
    if (!record) return toEntry(skill);
    const { version, checksum } = record;
    const listed = catalog.skills.find(({ name }) => name === skill.name);
    const isOutdated = listed && (listed.version !== version || listed.checksum !== checksum);
    const entry = { ...toEntry(skill), version, installedVersion: version };
    return isOutdated ? { ...entry, updateAvailable: true } : entry;
  });
  // The app's own skills are offered only if the marketplace is unavailable, not if its catalogue is empty.
  const library =
    catalog.source === 'unavailable'
      ? bundled.filter(isNew).map(toEntry)
      : catalog.skills.filter(isNew).map(({ checksum: _, ...entry }) => entry);
  return { workspaceKey: root, alwaysOn: platform.map(toEntry), installed, library };
}

/** Adds or updates a skill from the marketplace. If the marketplace is unavailable, adds the app's own copy. */
export async function installLibrarySkill(
  root: string,
  name: string,
  options: MarketplaceOptions | undefined,
  mode: InstallMode,
  assertWorkspaceActive: AssertWorkspaceActive,
): Promise<SkillChange> {
  assertSkillName(name);
  assertWorkspaceActive();
  const [installed, lock] = await Promise.all([getProjectSkill(root, name), readMarketplaceLock(root)]);
  if (mode === 'add' && installed) throw alreadyInstalled(name);
  if (mode === 'update' && !(installed && lock.has(name))) throw notFromMarketplace();

  const catalog = options ? await loadMarketplaceCatalog(options, { forceRefresh: true }) : NO_CATALOG;
  assertWorkspaceActive();
  if (options && catalog.source !== 'unavailable') {
    const listing = catalog.skills.find((skill) => skill.name === name);
    if (!listing) throw failureError(`마켓플레이스에 '${name}' 스킬이 없습니다.`, 'skillGone');
    const skillPackage = await getMarketplacePackage(listing, options);
    assertWorkspaceActive();
    return installMarketplacePackage(root, skillPackage, mode, assertWorkspaceActive);
  }
  if (mode === 'update') {
    throw failureError(
      '마켓플레이스에 연결할 수 없어 업데이트하지 않았습니다. 연결 후 다시 시도해 주세요.',
      'skillsUnreachable',
    );
  }
  return installBundledSkill(root, name, assertWorkspaceActive);
}

export async function installBundledSkill(
  root: string,
  name: string,
  assertWorkspaceActive: AssertWorkspaceActive,
): Promise<SkillChange> {
  const skill = await getBundledSkill(name);
  if (!skill) throw failureError(`번들 라이브러리에 '${name}' 스킬이 없습니다.`, 'skillGone');
  if (skill.platform)
    throw failureError('플랫폼 스킬은 항상 켜져 있어 설치할 필요가 없습니다.', 'skillOfZolt');
  return copyIntoProject(root, name, skill.dir, 'add', assertWorkspaceActive);
}

/** Imports a folder that the student has chosen. Replaces a skill with the same name. */
export async function importSkillFromDir(
  root: string,
  folder: string,
  assertWorkspaceActive: AssertWorkspaceActive,
): Promise<SkillChange & { name: string }> {
  const skill = await readSkillFolder(folder);
  if (!skill) throw notASkill();
  const { name } = skill;
  if (skill.platform || (await loadPlatformSkills()).some((platform) => platform.name === name)) {
    throw failureError('플랫폼 스킬 이름은 가져오거나 덮어쓸 수 없습니다.', 'skillOfZolt');
  }
  return { name, ...(await copyIntoProject(root, name, folder, 'replace', assertWorkspaceActive)) };
}

export function toEntry({
  dir: _dir,
  body: _body,
  files: _files,
  platform: _,
  ...entry
}: SkillDetail): SkillLibraryEntry {
  return entry;
}
