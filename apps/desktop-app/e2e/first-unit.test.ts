import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { MISSION_ARCHIVES, MISSION_PROMPTS, PROJECT_PACKS } from '@zolt/curriculum/projects';
import { afterEach, expect, test } from 'vitest';
import { readFrom, send, waitForProjectFolder, waitForTurnEnd } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

const ask = <T>(method: string, ...args: unknown[]) =>
  app.page.evaluate<T>(`zolt.${method}(...${JSON.stringify(args)})`);

test('the practice agent takes a new student through the first four missions', async () => {
  app = await launchApp();
  await app.page.setViewportSize({ width: 1400, height: 800 }); // room for the game beside the chat
  await waitForProjectFolder(app.page);
  const [pack] = PROJECT_PACKS;
  const missions = pack?.missions.slice(0, 4) as [MissionSpec, MissionSpec, MissionSpec, MissionSpec];
  const { folderPath } = await ask<{ folderPath: string }>('createSyncProject', {
    name: 'Blocks',
    slug: 'blocks',
  });
  await ask('learningProvisionTemplate', pack?.templateId);
  const game = () => readFile(join(folderPath, 'index.html'), 'utf8');

  async function begin(mission: MissionSpec): Promise<void> {
    const archive = MISSION_ARCHIVES[mission.id];
    if (archive) await ask('learningArchive', archive.folder, archive.files);
    await ask('learningStartMission', mission, null, pack?.id, false);
  }
  async function say(sentence = ''): Promise<string> {
    await send(app.page, sentence);
    await waitForTurnEnd(app.page);
    return (await readFrom(app.page, sentence)).join('\n');
  }
  const complete = () => ask('learningCompleteMission');
  /** Returns the first message that the mission suggests. */
  const firstSuggestion = ({ id }: MissionSpec) => MISSION_PROMPTS[id]?.chips[0]?.en;

  const [justAsk, whatIsMissing, writeThePrd, checkAndFix] = missions;
  await begin(justAsk);
  await say(firstSuggestion(justAsk));
  const flat = await game();
  await complete();

  await begin(whatIsMissing);
  expect(await say('Make it 3D')).toContain('Write it in the answer box');
  expect(await game()).toBe(flat);
  await ask('learningSaveAnswer', 'wish.md', 'It is flat');
  await complete();

  await begin(writeThePrd);
  await ask('learningSaveAnswer', 'prd.md', 'A 3D block game');
  await say(firstSuggestion(writeThePrd));
  expect(await game()).toContain('mouse');
  await complete();

  await begin(checkAndFix);
  await ask('learningSaveAnswer', 'prd.md', 'A 3D block game\n\nKey 4 gives me wood blocks.');
  expect(await say(firstSuggestion(checkAndFix))).toContain('wood blocks');
  await complete();
  expect(await ask('learningGetState')).toMatchObject({
    completedMissionIds: missions.map(({ id }) => id),
    capabilities: [{ capabilityId: 'workflow.prompt', level: 1 }, { capabilityId: 'evaluation' }],
  });
});
