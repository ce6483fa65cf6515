import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { OpenedProject } from '@zolt/agent-runtime/sync/records';
import { PROJECT_PACKS } from '@zolt/curriculum/projects';
import { startLocalServices } from '@zolt/local-services/local-services';
import { callTool } from '@zolt/local-services/model-reply';
import type { Locator } from 'playwright';
import { afterEach, expect, test } from 'vitest';
import { openMenu, waitForProjectFolder } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

const button = (name: string) => app.page.getByRole('button', { name, exact: true });
const card = () => app.page.getByRole('region', { name: 'Current mission' });
const answerBox = () => card().getByRole('textbox');

/** Moves the focus to the control with the Tab key, then presses Enter. */
async function press(control: Locator): Promise<void> {
  const { keyboard } = app.page;
  await control.waitFor();
  const hasFocus = () => control.evaluate((element) => element.matches(':focus'));
  for (let steps = 0; !(await hasFocus()); steps++) {
    if (steps > 60) throw new Error(`The Tab key does not reach ${control}.`);
    await keyboard.press('Tab');
  }
  await keyboard.press('Enter');
}

test('a student can complete the first mission and start the second with the keyboard alone', async () => {
  app = await launchApp({ inLobby: true });
  const { page } = app;
  await press(button('Start'));
  await card().getByText('What does the AI build').waitFor();
  await page.getByText('Your work will show up here').waitFor();
  await press(page.locator('#empty-mission-starter'));
  await page.getByRole('button', { name: /^See it in my work/ }).waitFor(); // appears once the turn has changed files
  await press(button('Run checks'));
  await button('Complete mission').waitFor();
  await page.keyboard.press('Enter'); // "Complete mission" has the focus
  const done = page.getByRole('dialog', { name: /done!$/ });
  await done.getByText('1/13 missions').waitFor();
  await done.getByText('My work', { exact: true }).waitFor(); // the caption of a picture of the page
  await page.keyboard.press('Enter'); // the button for the next mission has the focus
  await answerBox().waitFor();
  expect(await done.isVisible()).toBe(false);
});

/** Starts a mission in a new project and returns the project's folder. The default mission has an answer box. */
async function openMission(index = 1): Promise<string> {
  app = await launchApp({ services: await startLocalServices({ firstProject: 'My first project' }) });
  const [pack] = PROJECT_PACKS;
  await waitForProjectFolder(app.page);
  const { folderPath } = await ask<OpenedProject>('createSyncProject', { name: 'Blocks', slug: 'blocks' });
  await ask('learningProvisionTemplate', pack?.templateId);
  await ask('learningStartMission', pack?.missions[index], null, pack?.id, false);
  await app.page.reload(); // the page does not notice a mission that was started through the API
  await card().waitFor();
  return folderPath;
}

const ask = <T>(method: string, ...args: unknown[]) =>
  app.page.evaluate<T>(`zolt.${method}(...${JSON.stringify(args)})`);

async function switchTo(project: string): Promise<void> {
  await app.page.locator('#active-project').click();
  await button('Switch project').click();
  await app.page.getByRole('button', { name: new RegExp(`^${project}`) }).click();
  await app.page.locator('#active-project:not([aria-busy="true"])', { hasText: project }).waitFor();
}

/** Delays all responses for this path until the test calls the returned function. */
function hold(heldPath: string): () => void {
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  app.services.disturb(({ path }) => (path === heldPath ? held : undefined));
  return release;
}

