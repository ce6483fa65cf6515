import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from '@zolt/local-services/model-reply';
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createGate, send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
beforeAll(async () => {
  app = await launchApp();
});
afterAll(() => app.stop());

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

const removeButton = (page: Page, name: string) =>
  page.getByRole('button', { name: `Remove attachment: ${name}`, exact: true });

/** Attaches a file as if the student had pasted or dropped it. */
async function pasteOrDrop(
  page: Page,
  type: 'paste' | 'drop',
  name: string,
  mediaType: string,
  base64: string,
) {
  const filesProperty = type === 'paste' ? 'clipboardData' : 'dataTransfer';
  const event = type === 'paste' ? 'ClipboardEvent' : 'DragEvent';
  await page.evaluate(`{
    const files = new DataTransfer();
    const bytes = Uint8Array.from(atob('${base64}'), (char) => char.charCodeAt(0));
    files.items.add(new File([bytes], '${name}', { type: '${mediaType}' }));
    const event = new ${event}('${type}', { ${filesProperty}: files, bubbles: true, cancelable: true });
    document.querySelector('#input').dispatchEvent(event);
  }`);
  await removeButton(page, name).waitFor();
}

it('sends chosen, pasted and dropped files to the model, and saves them in the project', async () => {
  const { page, services } = app;
  const project = await waitForProjectFolder(page);
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Attach photos & files' }).click();
  await (await chooser).setFiles([
    { name: 'me.png', mimeType: 'image/png', buffer: Buffer.from(PIXEL, 'base64') },
    { name: 'story.txt', mimeType: 'text/plain', buffer: Buffer.from('Once upon a time') },
  ]);
  await removeButton(page, 'story.txt').waitFor();
  await pasteOrDrop(page, 'paste', 'pasted.png', 'image/png', PIXEL);
  await pasteOrDrop(page, 'drop', 'data.csv', 'text/csv', btoa('a,b'));
  await removeButton(page, 'data.csv').waitFor();
  await page.reload();
  await send(page, 'Look at these');
  await waitForTurnEnd(page);
  await page.locator('#conversation-list').getByText('Look at these').waitFor();

  const sent = services.modelRequests()[0]?.messages.find(({ role }) => role === 'user');
  expect(sent?.content.filter(({ type }) => type === 'image')).toHaveLength(2);
  expect((await readdir(join(project, 'images'))).sort()).toEqual(['me.png', 'pasted.png']);
  expect((await readdir(join(project, 'attachments'))).sort()).toEqual(['data.csv', 'story.txt']);
  await page.reload();
  await page.locator('.message.user img').nth(1).waitFor();
  await page.locator('.message.user').getByText('story.txt').waitFor();
});

it('keeps a queued message and its picture while the student visits another conversation', async () => {
  const { page, services } = app;
  const rest = createGate();
  services.script([text('Wait'), rest.step, text(' for it.')]);
  await send(page, 'A long story');
  await page.getByText('Wait').waitFor();
  await pasteOrDrop(page, 'paste', 'next.png', 'image/png', PIXEL);
  await send(page, 'And this?');
  await page.getByRole('button', { name: 'Withdraw' }).waitFor();

  await page.getByRole('button', { name: 'New chat' }).click();
  await page.getByRole('heading', { name: 'What should we build?' }).waitFor();
  await page.getByRole('textbox').fill('Something else');
  await page
    .locator('#conversation-list')
    .getByRole('button', { name: /^Working/ })
    .click();
  await page.locator('.is-queued img').waitFor();
  await page.getByRole('button', { name: 'Withdraw' }).click();
  await removeButton(page, 'next.png').waitFor();
  expect(await page.getByRole('textbox').inputValue()).toBe('And this?');
  rest.open();
  await page.getByText('Wait for it.').waitFor();
  await waitForTurnEnd(page);
});

it('keeps the draft in a new chat when a turn of another conversation ends', async () => {
  const { page, services } = app;
  const rest = createGate();
  services.script([text('Slowly'), rest.step]);
  await send(page, 'Hurry');
  await page.getByText('Slowly').waitFor();
  await page.getByRole('button', { name: 'New chat' }).click();
  await page.getByRole('heading', { name: 'What should we build?' }).waitFor();
  await page.getByRole('textbox').fill('A new idea');
  await pasteOrDrop(page, 'drop', 'idea.txt', 'text/plain', btoa('!'));
  rest.open();
  await page
    .locator('#conversation-list')
    .getByRole('img', { name: 'Working' })
    .waitFor({ state: 'detached' });
  expect(await page.getByRole('textbox').inputValue()).toBe('A new idea');
  expect(await removeButton(page, 'idea.txt').count()).toBe(1);
  expect(await page.locator('.conversation').count()).toBe(0);
});

it('says after a project switch that the queued message was not sent, and puts it back into its own chat', async () => {
  const { page, services } = app;
  services.script([text('Working on it'), { type: 'silence' }]);
  await send(page, 'Go');
  await page.getByText('Working on it').waitFor();
  await send(page, 'And then?');
  await page.getByRole('button', { name: 'Withdraw' }).waitFor();
  await page.getByRole('textbox').fill('/new-project');
  await page.keyboard.press('Enter');
  await page.locator('#new-project-name').fill('Maze');
  await page.keyboard.press('Enter');
  await page.getByText('The project changed, so the waiting message was not sent.').waitFor();
  expect(await page.getByText('And then?').count()).toBe(0);

  await page.locator('#active-project').click();
  await page.getByRole('button', { name: 'Switch project' }).click();
  await page.getByRole('button', { name: /^Free studio/ }).click();
  await page.locator('.conversation').getByText('Working on it').waitFor();
  expect(await page.getByRole('textbox').inputValue()).toBe('And then?');
});
