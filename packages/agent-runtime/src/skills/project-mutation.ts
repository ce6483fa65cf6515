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

/** Fails when the project that a change was made for is no longer the open one. */
export type AssertWorkspaceActive = () => void;

const REMOVED_FOLDER = /^\..+\.removed-[0-9a-f-]{36}$/;

/** The last change of each project, by the folder's real path. */
const marketplaceMutationTails = new Map<string, Promise<unknown>>();

/** Changes the skills of one project one after another, in the order of the calls. */
export async function withProjectSkillMutation<T>(root: string, action: () => Promise<T>): Promise<T> {
  if (root === '') throw failureError('열린 프로젝트가 없습니다.', 'noProject');
  const project = await realpath(root);
  const previous = marketplaceMutationTails.get(project);
  const result = (async () => {
    await previous;
    return action();
  })();
  const tail = result.catch(() => undefined); // the caller sees the failure; the next change only needs the order
  marketplaceMutationTails.set(project, tail);
  try {
    return await result;
  } finally {
    if (marketplaceMutationTails.get(project) === tail) marketplaceMutationTails.delete(project);
  }
}

/** Makes the folders that lead to a skill; throws when one of them is a link or lies outside the project. */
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
  const entry = await lookAt(destination);
  if (entry) {
    if (!entry.isDirectory()) throw new Error(`기존 스킬 경로는 일반 디렉터리여야 합니다: ${destination}`);
    await assertWithin(skillsRoot, destination, '기존 스킬 경로가 프로젝트 밖을 가리킵니다.');
  }
  return { zoltDir, skillsRoot, destination, destinationExists: entry !== undefined };
}

export function assertSkillName(name: string): void {
  if (!VALID_SKILL_NAME.test(name)) throw failureError(`잘못된 스킬 이름: ${name}`, 'skillFolderInvalid');
}

/** The skill that is to be replaced; nothing for a folder that holds none. Throws when another one is in the way. */
export async function readStandingSkill(
  { destination }: ProjectSkillPaths,
  name: string,
): Promise<SkillDetail | undefined> {
  const standing = await readSkillFolder(destination);
  if (standing && standing.name !== name) {
    throw failureError(
      `'${name}' 폴더에 다른 스킬이 있습니다. 먼저 '${standing.name}' 스킬을 제거해 주세요.`,
      { code: 'skillInTheWay', other: standing.name },
    );
  }
  return standing;
}

/** Makes the folder if there is nothing; throws unless a real folder stands there then. */
export async function ensurePlainDirectory(path: string, label: string): Promise<void> {
  if (!(await lookAt(path))) await mkdir(path, { recursive: true });
  if (!(await isPlainDirectory(path))) {
    throw new Error(`${label} 경로는 일반 디렉터리여야 합니다: ${path}`);
  }
}

/** Whether a folder stands there, and no link to one. */
export async function isPlainDirectory(path: string): Promise<boolean> {
  return (await lookAt(path))?.isDirectory() ?? false;
}

export function isWithinDirectory(folder: string, path: string): boolean {
  const inside = relative(folder, path);
  return !isAbsolute(inside) && inside !== '..' && !inside.startsWith(`..${sep}`);
}

/**
 * Puts a complete folder in the place of another, which is kept as the backup; whatever ends the app meanwhile, one
 * of the two is whole. When the old one cannot be put back after a failure, the error says where it is.
 */
export async function swapFolder(
  fresh: string,
  destination: string,
  backup: string,
  lostProblem: string,
): Promise<void> {
  const isReplaced = (await lookAt(destination)) !== undefined;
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

/** Removes a folder at one blow: what is still to be deleted of it has a name that nobody takes for it. */
export async function discardFolder(folder: string): Promise<void> {
  const discarded = join(dirname(folder), `.${basename(folder)}.removed-${randomUUID()}`);
  await rename(folder, discarded);
  await deleteRest(discarded);
}

/** What cannot be deleted now is deleted by the next recovery. */
export async function deleteRest(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true }).catch(() => undefined);
}

/** Whether the folder was discarded, but not deleted to the end. */
export function isDiscarded(name: string): boolean {
  return REMOVED_FOLDER.test(name);
}

/** The entry itself, not what a link leads to. */
export async function lookAt(path: string) {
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
