import type { LearningState } from '@zolt/agent-runtime/protocol/learning';
import type { OpenedProject } from '@zolt/agent-runtime/sync/records';
import { PROJECT_PACKS } from '@zolt/curriculum/projects';
import { afterEach, expect, test } from 'vitest';
import { projectOf, send, turnEnds } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

const ask = <T>(call: string) => app.page.evaluate<T>(`zolt.${call}`);
const runningMission = () => ask<{ missionRunId: string } | null>('learningGetActive()');

test('a mission begun without the learning service outlives a kill, sleeps elsewhere, and is completed later', async () => {
  app = await launchApp();
  await projectOf(app.page);
  const { services } = app;
  services.disturb(({ path }) => (path.startsWith('/v2/learning/') ? 'lost' : undefined));
  const [pack] = PROJECT_PACKS;
  const [mission] = pack?.missions ?? [];
  const project = await ask<OpenedProject>(`createSyncProject({ name: 'My game', slug: 'my-game' })`);
  await ask(`learningProvisionTemplate(${JSON.stringify(pack?.templateId)})`);
  const started = await ask<object>(
    `learningStartMission(${JSON.stringify(mission)}, undefined, ${JSON.stringify(pack?.id)}, false)`,
  );
  await send(app.page, `write index.html: <h1>${'A game. '.repeat(50)}</h1>`); // asks nobody in this mission
  await turnEnds(app.page);
  expect(await ask('learningCompleteMission()')).toMatchObject({ status: 'assess_unavailable' });
  await app.kill();

  services.disturb(() => undefined);
  app = await launchApp({ after: app });
  expect(await projectOf(app.page)).toBe(project.folderPath);
  expect(await runningMission()).toMatchObject(started);
  await ask('setActiveSyncProject(null)');
  expect(await runningMission()).toBeNull();
  const packFolder = await ask(`learningFindPackFolder(${JSON.stringify(pack?.id)})`);
  expect(packFolder).toMatchObject({ status: 'elsewhere', project });
  await ask(`setActiveSyncProject(${JSON.stringify(project.projectId)})`);
  expect(await runningMission()).toMatchObject(started);

  await app.page.reload(); // it shows the folder before
  await app.page.setViewportSize({ width: 1400, height: 800 });
  await send(app.page, `write index.html: <h1>${'A better game. '.repeat(50)}</h1>`);
  await app.page.locator('html > iframe').waitFor();
  await turnEnds(app.page);
  services.requests.length = 0;
  expect(await ask('learningCompleteMission()')).toMatchObject({ evidence: [expect.anything()] });
  const reports = services.requests.filter(({ path }) => path === '/v2/learning/validator-runs');
  expect(reports).toMatchObject([{ body: { runs: { length: 2 * (mission?.validators.length ?? 0) } } }]);
  expect(await ask('learningWorldCovers()')).toHaveProperty(pack?.id ?? '');
  const state = await ask<LearningState>('learningGetState()');
  expect(state.completedMissionIds).toEqual([mission?.id]);
  expect(state.capabilities).toContainEqual(
    expect.objectContaining({ capabilityId: 'workflow.prompt', xp: 40 }),
  );
});
