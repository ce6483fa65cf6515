import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openTestWindow } from '../../testing/test-window';

const AWAY = 'https://example.com/';

it('tells what a page does after a click of the person from what scripts make it do', async () => {
  const server = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end(`<a href="${AWAY}">away</a>`);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const opened = await openTestWindow({ html: '', debuggingPort: '0' });
  const port = Number.parseInt(await readFile(join(opened.folder, 'profile/DevToolsActivePort'), 'utf8'), 10);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  onTestFinished(async () => {
    await browser.close();
    await opened.close();
    server.close();
  });

  const moves: [url: string, byPerson: boolean][] = [];
  const view = opened.window.createView({
    mayNavigate(...move) {
      moves.push(move);
      return false;
    },
  });
  view.setBounds({ x: 0, y: 0, width: 400, height: 300 });
  view.setVisible(true);
  await view.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  const click = () => view.run('document.links[0].click()');
  await click();
  await expect.poll(() => moves.splice(0)).toEqual([[AWAY, false]]);
  await browser.contexts()[0]?.pages()[0]?.frameLocator('iframe').getByText('away').click();
  await expect.poll(() => moves.splice(0)).toEqual([[AWAY, true]]);
  await click();
  await expect.poll(() => moves.splice(0)).toEqual([[AWAY, true]]);

  const later = performance.now() + 5_000;
  vi.spyOn(performance, 'now').mockReturnValue(later);
  onTestFinished(() => void vi.restoreAllMocks());
  await click();
  await expect.poll(() => moves.splice(0)).toEqual([[AWAY, false]]);
});
