import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { openTestWindow } from './testing/test-window';

/** Stores data in four kinds of browser storage. Returns how many of the four held data before, and how many do now. */
const STORE_DATA = `(async () => {
  const names = async () => [
    localStorage.getItem('word'),
    document.cookie,
    ...(await indexedDB.databases()).map(({ name }) => name),
    ...(await caches.keys()),
  ].filter(Boolean);
  const found = await names();
  localStorage.setItem('word', 'word');
  document.cookie = 'word=word; max-age=1000; SameSite=None; Secure; Partitioned';
  await new Promise((resolve) => { indexedDB.open('word').onsuccess = resolve; });
  await caches.open('word');
  return [found.length, (await names()).length];
})()`;

it('clears the data of pages when the user changes, except at origins to keep, and only cookies while the user is unknown', async () => {
  const server = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end('<!doctype html>');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const opened = await openTestWindow({
    html: '',
    bridgeScript: `localStorage.word = 'own';
      bridge.on('ask', () => bridge.send('answer', localStorage.word))`,
  });
  onTestFinished(async () => {
    await opened.close();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const view = opened.window.createView();
  async function visit(): Promise<unknown[]> {
    const outcomes: unknown[] = [];
    for (const host of ['127.0.0.1', 'news.localhost']) {
      await view.load(`http://${host}:${port}/`);
      outcomes.push(await view.run(STORE_DATA));
    }
    return outcomes;
  }

  await opened.window.setPerson('mina');
  expect(await visit()).toEqual([
    [0, 4],
    [0, 4],
  ]);
  await opened.window.setPerson('mina');
  expect(await visit()).toEqual([
    [4, 4],
    [4, 4],
  ]);
  await opened.window.setPerson(null);
  expect(await visit()).toEqual([
    [3, 4],
    [3, 4],
  ]);
  await opened.window.setPerson('ben', (origin) => origin === `http://localhost:${port}`);
  expect(await visit()).toEqual([
    [3, 4],
    [0, 4],
  ]);
  await opened.window.setPerson('mina');
  expect(await visit()).toEqual([
    [0, 4],
    [0, 4],
  ]);
  const answer = new Promise((resolve) => opened.router.ipc.on('answer', (_window, word) => resolve(word)));
  opened.window.send('ask');
  expect(await answer).toBe('own');
});
