import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { shippedSkillTexts } from '@zolt/agent-runtime/i18n/shipped-skills';
import { parseSkillMarkdown } from '@zolt/agent-runtime/skills/skill-markdown';
import { expect, test } from 'vitest';

const SKILLS = join(import.meta.dirname, '../../../resources/skills');
const translated = Object.values(shippedSkillTexts).map(({ ko }) => ko);

test.each(readdirSync(SKILLS))('the description of the skill %s has an English text', (name) => {
  const said = parseSkillMarkdown(readFileSync(join(SKILLS, name, 'SKILL.md'), 'utf8'))?.frontMatter;
  for (const part of ['title', 'tagline', 'description', 'when_to_use']) {
    expect(translated).toContain(said?.get(part));
  }
});
