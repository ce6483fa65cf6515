/*
 * Tests the mission runtime together with the store that keeps runs on disk. The runtime tests use
 * a fixed run id and collect every save in `saved`, so they can check both the state and when it
 * is persisted. The store tests work in a temporary folder and open a second store on the same
 * file to imitate a restart.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LearningAutonomyLevel } from '@zolt/agent-protocol/course/capabilities';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, it, test } from 'vitest';
import { sampleMission } from '../testing/sample-mission';
import {
  type ActiveMission,
  createMissionRuntime,
  missionAutoApproval,
  persistingMissionRuntime,
} from './mission-runtime';
import { initMissionStore } from './mission-store';

let folder: string;
let saved: (ActiveMission | null)[];
beforeEach(() => {
  installNodeRunnerPlatform();
  folder = mkdtempSync(join(tmpdir(), 'zolt-missions-'));
  saved = [];
});
afterEach(() => rmSync(folder, { recursive: true }));

const createRuntime = () =>
  persistingMissionRuntime(
    createMissionRuntime(() => 'mrun_1'),
    (run) => saved.push(run),
  );

it('runs one mission at a time, in one conversation', () => {
  const runtime = createRuntime();
  expect(() => runtime.start({ ...sampleMission, targets: [] })).toThrow('invalid_mission_spec');
  runtime.start(sampleMission, null, 'minecraft-build');
  expect(() => runtime.start(sampleMission)).toThrow('mission_already_active:make-a-page');
  // The second call fails because the run already has a conversation; binding never replaces one.
  expect([runtime.bindConversation('c1'), runtime.bindConversation('c2')]).toEqual([true, false]);
  expect(runtime.learningContext()).toMatchObject({
    missionRunId: 'mrun_1',
    scaffoldLevel: 'S2',
    autonomyLevel: 'A3',
  });
  // One save comes from the start and one from the successful binding. The two rejected starts
  // throw before saving, and the refused binding changes nothing.
  expect(saved.map((run) => run?.conversationId)).toEqual([null, 'c1']);
  runtime.end();
  expect([runtime.active(), saved.at(-1), runtime.guidance('en')]).toEqual([null, null, undefined]);
});

it('exceeds the mission’s maximum of help only for a student who starts it early', () => {
  const runtime = createRuntime();
  runtime.start(sampleMission);
  const level = () => [runtime.active()?.scaffoldLevel, runtime.active()?.scaffoldReason];
  runtime.setScaffoldLevel('S3', 'user');
  // The sample's maximum is S2, so S3 is ignored and the reason stays "author" as well.
  expect(level()).toEqual(['S2', 'author']);
  runtime.setScaffoldLevel('S1', 'user');
  expect(level()).toEqual(['S1', 'user']);
  runtime.raiseScaffoldForChallenge('S4');
  // Raising never lowers: S1 ranks below the S4 just reached, so the call has no effect.
  runtime.raiseScaffoldForChallenge('S1');
  expect(level()).toEqual(['S4', 'orchestrator']);
});

// A2 has no set of approved tools at all. `terminal_run` needs both A4 and an active sandbox, so
// each condition is tested alone.
test.each<[LearningAutonomyLevel, string, boolean, boolean]>([
  ['A2', 'workspace_write', true, false],
  ['A3', 'workspace_write', false, true],
  ['A3', 'terminal_run', true, false],
  ['A4', 'terminal_run', true, true],
  ['A4', 'terminal_run', false, false],
  ['A4', 'generate_image', true, false],
])('at %s, %s (sandbox active: %s) is approved: %s', (autonomy, tool, sandboxActive, isApproved) => {
  expect(missionAutoApproval(autonomy, tool, sandboxActive) !== null).toBe(isApproved);
});

it('continues a folder’s mission after a restart, unless the folder belongs to another pack by now', () => {
  const runtime = createRuntime();
  const run = runtime.start(sampleMission, null, 'minecraft-build');
  const project = join(folder, 'project');
  mkdirSync(project);
  const store = initMissionStore(folder);
  store.writeMission(project, run);
  store.writeMission('/other', run);
  // Null removes the entry, which is why the reopened store finds nothing for this folder.
  store.writeMission('/other', null);

  // A store caches the file after its first read, so just a new one proves that the run reached
  // the disk.
  const later = initMissionStore(folder);
  expect([later.missionForFolder(project), later.readMission('/other')]).toEqual([run, null]);
  writeFileSync(join(project, '.zolt-template'), ' neon-breakout\n');
  // The run is held back but not deleted: `readMission` still returns it.
  expect([later.missionForFolder(project), later.readMission(project)]).toEqual([null, run]);
});

it('drops damaged runs, which would fail every turn of their folder', () => {
  const file = join(folder, 'zolt-missions.json');
  const run = createRuntime().start(sampleMission);
  // The first spec lacks its lists and scaffold, and the second has a target that is no record.
  // The third has a wrong title, which the store does not check, so that run is kept.
  const byFolder = {
    '/a': { ...run, spec: { id: 'x' } },
    '/n': { ...run, spec: { ...sampleMission, targets: [null] } },
    '/b': { ...run, spec: { ...sampleMission, title: 5 } },
  };
  writeFileSync(file, JSON.stringify({ version: 1, byFolder }));
  const store = initMissionStore(folder);
  const kept = ['/a', '/n', '/b'].map((folder) => store.readMission(folder)?.missionRunId);
  expect(kept).toEqual([undefined, undefined, 'mrun_1']);

  writeFileSync(file, 'no JSON');
  // Unreadable content counts as an empty store, and the next write replaces it with a valid file.
  const empty = initMissionStore(folder);
  expect(empty.readMission('/b')).toBeNull();
  empty.writeMission('/c', run);
  expect(Object.keys(JSON.parse(readFileSync(file, 'utf8')).byFolder)).toEqual(['/c']);
});
