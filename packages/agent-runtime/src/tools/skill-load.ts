import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { loadActiveSkills } from '../skills/active-skills';
import { errorResult, textResult } from './results';

/** Published skills have at most this many files. With installed packages, a skill may contain thousands. */
const MAX_LISTED_FILES = 100;
const MAX_CHARS = 60_000;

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
  const paths = files.slice(0, MAX_LISTED_FILES).map((file) => `- ${dir}/${file}`);
  if (files.length > MAX_LISTED_FILES) paths.push(`[...${files.length - MAX_LISTED_FILES} more files]`);
  const text = [`# Skill: ${name}`, `SKILL_DIR: ${dir}`, 'Files:', ...paths, '', '---', body].join('\n');
  if (text.length <= MAX_CHARS) return textResult(text);
  return textResult(
    `${cutText(text, MAX_CHARS)}\n[...truncated at ${MAX_CHARS} chars; read on in ${dir}/SKILL.md]`,
  );
}
