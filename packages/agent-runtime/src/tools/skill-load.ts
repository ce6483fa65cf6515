import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { loadActiveSkills } from '../skills/active-skills';
import { errorResult, textResult } from './results';

export async function executeSkillLoad(input: unknown, root: string): Promise<ToolContentItem[]> {
  const { name } = input as { name: string };
  const skills = await loadActiveSkills(root);
  const skill = skills.find((candidate) => candidate.name === name);
  if (!skill) {
    const names = skills.map((candidate) => candidate.name).join(', ');
    return errorResult(
      `Unknown skill '${name}'. ${names === '' ? 'No skills are available.' : `Available: ${names}.`}`,
    );
  }
  const { dir, files, body } = skill;
  const paths = files.map((file) => `- ${dir}/${file}`);
  return textResult(
    [`# Skill: ${name}`, `SKILL_DIR: ${dir}`, 'Files:', ...paths, '', '---', body].join('\n'),
  );
}
