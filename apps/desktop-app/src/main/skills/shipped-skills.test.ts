import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  getMarketplacePackage,
  loadMarketplaceCatalog,
} from '@zolt/agent-runtime/skills/marketplace/catalogue';
import { scanSkillsDir } from '@zolt/agent-runtime/skills/skill-folder';
import { startLocalServices } from '@zolt/local-services/local-services';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { expect, it } from 'vitest';

const folder = join(import.meta.dirname, '../../../resources/skills');

it('ships skills that can all be read and shown', async () => {
  installNodeRunnerPlatform();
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

it('offers them also on the first run, where the stand-in platform has the last word', async () => {
  const userDataDir = await mkdtemp(join(tmpdir(), 'zolt-shipped-'));
  const services = await startLocalServices({ skillsDir: folder });
  const options = { baseUrl: services.webUrl, token: services.token, accountScope: '', userDataDir };
  const { skills } = await loadMarketplaceCatalog(options);
  const packages = await Promise.all(skills.map((skill) => getMarketplacePackage(skill, options)));
  const names = packages.map(({ name }) => name);
  expect(names).toContain('ppt');
  expect(names).not.toContain('image');
  await services.close();
  await rm(userDataDir, { recursive: true });
});
