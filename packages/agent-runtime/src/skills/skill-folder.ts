import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { decodeText, projectFiles } from '../project/project-files';
import type { SkillLibraryEntry } from '../protocol/skills';
import { parseSkillMarkdown } from './skill-markdown';

/** A skill: a folder with instructions for the agent, and the files that the instructions use. */
export interface SkillDetail
  extends Omit<SkillLibraryEntry, 'version' | 'installedVersion' | 'updateAvailable'> {
  dir: string;
  body: string;
  /** Relative to `dir`, with "/" between the segments. */
  files: string[];
  /** Whether the skill comes with the app and is active in every project. */
  platform: boolean;
}

export const SKILL_FILE = 'SKILL.md';
export const SKILL_CATEGORIES: readonly string[] = ['make', 'learn', 'connect'];
export const VALID_SKILL_NAME = /^[a-z0-9][a-z0-9_-]*$/;

export const notASkill = () =>
  failureError(
    '유효한 스킬 폴더가 아닙니다 (name·description을 가진 SKILL.md가 필요합니다).',
    'skillFolderInvalid',
  );

const OPTIONAL_TEXTS = [
  ['whenToUse', 'when_to_use'],
  ['title', 'title'],
  ['tagline', 'tagline'],
  ['icon', 'icon'],
  ['category', 'category'],
] as const;
const MAX_SKILL_FILE_BYTES = 1024 * 1024;

/** Returns undefined if the folder holds no valid skill. */
export async function readSkillFolder(folder: string): Promise<SkillDetail | undefined> {
  let text: string;
  try {
    const files = projectFiles(folder, () => false);
    text = decodeText(await files.read(join(folder, SKILL_FILE), MAX_SKILL_FILE_BYTES));
  } catch {
    return undefined;
  }
  const markdown = parseSkillMarkdown(text);
  if (!markdown) return undefined;
  const { frontMatter, body } = markdown;
  const name = frontMatter.get('name') ?? basename(folder);
  const description = frontMatter.get('description');
  if (!VALID_SKILL_NAME.test(name) || description === undefined) return undefined;

  const skill: SkillDetail = {
    name,
    description,
    dir: folder,
    body,
    files: (await listFiles(folder)).sort(),
    platform: frontMatter.get('platform') === 'true',
  };
  for (const [field, key] of OPTIONAL_TEXTS) {
    const text = frontMatter.get(key);
    if (text !== undefined) skill[field] = text;
  }
  if (skill.category !== undefined && !SKILL_CATEGORIES.includes(skill.category)) delete skill.category;
  return skill;
}

/** Returns the skills in the subfolders, sorted by folder name. */
export async function scanSkillsDir(folder: string): Promise<SkillDetail[]> {
  const skillFolders = (await visibleEntries(folder)).filter((entry) => entry.isDirectory());
  skillFolders.sort((a, b) => a.name.localeCompare(b.name, 'en'));
  const skills = await Promise.all(skillFolders.map(({ name }) => readSkillFolder(join(folder, name))));
  return skills.filter((skill) => skill !== undefined);
}

async function listFiles(folder: string, prefix = ''): Promise<string[]> {
  const files: string[] = [];
  for (const entry of await visibleEntries(folder)) {
    const path = prefix + entry.name;
    if (entry.isDirectory()) files.push(...(await listFiles(join(folder, entry.name), `${path}/`)));
    else if (entry.isFile()) files.push(path);
  }
  return files;
}

async function visibleEntries(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []); // the folder may not exist
  return entries.filter(({ name }) => !name.startsWith('.'));
}
