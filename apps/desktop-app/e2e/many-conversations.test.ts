import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ConversationRow, HydratedHistoryPayload } from '@zolt/agent-runtime/protocol/chat';
import type { Page } from 'playwright';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
let page: Page;
let project: string;

async function start(after?: RunningApp, token?: string): Promise<void> {
  app = await launchApp({ ...(after && { after }), ...(token && { env: { ZOLT_TOKEN: token } }) });
  page = app.page;
  project = await waitForProjectFolder(page);
}

beforeEach(() => start());
afterEach(() => app.stop());

it('keeps three conversations apart while one of them waits for approval', async () => {
  await send(page, 'write plan.txt: Build a game');
  await page.getByRole('button', { name: 'Allow', exact: true }).waitFor();
  const waitingId = await idOnScreen();

  await callAndReload('zolt.newConversation()');
  await send(page, 'What can you do?');
  await page.getByText('practice agent').waitFor();
  await waitForTurnEnd(page);
  const greeting = await idOnScreen();

  await callAndReload('zolt.newConversation()');
  await send(page, 'list');
  await waitForTurnEnd(page);
  expect(await page.getByRole('button', { name: 'Allow', exact: true }).count()).toBe(0);
  expect(await list()).toMatchObject([
    { title: 'list' },
    { clientId: greeting, title: 'What can you do?' },
    { clientId: waitingId, title: 'write plan.txt: Build a game', running: true, awaiting: true },
  ]);

  await callAndReload(`zolt.switchConversation('${greeting}')`);
  await page.locator('.conversation').getByText('What can you do?').waitFor();
  await callAndReload(`zolt.switchConversation('${waitingId}')`);
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await page.getByText('I wrote the file').waitFor();
  expect(existsSync(join(project, 'plan.txt'))).toBe(true);
  await waitForTurnEnd(page);
  expect((await list()).some(({ running, awaiting }) => running || awaiting)).toBe(false);
});

it('restores every conversation if the app was closed while they were working', async () => {
  await send(page, 'write plan.txt: Build a game');
  await page.getByRole('button', { name: 'Allow', exact: true }).waitFor();
  const waitingId = await idOnScreen();
  await callAndReload('zolt.newConversation()');
  await send(page, 'run echo yes > started; sleep 60');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await expect.poll(() => existsSync(join(project, 'started'))).toBe(true);
  const running = await idOnScreen();
  await app.quit();

  await start(app);
  expect(await idOnScreen()).toBe(running);
  await page.locator('.conversation').getByText('run echo yes > started; sleep 60').waitFor();
  await send(page, 'list');
  await page.getByText('I looked through your project').waitFor();
  await waitForTurnEnd(page);

  await list();
  await callAndReload(`zolt.switchConversation('${waitingId}')`);
  await page.locator('.conversation').getByText('write plan.txt: Build a game').waitFor();
  expect(await page.getByRole('button', { name: 'Allow', exact: true }).count()).toBe(0);
  expect(existsSync(join(project, 'plan.txt'))).toBe(false);
});

it('hides one account’s conversations from another, and shows them to their owner again', async () => {
  await send(page, 'write diary.txt: for me alone');
  await page.getByRole('button', { name: 'Always allow', exact: true }).click();
  await page.getByText('I wrote the file').waitFor();
  await waitForTurnEnd(page);
  const [owner, ownProject] = [app.services.token, project];
  await app.quit();

  const [guestToken = ''] = app.services.accounts.add('Guest').tokens;
  await start(app, guestToken);
  expect([await list(), project === ownProject]).toEqual([[], false]);
  await send(page, 'write diary.txt: of the guest');
  await page.getByRole('button', { name: 'Deny', exact: true }).click();
  expect(await page.getByText('for me alone').count()).toBe(0);
  await waitForTurnEnd(page);
  await app.quit();

  await start(app, owner);
  await page.getByText('for me alone').first().waitFor();
  expect(await list()).toMatchObject([{ title: 'write diary.txt: for me alone' }]);
});

/** Calls the app's API directly, then reloads the page so that it shows the result. */
async function callAndReload(call: string): Promise<void> {
  await page.evaluate(call);
  await page.reload();
}

async function idOnScreen(): Promise<string> {
  return (await page.evaluate<HydratedHistoryPayload>('zolt.getHydratedHistory()')).conversationId;
}

function list(): Promise<ConversationRow[]> {
  return page.evaluate('zolt.listConversations()');
}

it('lists only the conversations that were started in the current folder', async () => {
  await send(page, 'list');
  await waitForTurnEnd(page);
  const free = await idOnScreen();
  await callAndReload(`zolt.createSyncProject({ name: 'Game', slug: 'game' })`);
  expect(await waitForProjectFolder(page)).toMatch(/game$/);
  await send(page, 'write plan.txt: Build a game');
  await page.getByRole('button', { name: 'Allow', exact: true }).waitFor();
  expect(await list()).toMatchObject([{ title: 'write plan.txt: Build a game', awaiting: true }]);

  await callAndReload('zolt.setActiveSyncProject(null)');
  expect([await idOnScreen(), (await list()).map(({ clientId }) => clientId)]).toEqual([free, [free]]);
  await page.getByText('I looked through your project').waitFor();
});

it('deletes the conversation on screen for good, even while it runs a command', async () => {
  await send(page, 'run echo yes > started; sleep 60');
  await page.getByRole('button', { name: 'Allow', exact: true }).click();
  await expect.poll(() => existsSync(join(project, 'started'))).toBe(true);
  const [row] = await list();
  const deleting = page.evaluate(`zolt.deleteConversation('${row?.clientId}')`);
  await page.getByText("This can't be undone").waitFor();
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  expect(await deleting).toMatchObject({ status: 'deleted', history: { messages: [] } });
  await page.reload();
  await page.getByRole('heading', { name: 'What should we build?' }).waitFor();

  await app.quit();
  await start(app);
  await page.getByRole('heading', { name: 'What should we build?' }).waitFor();
  expect(await list()).toEqual([]);
});
