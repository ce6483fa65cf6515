import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { SkillSummary } from '@zolt/runner-core/prompt/types';
import { type SkillDetail, scanSkillsDir } from './skill-folder';

let bundledSkillsDir: string | undefined;
let bundledLibrary: Promise<SkillDetail[]> | undefined;

/** Where the app's own skills lie: beside a packaged app, otherwise among its files. */
export function resolveSkillsDir(resourcesDir: string | null, appDir: string): string {
  const shipped = resourcesDir && join(resourcesDir, 'skills');
  return shipped && existsSync(shipped) ? shipped : join(appDir, 'skills');
}

/** To be called before the first skill is read. */
export function setBundledSkillsDir(folder: string): void {
  bundledSkillsDir = folder;
}

/** The skills that come with the app; read once. */
export function loadBundledLibrary(): Promise<SkillDetail[]> {
  bundledLibrary ??= bundledSkillsDir === undefined ? Promise.resolve([]) : scanSkillsDir(bundledSkillsDir);
  return bundledLibrary;
}

export async function getBundledSkill(name: string): Promise<SkillDetail | undefined> {
  return (await loadBundledLibrary()).find((skill) => skill.name === name);
}

/** Those of the app's skills that are active in every project. */
export async function loadPlatformSkills(): Promise<SkillDetail[]> {
  return (await loadBundledLibrary()).filter(({ platform }) => platform);
}

export function projectSkillsDir(root: string): string {
  return join(root, '.zolt', 'skills');
}

/** Of several folders that declare one skill, the one named after it counts. */
export async function loadProjectSkills(root: string): Promise<SkillDetail[]> {
  const found = root === '' ? [] : await scanSkillsDir(projectSkillsDir(root));
  const inOwnFolder = found.filter(({ name, dir }) => basename(dir) === name);
  return [...new Map([...found, ...inOwnFolder].map((skill) => [skill.name, skill])).values()];
}

export async function getProjectSkill(root: string, name: string): Promise<SkillDetail | undefined> {
  return (await loadProjectSkills(root)).find((skill) => skill.name === name);
}

/** What the agent of a project may load. A skill of the platform hides one of the project with its name. */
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
