import { once } from 'node:events';
import { readdir, writeFile } from 'node:fs/promises';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest';
import { waitForProjectFolder } from './chat';
import { attachToWindow, findFreePort, launchApp, type RunningApp } from './launch';

const BLOCKING_SCRIPTS = {
  asks: 'setInterval(() => alert("again"), 16);',
  loops: 'for (;;);',
  opens: 'for (;;) open("/");',
};

const DOWNLOAD = 'intruder.txt';

/** A page that tries to break out of the preview in several ways, and shows the result of each attempt. */
const INTRUDER = (officePort: number) => `<output></output><script>
  async function attempt(act) {
    try {
      return String(await act());
    } catch (error) {
      return error.name;
    }
  }
  const read = (url, init) => fetch(url, init).then((answer) => answer.text());
  const link = Object.assign(document.createElement('a'), { href: 'data:text/plain,x', download: '${DOWNLOAD}' });
  (async () => {
    const outcomes = [
      await attempt(() => { top.location = 'https://example.com/'; }),
      await attempt(() => top.zolt),
      await attempt(() => open('https://example.com/')),
      await attempt(() => link.click()),
      await attempt(() => read('http://127.0.0.1:${officePort}/health')),
      await attempt(() => read('http://127.0.0.1:${officePort}/step-aside', { method: 'POST', mode: 'no-cors' })),
      await attempt(() => read('http://localhost:24316/index.html')),
      await attempt(() => read('http://localhost:24317/etc/passwd')),
      await attempt(() => read('/index.html', { method: 'PUT', body: 'x' })),
    ];
    document.querySelector('output').textContent = outcomes.join();
  })();
</script>`;

let app: RunningApp;
let project: string;
let officePort: number;
beforeEach(async () => {
  officePort = await findFreePort();
  app = await launchApp({ env: { ZOLT_OFFICE_PORT: `${officePort}` } });
  project = await waitForProjectFolder(app.page);
  await app.page.locator('#title-bar-sidebar-toggle').click(); // closes the sidebar to make room for the preview
  await expect.poll(app.output).toContain('office server on');
});
afterEach(() => app.stop());

const savePage = (html: string) => writeFile(join(project, 'index.html'), html);

it('keeps a page of the project from the app’s window, files and ports, and from leaving the preview', async () => {
  const { page, home } = app;
  await savePage(INTRUDER(officePort));
  const outcomes = page.frameLocator('html > section > iframe').locator('output:not(:empty)');
  expect((await outcomes.innerText()).split(',')).toEqual([
    ...['SecurityError', 'SecurityError', 'null', 'undefined'],
    ...['TypeError', '', 'TypeError', 'TypeError', 'Method Not Allowed'],
  ]);
  const previewPort = await page.frames().at(-1)?.evaluate('location.port');
  for (const port of [officePort, Number(previewPort)]) expect(await requestWithForeignHost(port)).toBe(403);
  expect((await readdir(home, { recursive: true })).join()).not.toContain(DOWNLOAD);
});

it('stays responsive beside a page that hangs, and then shows the next page', async () => {
  // The test cannot query a page that hangs, so each page sends a request here when it loads.
  const reports: string[] = [];
  const reporter = createServer(({ url = '' }, response) => {
    reports.push(url);
    response.end();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void reporter.close());
  await once(reporter, 'listening');
  const { port } = reporter.address() as AddressInfo;
  async function show(name: string, script = ''): Promise<void> {
    await savePage(`<script>navigator.sendBeacon('http://127.0.0.1:${port}/${name}'); ${script}</script>`);
    await expect.poll(() => reports).toContain(`/${name}`);
  }

  async function type(): Promise<string> {
    const { page, browser } = await attachToWindow(app.debuggingPort, () => true);
    try {
      const composer = page.getByRole('textbox');
      await composer.fill('');
      await composer.pressSequentially('안녕 hello');
      const typed = await composer.inputValue();
      await page.getByText('This page has stopped working.').waitFor();
      return typed;
    } finally {
      await browser.close();
    }
  }

  for (const [name, script] of Object.entries(BLOCKING_SCRIPTS)) {
    await show(name, script);
    // The first try may fail: an open `alert` swallows keys, and Playwright throws when the app ends the page.
    await expect.poll(type).toBe('안녕 hello');
    // Disconnects Playwright, which closes alerts by itself and can delay the next page by seconds.
    await app.page.context().browser()?.close();
    await show(`after-${name}`);
  }
  const { page } = await attachToWindow(app.debuggingPort, () => true);
  await page.close();
});

/** Sends a foreign `Host` header, as a page could after DNS rebinding. */
function requestWithForeignHost(port: number): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const request = get({ port, headers: { host: 'evil.example' } }, (response) => {
      response.resume();
      resolve(response.statusCode);
    });
    request.on('error', reject);
  });
}
