import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { shippedSkillTexts } from '@zolt/agent-runtime/i18n/shipped-skills';
import { readSkillFolder } from '@zolt/agent-runtime/skills/skill-folder';
import { expect, test } from 'vitest';

const SKILLS = join(import.meta.dirname, '../../../resources/skills');
const translated = Object.values(shippedSkillTexts).map(({ ko }) => ko);

test.each(readdirSync(SKILLS))('what the skill %s says of itself has an English text', async (name) => {
  const skill = await readSkillFolder(join(SKILLS, name));
  const { title, tagline, description, whenToUse } = skill ?? {};
  expect(translated).toEqual(expect.arrayContaining([title, tagline, description, whenToUse]));
});
