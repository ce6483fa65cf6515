import { randomUUID } from 'node:crypto';
import { lstat, mkdir, realpath, rename, rm } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { readSkillFolder, type SkillDetail, VALID_SKILL_NAME } from './skill-folder';

export interface ProjectSkillPaths {
  zoltDir: string;
  /** Holds a folder for each skill. */
  skillsRoot: string;
  /** The skill's own folder. */
  destination: string;
  destinationExists: boolean;
}

/** Throws if the project to change is no longer the open one. */
export type AssertWorkspaceActive = () => void;

const REMOVED_FOLDER = /^\..+\.removed-[0-9a-f-]{36}$/;

/** The last queued change of each project, by the real path of the project folder. */
const marketplaceMutationTails = new Map<string, Promise<unknown>>();

/** Runs changes to the skills of one project one after another, in the order of the calls. */
export async function withProjectSkillMutation<T>(root: string, action: () => Promise<T>): Promise<T> {
  if (root === '') throw failureError('열린 프로젝트가 없습니다.', 'noProject');
  const project = await realpath(root);
  const previous = marketplaceMutationTails.get(project);
  const result = (async () => {
    await previous;
    return action();
  })();
  const tail = result.catch(() => undefined); // the caller handles a failure; the next change only has to wait
  marketplaceMutationTails.set(project, tail);
  try {
    return await result;
  } finally {
    if (marketplaceMutationTails.get(project) === tail) marketplaceMutationTails.delete(project);
  }
}

/** Creates the folders above a skill. Throws if one of them is a link or lies outside the project. */
export async function prepareProjectSkillMutation(root: string, name: string): Promise<ProjectSkillPaths> {
  if (root === '') throw failureError('열린 프로젝트가 없습니다.', 'noProject');
  assertSkillName(name);
  const realRoot = await realpath(root);
  if (!(await lstat(realRoot)).isDirectory()) {
    throw new Error(`프로젝트 경로가 디렉터리가 아닙니다: ${root}`);
  }

  const zoltDir = join(realRoot, '.zolt');
  await ensurePlainDirectory(zoltDir, '.zolt');
  await assertWithin(realRoot, zoltDir, '.zolt 경로가 프로젝트 밖을 가리킵니다.');
  const skillsRoot = join(zoltDir, 'skills');
  await ensurePlainDirectory(skillsRoot, '스킬');
  await assertWithin(realRoot, skillsRoot, '스킬 경로가 프로젝트 밖을 가리킵니다.');

  const destination = join(skillsRoot, name);
  const entry = await lstatIfExists(destination);
  if (entry) {
    if (!entry.isDirectory()) throw new Error(`기존 스킬 경로는 일반 디렉터리여야 합니다: ${destination}`);
    await assertWithin(skillsRoot, destination, '기존 스킬 경로가 프로젝트 밖을 가리킵니다.');
  }
  return { zoltDir, skillsRoot, destination, destinationExists: entry !== undefined };
}

export function assertSkillName(name: string): void {
  if (!VALID_SKILL_NAME.test(name)) throw failureError(`잘못된 스킬 이름: ${name}`, 'skillFolderInvalid');
}

/**
 * Returns the skill to replace, or undefined if the folder holds none. Throws if the folder holds a skill with another
 * name.
 */
export async function readExistingSkill(
  { destination }: ProjectSkillPaths,
  name: string,
): Promise<SkillDetail | undefined> {
  const existingSkill = await readSkillFolder(destination);
  if (existingSkill && existingSkill.name !== name) {
    throw failureError(
      `'${name}' 폴더에 다른 스킬이 있습니다. 먼저 '${existingSkill.name}' 스킬을 제거해 주세요.`,
      { code: 'skillInTheWay', other: existingSkill.name },
    );
  }
  return existingSkill;
}

/** Creates the folder if nothing exists at the path. Throws if the path is something else, such as a file or a link. */
export async function ensurePlainDirectory(path: string, label: string): Promise<void> {
  if (!(await lstatIfExists(path))) await mkdir(path, { recursive: true });
  if (!(await isPlainDirectory(path))) {
    throw new Error(`${label} 경로는 일반 디렉터리여야 합니다: ${path}`);
  }
}

/** Whether the path is a real folder, not a link to one. */
export async function isPlainDirectory(path: string): Promise<boolean> {
  return (await lstatIfExists(path))?.isDirectory() ?? false;
}

export function isWithinDirectory(folder: string, path: string): boolean {
  const inside = relative(folder, path);
  return !isAbsolute(inside) && inside !== '..' && !inside.startsWith(`..${sep}`);
}

/**
 * Replaces a folder with a complete new one, and keeps the old one as the backup. If the app is killed in between, both
 * folders are still complete. If the old folder cannot be put back after a failure, the error says where it is.
 */
export async function swapFolder(
  fresh: string,
  destination: string,
  backup: string,
  lostProblem: string,
): Promise<void> {
  const isReplaced = (await lstatIfExists(destination)) !== undefined;
  if (isReplaced) await rename(destination, backup);
  try {
    await rename(fresh, destination);
  } catch (error) {
    if (isReplaced) {
      await rename(backup, destination).catch(() => {
        throw failureError(lostProblem + backup, { code: 'skillSetAside', folder: backup });
      });
    }
    throw error;
  }
}

/** Deletes a folder. Renames it first, so that a half-deleted folder is never mistaken for the original. */
export async function discardFolder(folder: string): Promise<void> {
  const discarded = join(dirname(folder), `.${basename(folder)}.removed-${randomUUID()}`);
  await rename(folder, discarded);
  await tryDeleteFolder(discarded);
}

/** Deletes a folder. Never throws: the next recovery deletes what is left. */
export async function tryDeleteFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true }).catch(() => undefined);
}

/** Whether a folder with this name was discarded, but not fully deleted. */
export function isDiscarded(name: string): boolean {
  return REMOVED_FOLDER.test(name);
}

/** Returns undefined if nothing exists at the path. Does not follow a link. */
export async function lstatIfExists(path: string) {
  try {
    return await lstat(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

async function assertWithin(folder: string, path: string, problem: string): Promise<void> {
  if (!isWithinDirectory(folder, await realpath(path))) throw new Error(problem);
}
