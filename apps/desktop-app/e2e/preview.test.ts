import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { callTool } from '@zolt/local-services/model-reply';
import type { FrameLocator, Page } from 'playwright';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { projectOf, send, turnEnds } from './chat';
import { launchApp, type RunningApp } from './launch';

/** Takes its port from whoever starts it. */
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
/** The student's page, which lies over the window's own. */
let preview: FrameLocator;

beforeEach(async () => {
  app = await launchApp();
  page = app.page;
  await page.setViewportSize({ width: 1400, height: 800 });
  project = await projectOf(page);
  preview = page.frameLocator('html > section > iframe');
});
afterEach(() => app.stop());

it('shows the page that the agent writes beside the chat, and every change of it', async () => {
  await send(page, 'write index.html: <h1>Cats</h1>');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await turnEnds(page);
  await shows('Cats');
  expect(await page.locator('#input').isVisible()).toBe(true);
  await page.getByRole('button', { name: 'Close panel' }).click();
  await page.getByRole('button', { name: 'See it in my work' }).click();
  await shows('Cats');
  await writeFile(join(project, 'index.html'), '<h1>Dogs</h1>');
  await shows('Dogs');

  await choose('Pick from the screen');
  await preview.getByText('Dogs').click();
  await page.locator('#picked-chip', { hasText: 'h1' }).waitFor();

  await writeFile(join(project, 'about me.html'), '<h1>Me</h1>');
  await page.getByRole('tab', { name: 'Files' }).click();
  await page.getByRole('button', { name: 'Open about me.html in preview' }).click();
  await shows('Me');
  await choose('Back');
  await shows('Dogs');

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
  await shows('Fish');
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
  expect(clicked).toContain('h1.new 를 클릭했습니다'); // and not the page before
});

it('leaves a web page that the agent reads in sight, until the student wants their own back', async () => {
  const web = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end('<h1>News</h1>');
  }).listen(0, '127.0.0.1');
  await once(web, 'listening');
  const url = `http://127.0.0.1:${(web.address() as AddressInfo).port}/`;
  await writeFile(join(project, 'index.html'), '<h1>Cats</h1>');
  await shows('Cats');
  app.services.script([callTool('browser_open', { url })], 'There it is.');
  await send(page, 'What is new?');
  await page.getByText('There it is.').waitFor();
  await shows('News');
  await page.getByRole('button', { name: 'Refresh' }).click();
  await shows('Cats');
  web.close();
});

it('starts the project’s own server, and shows the one that the agent has started', async () => {
  await writeFile(join(project, 'server.js'), SERVER);
  await writeFile(join(project, 'index.html'), '<h1>Blank without its server</h1>');
  const manifest = { scripts: { dev: 'node server.js' }, devDependencies: { vite: '8' } };
  await writeFile(join(project, 'package.json'), JSON.stringify(manifest));
  await page.locator('#pane-toggle[aria-pressed="false"]').click();
  await page.getByRole('button', { name: 'Start dev server' }).click();
  await shows('From the server');
  await agentClicksIn('preview_open', { path: 'index.html' });
  await shows('From the server');
  await page.getByRole('button', { name: 'Close panel' }).click();

  await send(page, 'serve node server.js');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await turnEnds(page);
  const pill = page.getByRole('button', { name: /^127\.0\.0\.1:/ });
  const [, port] = (await pill.textContent())?.split(':') ?? [];
  await pill.click();
  await shows('From the server');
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
  await turnEnds(page);
  expect(JSON.stringify(app.services.modelRequests().at(-1)?.messages.at(-1))).toContain(
    'h1 를 클릭했습니다',
  );
}

async function shows(heading: string): Promise<void> {
  await preview.getByRole('heading', { name: heading }).waitFor();
  await page.locator('html > section > iframe').waitFor(); // it may be hidden with all that is in it
}

async function choose(item: string): Promise<void> {
  await page.locator('#pane-more').click();
  await page.getByRole(/^Pick/.test(item) ? 'menuitemcheckbox' : 'menuitem', { name: item }).click();
}
