import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { scanSkillsDir } from '@zolt/agent-runtime/skills/skill-folder';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { expect, it } from 'vitest';

it('ships skills that can all be read and shown', async () => {
  installNodeRunnerPlatform();
  const folder = join(import.meta.dirname, '../../../resources/skills');
  const skills = await scanSkillsDir(folder);
  expect(skills.map(({ name }) => name).sort()).toEqual((await readdir(folder)).sort());
  for (const skill of skills) {
    const shown = { title: expect.any(String), tagline: expect.any(String), icon: expect.any(String) };
    expect(skill).toMatchObject({ ...shown, category: expect.any(String), whenToUse: expect.any(String) });
  }
  // The descriptions of the platform's tools send the agent to these.
  const always = skills.filter(({ platform }) => platform).map(({ name }) => name);
  expect(always).toEqual(['avatar-video', 'image', 'zolt-platform']);
});
