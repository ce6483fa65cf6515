import { createHash } from 'node:crypto';
import { Refusal, type Route } from '../http';
import { type PublishedSkill, publishedSkills } from './published-skills';

/** The skill library, from which students add skills to their projects. */
export interface SkillStore {
  routes: Route[];
  /** Adds a skill, or a new version of one. */
  publish(skill: PublishedSkill): void;
}

export function createSkillStore(): SkillStore {
  const store = new Map<string, ReturnType<typeof packageOf>>();
  const publish = (skill: PublishedSkill) => {
    const version = (store.get(skill.name)?.version ?? 0) + 1;
    store.set(skill.name, packageOf(skill, version));
  };
  publishedSkills.forEach(publish);
  return {
    publish,
    routes: [
      {
        method: 'GET',
        path: /^\/api\/zolt-agent\/skills$/,
        answer: () => ({ skills: [...store.values()].map(({ files: _, ...summary }) => summary) }),
      },
      {
        method: 'GET',
        path: /^\/api\/zolt-agent\/skills\/([^/]+)$/,
        answer(_request, _response, name = '') {
          const skill = store.get(name);
          if (!skill) throw new Refusal(404, 'not_found');
          return { skill };
        },
      },
    ],
  };
}

function packageOf(
  { name, description, whenToUse, instructions, files = {} }: PublishedSkill,
  version: number,
) {
  const header = [`name: ${name}`, `description: ${description}`, `when_to_use: ${whenToUse}`];
  const texts = { ...files, 'SKILL.md': ['---', ...header, '---', '', instructions.trim(), ''].join('\n') };
  const contents = Object.entries(texts)
    .map(([path, text]) => ({ path, contentBase64: Buffer.from(text).toString('base64') }))
    .sort((a, b) => (a.path < b.path ? -1 : 1));
  const checksum = createHash('sha256').update(JSON.stringify(contents)).digest('hex');
  return { name, description, whenToUse, version, checksum, files: contents };
}
