import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { callTool } from '@zolt/local-services/model-reply';
import type { FrameLocator, Page } from 'playwright';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

/** Listens on the port in `PORT`, or on a free one. */
const SERVER = `
require('node:http')
  .createServer((request, response) => response.end('<h1>From the server</h1>'))
  .listen(process.env.PORT ?? 0, '127.0.0.1', function () {
    console.log('Ready on http://127.0.0.1:' + this.address().port);
  });
`;

let app: RunningApp;
let page: Page;
let project: string;
/** The project's page, in an iframe on top of the window's own page. */
let preview: FrameLocator;

beforeEach(async () => {
  app = await launchApp();
  page = app.page;
  await page.setViewportSize({ width: 1400, height: 800 });
  project = await waitForProjectFolder(page);
  preview = page.frameLocator('html > section > iframe');
});
afterEach(() => app.stop());

it('shows the page that the agent writes beside the chat, and updates it after every change', async () => {
  await send(page, 'write index.html: <h1>Cats</h1>');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(page);
  await waitForHeading('Cats');
  expect(await page.locator('#input').isVisible()).toBe(true);
  await page.getByRole('button', { name: 'Close panel' }).click();
  await page.getByRole('button', { name: 'See it in my work' }).click();
  await waitForHeading('Cats');
  await writeFile(join(project, 'index.html'), '<h1>Dogs</h1>');
  await waitForHeading('Dogs');

  await choose('Pick from the screen');
  await preview.getByText('Dogs').click();
  await page.locator('#picked-chip', { hasText: 'h1' }).waitFor();

  await writeFile(join(project, 'about me.html'), '<h1>Me</h1>');
  await page.getByRole('tab', { name: 'Files' }).click();
  await page.getByRole('button', { name: 'Open about me.html in preview' }).click();
  await waitForHeading('Me');
  await choose('Back');
  await waitForHeading('Dogs');

  const button = '<button onclick="alert(`Yum`)">Feed</button>';
  await writeFile(join(project, 'pets.html'), `<h1>Fish</h1>${button}`);
  app.services.script(
    [
      callTool('preview_open', { path: 'pets.html' }),
      callTool('preview_click', { selector: 'button' }),
      callTool('preview_screenshot', {}),
    ],
    'It works.',
  );
  await send(page, 'Does it work?');
  await page.getByText('It works.').waitFor();
  await waitForHeading('Fish');
  const results = JSON.stringify(app.services.modelRequests().at(-1)?.messages);
  expect(results).toMatch(/pets\.html 를 열었습니다.*button .*Yum.* 를 클릭했습니다.*image\/png/);

  const change = { file_path: 'pets.html', old_string: '<h1>Fish', new_string: '<h1 class="new">Birds' };
  app.services.script(
    [callTool('workspace_edit', { ...change, title: 'Birds', summary: 'In place of the fish.' })],
    [callTool('preview_click', { selector: 'h1' })],
    'It still works.',
  );
  await send(page, 'Now birds');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await page.getByText('It still works.').waitFor();
  const clicked = JSON.stringify(app.services.modelRequests().at(-1)?.messages.at(-1));
  expect(clicked).toContain('h1.new 를 클릭했습니다'); // the click reached the new page, not the old one
});

it('reloads a page despite text that only the agent has typed, but tells the agent when it keeps the student’s', async () => {
  const warning = 'onbeforeunload = () => note.value ? "unsaved" : undefined';
  await writeFile(join(project, 'index.html'), `<h1>One</h1><input id="note"><script>${warning}</script>`);
  await waitForHeading('One');
  app.services.script([callTool('preview_type', { selector: '#note', text: 'test' })], 'I have tried it.');
  await send(page, 'Try it');
  await waitForTurnEnd(page);
  expect(await preview.locator('#note').inputValue()).toBe('test');
  expect(await agentReplaces('One', 'Two')).not.toContain('새로 고치지 않았습니다');
  await waitForHeading('Two');
  expect(await preview.locator('#note').inputValue()).toBe('');

  await preview.locator('#note').click();
  await page.keyboard.type('Dear diary');
  expect(await agentReplaces('Two', 'Three')).toContain('새로 고치지 않았습니다');
  expect(await preview.locator('#note').inputValue()).toBe('Dear diary');
  await page.getByRole('button', { name: 'Refresh' }).click(); // Playwright confirms that the text may be lost
  await waitForHeading('Three');
});

