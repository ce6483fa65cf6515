import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished, vi } from 'vitest';
import { attachPerson, openTestWindow } from '../../testing/test-window';

const AWAY = 'https://example.com/';

it('distinguishes navigation after a click by the user from navigation by scripts', async () => {
  const server = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end(`<a href="${AWAY}">away</a>`);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const opened = await openTestWindow({ html: '', debuggingPort: '0' });
  onTestFinished(async () => {
    await opened.close();
    server.close();
  });
  const person = await attachPerson(opened);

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
  await person.frameLocator('iframe').getByText('away').press('a'); // a key is not a click
  await click();
  await expect.poll(() => moves.splice(0)).toEqual([[AWAY, false]]);
  await person.frameLocator('iframe').getByText('away').click();
  await expect.poll(() => moves.splice(0)).toEqual([[AWAY, true]]);
  await click();
  await expect.poll(() => moves.splice(0)).toEqual([[AWAY, true]]);

  const later = performance.now() + 5_000;
  vi.spyOn(performance, 'now').mockReturnValue(later);
  onTestFinished(() => void vi.restoreAllMocks());
  await click();
  await expect.poll(() => moves.splice(0)).toEqual([[AWAY, false]]);
});
