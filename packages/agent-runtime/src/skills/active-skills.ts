import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { SkillSummary } from '@zolt/runner-core/prompt/types';
import { type SkillDetail, scanSkillsDir } from './skill-folder';

let bundledSkillsDir: string | undefined;
let bundledLibrary: Promise<SkillDetail[]> | undefined;

/** Returns the folder of the app's own skills: among the resources of a packaged app, otherwise in `appDir`. */
export function resolveSkillsDir(resourcesDir: string | null, appDir: string): string {
  const shipped = resourcesDir && join(resourcesDir, 'skills');
  return shipped && existsSync(shipped) ? shipped : join(appDir, 'skills');
}

/** Call this before the first skill is read. */
export function setBundledSkillsDir(folder: string): void {
  bundledSkillsDir = folder;
}

/** Returns the skills that come with the app. Reads them only once. */
export function loadBundledLibrary(): Promise<SkillDetail[]> {
  bundledLibrary ??= bundledSkillsDir === undefined ? Promise.resolve([]) : scanSkillsDir(bundledSkillsDir);
  return bundledLibrary;
}

export async function getBundledSkill(name: string): Promise<SkillDetail | undefined> {
  return (await loadBundledLibrary()).find((skill) => skill.name === name);
}

/** Returns the skills that come with the app and are active in every project. */
export async function loadPlatformSkills(): Promise<SkillDetail[]> {
  return (await loadBundledLibrary()).filter(({ platform }) => platform);
}

export function projectSkillsDir(root: string): string {
  return join(root, '.zolt', 'skills');
}

/** Returns the project's skills. If several folders declare the same skill, the folder named after it wins. */
export async function loadProjectSkills(root: string): Promise<SkillDetail[]> {
  const found = root === '' ? [] : await scanSkillsDir(projectSkillsDir(root));
  const inOwnFolder = found.filter(({ name, dir }) => basename(dir) === name);
  return [...new Map([...found, ...inOwnFolder].map((skill) => [skill.name, skill])).values()];
}

export async function getProjectSkill(root: string, name: string): Promise<SkillDetail | undefined> {
  return (await loadProjectSkills(root)).find((skill) => skill.name === name);
}

/** Returns the skills that a project's agent may load. A platform skill hides a project skill with the same name. */
export async function loadActiveSkills(root: string): Promise<SkillDetail[]> {
  const [platform, project] = await Promise.all([loadPlatformSkills(), loadProjectSkills(root)]);
  return [...new Map([...project, ...platform].map((skill) => [skill.name, skill])).values()];
}

export async function getActiveSkill(root: string, name: string): Promise<SkillDetail | undefined> {
  return (await loadActiveSkills(root)).find((skill) => skill.name === name);
}

export function skillSummaries(skills: readonly SkillDetail[]): SkillSummary[] {
  return skills.map(({ name, description, whenToUse }) => ({
    name,
    description,
    ...(whenToUse !== undefined && { whenToUse }),
  }));
}