it('asks before the window closes if the page has unsaved text, and keeps the text if the student cancels', async () => {
  const warning = 'onbeforeunload = () => note.value ? "unsaved" : undefined';
  await writeFile(join(project, 'index.html'), `<h1>Diary</h1><input id="note"><script>${warning}</script>`);
  await waitForHeading('Diary');
  await preview.locator('#note').click();
  await page.keyboard.type('Dear diary');
  for (const answer of ['dismiss', 'accept'] as const) {
    expect(await preview.locator('#note').inputValue()).toBe('Dear diary');
    const asked = page.waitForEvent('dialog');
    await page.close({ runBeforeUnload: true });
    await (await asked)[answer]();
  }
  await page.waitForEvent('close');
});

it('keeps showing a website that the agent has opened until the student refreshes the preview', async () => {
  const web = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end('<h1>News</h1>');
  }).listen(0, '127.0.0.1');
  await once(web, 'listening');
  const url = `http://127.0.0.1:${(web.address() as AddressInfo).port}/`;
  await writeFile(join(project, 'index.html'), '<h1>Cats</h1>');
  await waitForHeading('Cats');
  app.services.script([callTool('browser_open', { url })], 'There it is.');
  await send(page, 'What is new?');
  await page.getByText('There it is.').waitFor();
  await waitForHeading('News');
  await page.getByRole('button', { name: 'Refresh' }).click();
  await waitForHeading('Cats');
  web.close();
});

it('shows the project’s dev server, and later the server that the agent has started', async () => {
  await writeFile(join(project, 'server.js'), SERVER);
  await writeFile(join(project, 'index.html'), '<h1>Blank without its server</h1>');
  const scripts = { dev: 'node server.js' };
  const manifest = JSON.stringify({ scripts, devDependencies: { vite: '8' } });
  await writeFile(join(project, 'package.json'), manifest);
  await page.locator('#pane-toggle[aria-pressed="false"]').click();
  await page.getByRole('button', { name: 'Start dev server' }).click();
  await waitForHeading('From the server');
  for (const content of [manifest, JSON.stringify({ scripts })]) {
    await writeFile(join(project, 'package.json'), content); // with and without Vite
    await agentClicksIn('preview_open', { path: 'index.html' });
    await waitForHeading('From the server');
  }
  await page.getByRole('button', { name: 'Close panel' }).click();

  await send(page, 'serve node server.js');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(page);
  const pill = page.getByRole('button', { name: /^127\.0\.0\.1:/ });
  const [, port] = (await pill.textContent())?.split(':') ?? [];
  await pill.click();
  await waitForHeading('From the server');
  await agentClicksIn('browser_open', { url: `http://localhost:${port}/` });
  await choose('Stop server');
  await page.locator('#preview-pill').waitFor({ state: 'hidden' });
});

async function agentClicksIn(opening: string, input: object): Promise<void> {
  app.services.script(
    [callTool(opening, input), callTool('preview_click', { selector: 'h1' })],
    'I am done.',
  );
  await send(page, 'Does it work?');
  await waitForTurnEnd(page);
  expect(JSON.stringify(app.services.modelRequests().at(-1)?.messages.at(-1))).toContain(
    'h1 를 클릭했습니다',
  );
}

/** Returns what the agent sees right after the change. */
async function agentReplaces(old_string: string, new_string: string): Promise<string> {
  const change = { file_path: 'index.html', old_string, new_string, title: 'Heading', summary: 'It is new.' };
  app.services.script([callTool('workspace_edit', change), callTool('preview_screenshot', {})], 'I am done.');
  await send(page, 'Change the heading');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await waitForTurnEnd(page);
  return JSON.stringify(app.services.modelRequests().at(-1)?.messages.at(-1));
}

async function waitForHeading(heading: string): Promise<void> {
  await preview.getByRole('heading', { name: heading }).waitFor();
  await page.locator('html > section > iframe').waitFor(); // the iframe itself has to be visible, too
}

async function choose(item: string): Promise<void> {
  await page.locator('#pane-more').click();
  await page.getByRole(/^Pick/.test(item) ? 'menuitemcheckbox' : 'menuitem', { name: item }).click();
}
