import { rename } from 'node:fs/promises';
import { text } from '@zolt/local-services/model-reply';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createGate, readFrom, send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
beforeAll(async () => {
  app = await launchApp();
});
afterAll(() => app.stop());

it('switches between conversations while an answer streams, and loses none of its text', async () => {
  const { page, services } = app;
  const list = page.locator('#conversation-list');
  const rest = createGate();
  services.script([text('The moon '), rest.step, text('shines.')], 'Four.');
  await send(page, 'Tell me of the moon');
  await page.getByText('The moon', { exact: true }).waitFor();

  await page.getByRole('button', { name: 'New chat' }).click();
  await page.getByRole('heading', { name: 'What should we build?' }).waitFor();
  await list.getByRole('img', { name: 'Working' }).waitFor();
  await send(page, 'Two and two?');
  await page.getByText('Four.').waitFor();
  await waitForTurnEnd(page);

  await list.getByRole('button', { name: /^(Working )?Tell me of the moon/ }).click();
  await page.getByText('The moon', { exact: true }).waitFor();
  expect(await readFrom(page, 'Tell me of the moon')).toEqual(['Tell me of the moon', 'The moon']);
  rest.open();
  await page.getByText('The moon shines.').waitFor();
  await waitForTurnEnd(page);

  const tabs = page.getByRole('navigation', { name: 'Open conversations' });
  await tabs.getByRole('button', { name: 'Two and two?', exact: true }).click();
  await page.getByText('Four.').waitFor();
  expect(await page.locator('.conversation').innerText()).not.toContain('moon');
});

it('keeps the conversations of a project whose folder is gone', async () => {
  const { page } = app;
  await page.evaluate(`zolt.createSyncProject({ name: 'Game', slug: 'game' })`);
  await page.locator('#active-project', { hasText: 'Game' }).waitFor();
  await send(page, 'Hello from the game');
  await waitForTurnEnd(page);
  const folder = await waitForProjectFolder(page);
  await rename(folder, `${folder}-old`);
  await page.evaluate('zolt.setActiveSyncProject(null)');
  await page.locator('.conversation-row .list-row:not([aria-current])', { hasText: 'Hello from' }).click();
  await page.locator('.message', { hasText: 'Hello from the game' }).waitFor();
});
