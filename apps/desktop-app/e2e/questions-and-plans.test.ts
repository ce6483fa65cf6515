import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
let page: Page;

beforeAll(async () => {
  app = await launchApp();
  page = app.page;
});
afterAll(() => app.stop());

it('passes the student’s answers to the agent, even after a reload and with the keyboard alone', async () => {
  await send(page, 'ask me');
  await page.getByText('What shall we build?').waitFor();
  await page.reload();
  await page.getByRole('button', { name: /^Quiz/ }).press('Enter');
  await page.getByPlaceholder('Other: type your own…').last().fill('Two players');
  await page.keyboard.press('Enter');
  await page.getByText('Thank you for choosing').waitFor();
  await waitForTurnEnd(page);
  const answers = page.locator('.message.assistant').last();
  expect(await answers.innerText()).toMatch(/→ Quiz\n.*→ Two players/);
  expect(await page.locator('.choice-card').count()).toBe(0);

  await page.reload();
  await page.getByText('Decision recorded').first().waitFor();
  expect(await page.locator('.decision').allInnerTexts()).toEqual([
    expect.stringMatching(/Quiz$/),
    expect.stringMatching(/Two players$/),
  ]);
});

it('passes a completed worksheet to the agent, even after a reload', async () => {
  await send(page, 'worksheet');
  await page.getByPlaceholder('Maze King').waitFor();
  await page.reload();
  await page.getByPlaceholder('Maze King').fill('Star Run');
  await page.getByRole('button', { name: 'fast' }).click();
  await page.getByRole('button', { name: 'Done' }).click();
  await page.getByText('✅ name: Star Run · kind: fast').waitFor();
  await waitForTurnEnd(page);
  await page.getByText('It is a fast game for').last().waitFor();
});

it('lets the student edit a plan, ask for a revision and approve it, and then carries it out', async () => {
  const folder = await waitForProjectFolder(page);
  await page.evaluate(`void zolt.sendMessage({ text: 'plan a maze game', planMode: true })`);
  const card = page.locator('.plan-card');
  await card.getByRole('button', { name: 'Edit plan' }).click();
  await card.getByLabel('Plan text').fill('1. Draw a maze with a dragon');
  await expect.poll(pendingPlan).toMatchObject({ planText: '1. Draw a maze with a dragon' });
  await page.reload();
  await card.getByText('Draw a maze with a dragon').waitFor();

  await card.getByPlaceholder('Add revision feedback').fill('Add a treasure');
  await card.getByRole('button', { name: 'Revise' }).click();
  await card.getByText('v2').waitFor();
  await card.getByText('Add a treasure').waitFor();
  await card.getByRole('button', { name: 'Approve plan' }).click();
  await page.getByRole('button', { name: 'Allow', exact: true }).waitFor();
  await page.getByRole('button', { name: 'Stop' }).first().click(); // no file yet: the plan can be approved again
  await card.getByRole('button', { name: 'Approve plan' }).click();
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await page.getByText('I made maze.html').waitFor({ state: 'attached' }); // the open game may cover the text
  await waitForTurnEnd(page);
  expect(await readFile(join(folder, 'maze.html'), 'utf8')).toContain('<');

  await page.reload();
  await card.getByText('Approved').waitFor();
  expect(await card.getByRole('button').count()).toBe(0);
});

function pendingPlan(): Promise<unknown> {
  return page.evaluate('zolt.getHydratedHistory().then(({ workflow }) => workflow.pendingPlan)');
}
