import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, expect, it } from 'vitest';
import { createGate, send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { findFreePort, launchApp, type RunningApp } from './launch';

const PAGE = 'https://office.example';

/** Fields that this test reads from the responses. Each response has only some of them. */
interface Answer {
  host: string;
  token: string;
  project: { name: string };
  history: { messages: unknown[] };
}

let app: RunningApp;
afterEach(() => app.stop());

it('lets a paired web page use the same agent as the window, even while the app is closed', async () => {
  const services = await startLocalServices({ firstProject: 'Cat cafe' });
  const port = await findFreePort();
  const env = { ZOLT_OFFICE_PORT: `${port}`, ZOLT_OFFICE_ORIGINS: PAGE };
  app = await launchApp({ services, env });
  const { page } = app;
  await writeFile(join(await waitForProjectFolder(page), 'cats.txt'), 'meow');
  const call = async (path: string, init: RequestInit = {}): Promise<Answer> => {
    const headers = { authorization: `Bearer ${token}`, origin: PAGE, ...init.headers };
    return (await fetch(`http://127.0.0.1:${port}${path}`, { ...init, headers })).json() as Promise<Answer>;
  };
  const tell = (path: string, body: object) => call(path, { method: 'POST', body: JSON.stringify(body) });
  const health = () => call('/health').catch(() => undefined);
  const host = async () => (await health())?.host;
  let token = '';
  await expect.poll(host).toBe('app');

  const pairing = call('/pair', { method: 'POST' });
  await page.getByRole('checkbox').check();
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  ({ token } = await pairing);
  expect(await call('/file?path=cats.txt')).toMatchObject({ content: 'meow' });
  await tell('/chat', { text: 'list' });
  await page.getByText('I looked through your project').waitFor();
  await waitForTurnEnd(page);
  await tell('/conversations/new', {});
  await page.getByRole('heading', { name: 'What should we build?' }).waitFor();

  const signIn = createGate();
  services.disturb(({ path }) => (path === '/v2/me' ? signIn.opened : undefined));
  await app.quit();
  // The daemon accepts requests even before it has signed in, so that an app that starts now can find it.
  await expect.poll(health).toMatchObject({ host: 'daemon', ready: false });
  signIn.open();
  const { history, project } = await call('/history');
  expect([project.name, history.messages]).toEqual(['Cat cafe', []]);
  await tell('/chat', { text: 'list' });
  await expect.poll(async () => (await call('/history')).history.messages.length).toBeGreaterThan(1);
  // Without a window, the agent gets no `ask_choice` tool, because the student could not answer.
  const tools = services.modelRequests().map((request) => request.tools.map(({ name }) => name));
  expect([tools[0], tools.at(-1)].map((names) => names?.includes('ask_choice'))).toEqual([true, false]);

  app = await launchApp({ after: app, env });
  await app.page.getByText('I looked through your project').waitFor();
  await expect.poll(host).toBe('app');
  await app.page.evaluate('zolt.setOpenAtLogin(false)');
  await send(app.page, 'list');
  await waitForTurnEnd(app.page);
});
