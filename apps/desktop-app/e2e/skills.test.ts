import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { openMenu, waitForProjectFolder } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
beforeAll(async () => {
  app = await launchApp();
});
afterAll(() => app.stop());

it('adds, updates and removes a skill with the keyboard alone', async () => {
  const { page, services } = app;
  const folder = join(await waitForProjectFolder(page), '.zolt/skills/pixel-game');
  const dialog = page.getByRole('dialog', { name: 'Skill library' });
  const open = async () => {
    await openMenu(page.locator('#active-project'));
    await page.getByRole('button', { name: 'Skill library' }).press('Enter');
  };

  await open();
  await dialog.getByRole('button', { name: 'Add — pixel-game' }).press('Enter');
  await dialog.getByRole('button', { name: 'Remove — pixel-game' }).waitFor();
  expect(existsSync(folder)).toBe(true);
  await page.keyboard.press('Escape');

  const next = { name: 'pixel-game', description: 'Better.', whenToUse: 'always', instructions: 'Play.' };
  services.platform.publishSkill(next);
  await open();
  await dialog.getByRole('button', { name: 'Update — pixel-game' }).press('Enter');
  await dialog.getByText('v2').waitFor();
  await page.keyboard.press('Tab'); // moves the focus from the skill's details to the button that removes the skill
  await page.keyboard.press('Enter');
  await dialog.getByRole('button', { name: 'Add — pixel-game' }).waitFor();
  expect(existsSync(folder)).toBe(false);
});