test('what a student types in a mission survives a hint, a project switch and a restart', async () => {
  const folder = await openMission();
  const giveHint = hold('/v2/learning/hint');
  await button('Hint').click();
  await answerBox().pressSequentially('It is ');
  giveHint();
  await card().getByText('One check is still open').waitFor();
  await app.page.keyboard.type('flat'); // the answer box still has the focus
  expect(await answerBox().inputValue()).toBe('It is flat');

  await switchTo('My first project');
  await card().waitFor({ state: 'hidden' });
  expect(await readFile(join(folder, 'wish.md'), 'utf8')).toBe('It is flat\n');
  await switchTo('Blocks');
  await expect.poll(() => answerBox().inputValue()).toBe('It is flat');

  const messageBox = () => app.page.getByRole('textbox', { name: 'Type a message' });
  // On Windows, SIGTERM kills a process at once instead of asking it to exit.
  const signal = process.platform === 'win32' ? {} : { flat: () => app.kill('SIGTERM') };
  const ends = { small: () => app.quit(), ...signal };
  for (const [word, end] of Object.entries(ends)) {
    await answerBox().fill(`It is ${word}`);
    await messageBox().fill(`Make it ${word}`);
    await end();
    app = await launchApp({ after: app, inLobby: true });
    await button('Resume').click();
    await expect.poll(() => answerBox().inputValue()).toBe(`It is ${word}`);
    expect(await messageBox().inputValue()).toBe(`Make it ${word}`);
  }
});

test('a mission is completed even if the student switches projects while it is assessed', async () => {
  await openMission();
  await answerBox().fill('It is flat');
  const releaseAssessment = hold('/v2/learning/assess');
  await button('Complete mission').click();
  await expect.poll(() => app.services.requests.at(-1)?.path).toBe('/v2/learning/assess');
  await switchTo('My first project');
  releaseAssessment();
  const done = app.page.getByRole('dialog', { name: /done!$/ });
  await done.getByRole('button', { name: /^Start next mission/ }).waitFor();
  await app.page.keyboard.press('Escape');
  await switchTo('Blocks');
  expect([await done.isVisible(), await card().isVisible()]).toEqual([false, false]);
  expect(await ask('learningGetActive')).toBeNull();
});

test('signing out while a mission is assessed saves the typed answer and clears the screen', async () => {
  const folder = await openMission();
  const { page } = app;
  const releaseAssessment = hold('/v2/learning/assess');
  await answerBox().fill('It is flat');
  await button('Complete mission').click();
  await expect.poll(() => app.services.requests.at(-1)?.path).toBe('/v2/learning/assess');
  await answerBox().fill('It is flat and small');
  await button('Toggle sidebar').filter({ visible: true }).click();
  await openMenu(button('Sam'));
  await button('Sign out').click();
  await page.getByRole('button', { name: 'Sign in' }).waitFor();
  releaseAssessment();
  await expect.poll(() => readFile(join(folder, 'wish.md'), 'utf8')).toBe('It is flat and small\n');
  expect((await page.locator('body').innerText()).split('\n').filter(Boolean)).toHaveLength(4);
});

test('a lesson keeps its state while the agent tests the page behind it', async () => {
  const folder = await openMission(4);
  const { page, services } = app;
  const frameOf = (name: string) => page.frames().find((frame) => frame.url().includes(name));
  await page.setViewportSize({ width: 1400, height: 800 });
  await button('Open lesson').click();
  await expect.poll(() => frameOf('/lessons/')).toBeDefined();
  const lesson = frameOf('/lessons/');
  await lesson?.locator('label', { hasText: 'Fog' }).click();

  await writeFile(join(folder, 'fox.html'), '<h1>Fox</h1>');
  services.script(
    [callTool('preview_open', { path: 'fox.html' }), callTool('preview_click', { selector: 'h1' })],
    [callTool('preview_screenshot', {})],
    [{ type: 'wait', until: new Promise(() => {}) }],
  );
  await page.locator('#input').fill('Does it work?');
  await button('Send').click();
  const lastModelMessages = () => JSON.stringify(services.modelRequests().at(-1)?.messages);
  await expect.poll(lastModelMessages).toMatch(/h1 를 클릭했습니다.*image\/png/);
  expect(await frameOf('fox.html')?.evaluate('setTimeout(() => { while (true); }); true')).toBe(true);
  expect(await lesson?.locator('label', { hasText: 'Fog' }).locator('input').isChecked()).toBe(true);
});
