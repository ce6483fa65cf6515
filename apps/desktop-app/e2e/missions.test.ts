import { readdirSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { LearningState } from '@zolt/agent-runtime/protocol/learning';
import type { ActiveProject } from '@zolt/agent-runtime/sync/records';
import { PROJECT_PACKS } from '@zolt/curriculum/projects';
import { afterEach, expect, test } from 'vitest';
import { send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

const ask = <T>(method: string, ...args: unknown[]) =>
  app.page.evaluate<T>(`zolt.${method}(...${JSON.stringify(args)})`);
const runningMission = () => ask<{ missionRunId: string } | null>('learningGetActive');
const button = (name: string) => app.page.getByRole('button', { name, exact: true }).first();

test('a mission started without the learning service survives a crash and a project switch, and can be completed later', async () => {
  app = await launchApp({ inLobby: true });
  const { services } = app;
  const [pack] = PROJECT_PACKS;
  const [mission] = pack?.missions ?? [];
  await button('Start').waitFor();
  services.disturb(({ path }) => (path.startsWith('/v2/learning/') ? 'lost' : undefined));
  await button('Start').click();
  await send(app.page, `write index.html: <h1>${'A game. '.repeat(50)}</h1>`); // needs no approval in this mission
  await waitForTurnEnd(app.page);
  const folder = await waitForProjectFolder(app.page);
  expect(await ask('learningCompleteMission')).toMatchObject({ status: 'assess_unavailable' });
  const started = await runningMission();
  expect(started).toMatchObject({ spec: { id: mission?.id } });
  await app.kill();

  services.disturb(() => undefined);
  app = await launchApp({ after: app, inLobby: true });
  await button('Resume').waitFor();
  expect(await runningMission()).toEqual(started);
  const { projectId } = await ask<ActiveProject>('getActiveSyncProject');
  await ask('setActiveSyncProject', null);
  expect(await runningMission()).toBeNull();
  expect(await ask('learningFindPackFolder', pack?.id)).toMatchObject({
    status: 'elsewhere',
    project: { folderPath: folder },
  });
  await ask('setActiveSyncProject', projectId);
  expect(await runningMission()).toEqual(started);

  await app.page.reload();
  await app.page.setViewportSize({ width: 1400, height: 800 }); // room for the game beside the chat
  await button('Resume').click();
  await send(app.page, `write index.html: <h1>${'A better game. '.repeat(50)}</h1>`);
  await app.page.locator('html > section > iframe').waitFor();
  await waitForTurnEnd(app.page);
  services.requests.length = 0;
  expect(await ask('learningCompleteMission')).toMatchObject({ evidence: [expect.anything()] });
  const reports = services.requests.filter(({ path }) => path === '/v2/learning/validator-runs');
  expect(reports).toMatchObject([{ body: { runs: { length: 2 * (mission?.validators.length ?? 0) } } }]);
  expect(await ask('learningWorldCovers')).toHaveProperty(pack?.id ?? '');
  const state = await ask<LearningState>('learningGetState');
  expect(state.completedMissionIds).toEqual([mission?.id]);
  expect(state.capabilities).toContainEqual(
    expect.objectContaining({ capabilityId: 'workflow.prompt', xp: 40 }),
  );
});

test('a mission whose folder was deleted says so, and resumes with the files from the cloud', async () => {
  app = await launchApp({ inLobby: true, env: { ZOLT_SYNC_QUIET_MS: '200' } });
  const { page, services } = app;
  await button('Start').click();
  await send(page, 'write index.html: <h1>My game</h1>');
  await waitForTurnEnd(page);
  const folder = await waitForProjectFolder(page);
  const started = await runningMission();
  const [project] = services.platform.projectsOf(services.accounts.newcomer);
  await expect.poll(() => project && services.platform.filesOf(project)).toHaveProperty(['index.html']);

  renameSync(folder, join(app.home, 'trash')); // atomic, because the app may be saving its sync state in this folder
  const card = page.getByRole('region', { name: 'Current mission' });
  await card.getByText("This project's folder is gone.").waitFor();
  await card.getByRole('button', { name: 'Resume', exact: true }).click();
  await page
    .locator('#learning-toast', { hasText: 'your work was brought back from the cloud.' })
    .waitFor({ state: 'attached' });
  await card.getByRole('button', { name: 'Run checks', exact: true }).waitFor();
  expect(readdirSync(folder)).toContain('index.html');
  expect(readdirSync(dirname(folder))).toEqual(['default', 'minecraft-build']);
  expect(await runningMission()).toEqual(started);
});
