import { readdirSync, readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import type { PublishedSkill } from './published-skills';

const SKILL_FILE = 'SKILL.md';

/** Reads the skills in the folder's sub-folders, except for those that every project has anyway. */
export function readSkills(folder: string): PublishedSkill[] {
  return readdirSync(folder).flatMap((name) => readSkill(join(folder, name)) ?? []);
}

function readSkill(folder: string): PublishedSkill | undefined {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const texts = entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .map((path) => [relative(folder, path).replaceAll(sep, '/'), readFileSync(path, 'utf8')] as const);
  const { [SKILL_FILE]: text = '', ...files } = Object.fromEntries(texts);
  const [, header = '', instructions = ''] = /^---\n(.*?)\n---\n(.*)$/s.exec(text) ?? [];
  const headerValue = (key: string) => new RegExp(`^${key}: (.*)$`, 'm').exec(header)?.[1] ?? '';
  if (headerValue('platform') === 'true') return undefined;
  return {
    name: headerValue('name'),
    description: headerValue('description'),
    whenToUse: headerValue('when_to_use'),
    instructions,
    files,
  };
}
