import { once } from 'node:events';
import { readdir, writeFile } from 'node:fs/promises';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest';
import { projectOf } from './chat';
import { attachToWindow, findFreePort, launchApp, type RunningApp } from './launch';

const TROUBLES = {
  asks: 'setInterval(() => alert("again"), 16);',
  loops: 'for (;;);',
  opens: 'for (;;) open("/");',
};

const DOWNLOAD = 'intruder.txt';

/** Tries what it can, and shows what came of it. */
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
  project = await projectOf(app.page);
  await app.page.locator('#title-bar-sidebar-toggle').click(); // makes room for the pane
  await expect.poll(app.output).toContain('office server on');
});
afterEach(() => app.stop());

const savePage = (html: string) => writeFile(join(project, 'index.html'), html);

it('lets a page of the project neither to the window, the files and the ports of the app nor outside', async () => {
  const { page, home } = app;
  await savePage(INTRUDER(officePort));
  const outcomes = page.frameLocator('html > section > iframe').locator('output:not(:empty)');
  expect((await outcomes.innerText()).split(',')).toEqual([
    ...['SecurityError', 'SecurityError', 'null', 'undefined'],
    ...['TypeError', '', 'TypeError', 'TypeError', 'Method Not Allowed'],
  ]);
  const previewPort = await page.frames().at(-1)?.evaluate('location.port');
  for (const port of [officePort, Number(previewPort)]) expect(await askUnderForeignName(port)).toBe(403);
  expect((await readdir(home, { recursive: true })).join()).not.toContain(DOWNLOAD);
});

it('stays smooth beside a page that gives no peace, and shows the next one', async () => {
  // A page that is stuck cannot be asked, so pages report here when they begin.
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

  for (const [name, script] of Object.entries(TROUBLES)) {
    await show(name, script);
    await expect.poll(type).toBe('안녕 hello'); // a question takes the keys, but not for long
    // The test has answered the questions. While it is attached, no page follows one that has broken down.
    await app.page.context().browser()?.close();
    await show(`after-${name}`);
  }
  const { page } = await attachToWindow(app.debuggingPort, () => true);
  await page.close();
});

/** As a page can whose own name has been pointed at this computer. */
function askUnderForeignName(port: number): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const request = get({ port, headers: { host: 'evil.example' } }, (response) => {
      response.resume();
      resolve(response.statusCode);
    });
    request.on('error', reject);
  });
}
