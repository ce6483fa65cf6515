/*
 * Drives the learning requests of the main process as the page would: a test starts the app on a
 * test computer, sends requests with `ask`, and checks the replies, the files on disk and what the
 * local test services received. `computer` is created anew for each test, so a second
 * `computer.start()` within a test acts as a restart over the same files. Services fail, hang or
 * answer late through `computer.services.disturb`, whose latest callback stays in force until
 * another replaces it. Several tests hold a service request open this way, change the folder,
 * conversation or account meanwhile, and then look at which mission was affected.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { cp } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { CLOUD_V2_STREAM_PATH } from '@zolt/agent-protocol/cloud-stream';
import type { UnlockRule } from '@zolt/agent-protocol/course/capabilities';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import { READ_TIMEOUT_MS, REFRESH_TIMEOUT_MS } from '@zolt/agent-runtime/service-client';
import { Refusal } from '@zolt/local-services/http';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { sampleMission } from './testing/sample-mission';
import { createTestComputer, type RunningMain, type TestComputer } from './testing/start-main';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
  // Missions started with `start` name the pack `game`, so its starter has to exist before the app
  // starts.
  put('templates/game/src/game.js', 'play()');
});
afterEach(() => computer.close());

/**
 * Writes a file below the computer's folder, creating missing parent folders and overwriting an
 * existing file, and returns its full path.
 */
function put(path: string, text: string): string {
  const file = join(computer.folder, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
}
/**
 * By default there is no unlock rule and no permission to replace, so starting a different mission
 * while one is active in the folder is refused.
 */
const start = ({ ask }: RunningMain, spec: MissionSpec = sampleMission, replace = false) =>
  ask('LEARNING_START_MISSION', spec, undefined, 'game', replace);
/**
 * Filters the request list anew at each call, in order of arrival, so it can be polled inside
 * `vi.waitFor`.
 */
const bodiesOf = (path: string) =>
  computer.services.requests.filter((request) => request.path === path).map(({ body }) => body);

/** Overrides one response of the local test services. */
function answerFor(path: string, answer: object): void {
  // Taken before the spy is installed: calling `globalThis.fetch` inside the mock would call the
  // mock again without end.
  const { fetch } = globalThis;
  const services = vi.spyOn(globalThis, 'fetch');
  services.mockImplementation(async (url, init) =>
    String(url).endsWith(path) ? Response.json(answer) : fetch(url, init),
  );
  onTestFinished(() => services.mockRestore());
}

it('takes a student from the starter project to a new level', async () => {
  const app = await computer.start();
  const { ask } = app;
  expect(await ask('LEARNING_PROVISION_TEMPLATE', 'game')).toMatchObject({ files: ['src/game.js'] });
  const { missionRunId } = (await start(app)) as { missionRunId: string };
  computer.services.script('Here you are.');
  await ask('SEND_MESSAGE', { text: 'Make it' });
  const [request] = computer.services.modelRequests();
  expect(request?.learningContext).toMatchObject({
    missionRunId,
    missionId: 'make-a-page',
    autonomyLevel: 'A3',
  });
  expect(JSON.stringify(request?.messages)).toContain('Build at once.');

  // The starter brings only `src/game.js`, so the page check fails until `index.html` is written
  // further down.
  expect(await ask('LEARNING_RUN_VALIDATORS')).toEqual({
    results: [{ validatorId: 'has-page', result: 'fail' }],
  });
  expect(await ask('LEARNING_COMPLETE_MISSION')).toMatchObject({ status: 'checks_failed' });
  const checks = [{ name: 'The page is there', state: 'fail' }];
  // The ninth attempt reaches the service as attempt 5, together with an excerpt of the student's
  // file.
  expect(await ask('LEARNING_HINT', checks, 9)).toMatchObject({
    hint: expect.stringContaining('The page is there'),
  });
  expect(bodiesOf('/v2/learning/hint')).toMatchObject([{ attempt: 5, files: [{ excerpt: 'play()' }] }]);

  // With the page in place, the same request that returned `checks_failed` completes the mission,
  // which then moves from active to completed.
  put('index.html', '<h1>Hi</h1>');
  expect(await ask('LEARNING_COMPLETE_MISSION')).toMatchObject({ evidence: [expect.anything()] });
  expect(await ask('LEARNING_GET_ACTIVE')).toBeNull();
  expect(await ask('LEARNING_GET_STATE')).toMatchObject({ completedMissionIds: ['make-a-page'] });
});

it('pauses a mission while another folder is open, even across restarts', async () => {
  const app = await computer.start();
  const run = await start(app);
  // A mission belongs to the folder it was started in. The new project's folder has none, so a
  // second mission can start there without replacing the first.
  await app.ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  expect(await app.ask('LEARNING_GET_ACTIVE')).toBeNull();
  await start(app, { ...sampleMission, id: 'cats' });
  // `null` leaves the project and returns to the folder that was open at the start, where the
  // first run is still waiting.
  await app.ask('SYNC_SET_ACTIVE', null);
  expect(await app.ask('LEARNING_GET_ACTIVE')).toMatchObject(run);

  const again = await computer.start(); // opens the newest project
  expect(await again.ask('LEARNING_GET_ACTIVE')).toMatchObject({ spec: { id: 'cats' } });
  // After signing out and restarting, no mission is reported at first, but the run in the first
  // folder is still found once that folder is chosen.
  await again.ask('SIGN_OUT');
  const last = await computer.start();
  expect(await last.ask('LEARNING_GET_ACTIVE')).toBeNull();
  await last.ask('SYNC_SET_ACTIVE', null);
  expect(await last.ask('LEARNING_GET_ACTIVE')).toMatchObject(run);
});

it('keeps a mission when the older of two copies of its project is deleted', async () => {
  const app = await computer.start();
  await app.ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  const { workspaceRoot } = await app.ask('APP_INFO');
  writeFileSync(join(workspaceRoot, 'cats.txt'), 'meow');
  await app.ask('SYNC_PUSH');
  const run = await start(app);
  await app.shell.app.quit();

  const copy = `${workspaceRoot}-copy`;
  await cp(workspaceRoot, copy, { recursive: true });
  const metaFile = join(copy, '.zolt', 'workspace.json');
  const meta = JSON.parse(readFileSync(metaFile, 'utf8'));
  // The copy keeps all other metadata of its source. A push time far in the future makes it the
  // newer of the two, so the next start opens it, and the run must be found there although the
  // folder's path has changed.
  const newer = { slug: basename(copy), lastPushedAt: '2100-01-01T00:00:00.000Z' };
  writeFileSync(metaFile, JSON.stringify({ ...meta, ...newer }));
  const again = await computer.start();
  expect((await again.ask('APP_INFO')).workspaceRoot).toBe(copy);
  expect(await again.ask('LEARNING_GET_ACTIVE')).toMatchObject(run);
});

it('checks a mission while the service is down, and reports the results when it is completed later', async () => {
  const app = await computer.start();
  put('index.html', '');
  // Only the learning paths are cut off. Starting the mission and running its checks must both
  // manage without them.
  computer.services.disturb(({ path }) => (path.startsWith('/v2/learning') ? 'lost' : undefined));
  put('wish.md', 'A cat');
  await start(app);
  const complete = () => app.ask('LEARNING_COMPLETE_MISSION', undefined, 'wish.md');
  // The checks run locally, so their results come back even though the assessment could not be
  // made.
  const outcome = { status: 'assess_unavailable', results: [{ validatorId: 'has-page', result: 'pass' }] };
  expect(await complete()).toEqual(outcome);

  computer.services.disturb(() => undefined);
  // Forgets the requests of the first attempt, so that what is read below was sent by the second
  // completion.
  computer.services.requests.length = 0;
  expect(await complete()).toMatchObject({ evidence: [expect.anything()] });
  // If nothing was sent, the defaults give an empty list, and the length check fails with a clear
  // message instead of a `TypeError`.
  const [{ runs } = { runs: [] }] = bodiesOf('/v2/learning/validator-runs') as {
    runs: { observedAt: string }[];
  }[];
  // Each of the two completions ran the checks once. The run from the outage was kept and is sent
  // along with the new one, oldest first: ISO times sort as text, so sorting must change nothing.
  expect(runs).toHaveLength(2);
  expect(runs.toSorted((a, b) => a.observedAt.localeCompare(b.observedAt))).toEqual(runs);

  computer.services.disturb(() => 'lost');
  // This test has not asked for the state before, and the request fails with the network error
  // rather than returning an empty state.
  expect(await app.ask('LEARNING_GET_STATE').catch(String)).toContain('fetch failed');
});

it('checks a game only with the original tests of its starter project', async () => {
  const app = await computer.start();
  const capabilityId = 'evaluation';
  await start(app, {
    ...sampleMission,
    validators: [
      { id: 'core', capabilityId, type: 'code_execution', template: 'node_eval_core', expect: 'pass' },
    ],
  });
  // The starter has no `evals/run.mjs` yet. The check is refused with an error, not reported as a
  // failed result that the student would have to answer for.
  await expect(app.ask('LEARNING_RUN_VALIDATORS')).rejects.toThrow('eval_harness_unrestored');
  put('templates/game/evals/run.mjs', `console.log('{"harness":1,"failed":0}')`);
  // The student's own test script would exit with code 1. A pass is possible only if the starter's
  // script, which reports 0 failures, is the one that runs.
  put('evals/run.mjs', 'process.exit(1)');
  expect(await app.ask('LEARNING_RUN_VALIDATORS')).toMatchObject({ results: [{ result: 'pass' }] });
  const marker = readFileSync(join(computer.folder, '.zolt-template'), 'utf8');
  // The marker names the starter although this test never provisioned one. The second argument of
  // `expect` is the message shown if the comparison fails.
  expect(marker, 'deleted by somebody who tidied up').toBe('game\n');
});

it('gives more help when a student starts a mission before it is unlocked', async () => {
  const { ask } = await computer.start();
  // The rule wants level 1 in a capability in which a new student has no level yet. Because it is
  // challengeable, the mission starts anyway, with S3, which is above the S2 to which the same
  // help level from the service is lowered in the next test.
  const unlock: UnlockRule = {
    target: { kind: 'project', id: 'game' },
    challengeable: true,
    display: [],
    clauses: [{ kind: 'level', capabilityId: 'evaluation', min: 1 }],
  };
  expect(await ask('LEARNING_START_MISSION', sampleMission, unlock, 'game', false)).toMatchObject({
    scaffoldLevel: 'S3',
  });
});

// Each row holds the service's level, its reason and the level the mission gets. S1 is taken over
// when the reason is `orchestrator`, but with the reason `author` the mission starts at S2
// instead.
it.each([
  ['S1', 'orchestrator', 'S1'],
  ['S3', 'orchestrator', 'S2'], // more than the mission allows
  ['S1', 'author', 'S2'],
])(
  'turns the service’s help level %s with the reason %s into %s',
  async (scaffoldLevel, reason, expected) => {
    answerFor('/v2/learning/orchestrate', { scaffoldLevel, reason });
    expect(await start(await computer.start())).toMatchObject({ scaffoldLevel: expected });
  },
);

it('tells the agent about earlier projects, except where students should find things out alone', async () => {
  answerFor('/api/zolt-agent/project-context', { systemBlock: 'Their last game had a dragon.' });
  put('templates/data-one-number/data.csv', '1');
  // Reassigned after the restart. `isTold` reads the variable when it is called, so it then talks
  // to the new app.
  let { ask } = await computer.start();
  const isTold = async () => {
    await ask('SEND_MESSAGE', { text: 'hello' });
    // Each call sends another message, so only the latest model request tells what the agent knows
    // now.
    return computer.services.modelRequests().at(-1)?.systemPrompt.includes('dragon');
  };
  expect(await isTold()).toBe(true);
  await ask('LEARNING_PROVISION_TEMPLATE', 'data-one-number');
  expect(await isTold()).toBe(false);
  // The restarted app has provisioned nothing itself, so it must recognise the folder's starter
  // from what was kept.
  ({ ask } = await computer.start());
  expect(await isTold()).toBe(false);
});

it.each([
  [401, 'sign_in_ended'],
  [409, 'assessment_in_progress'],
  [503, 'service_trouble'],
])('says why the service refuses to assess a mission with %s: %s', async (status, reason) => {
  const app = await computer.start();
  // The local checks have to pass first, otherwise the completion would end with `checks_failed`
  // and never reach the assessment.
  put('index.html', '');
  await start(app);
  computer.services.disturb(({ path }) => {
    // The refusal reaches the app as a response with this status. The outcome's `status` is the
    // same for all three rows, and only `reason` tells them apart.
    if (path === '/v2/learning/assess') throw new Refusal(status, 'no');
    return undefined;
  });
  expect(await app.ask('LEARNING_COMPLETE_MISSION')).toMatchObject({ status: 'assess_unavailable', reason });
});

// A step that waited for the full read timeout would use up the whole time allowed, so the test
// would fail.
it('does not wait for a silent service when the answer is known locally', {
  timeout: READ_TIMEOUT_MS,
}, async () => {
  const app = await computer.start();
  // Asked for while the service still answers, so that there is a known state to fall back on.
  // Later it comes back marked `stale`.
  const known = await app.ask('LEARNING_GET_STATE');
  computer.services.disturb(() => new Promise(() => {}));
  await start(app);
  expect(await app.ask('LEARNING_RUN_VALIDATORS')).toMatchObject({ results: [{ result: 'fail' }] });
  expect(await app.ask('LEARNING_GET_STATE')).toEqual({ ...known, stale: true });
  // The extra 100 ms put the answer just past the point at which an ordinary refresh gives up.
  computer.services.disturb(() => new Promise((resolve) => setTimeout(resolve, REFRESH_TIMEOUT_MS + 100)));
  expect(await app.ask('LEARNING_GET_STATE', true)).toEqual(known); // `true` waits for the late answer
});

it('keeps a completed mission until the page has shown it, and remembers it offline', async () => {
  const app = await computer.start();
  put('index.html', '');
  await app.ask('LEARNING_GET_STATE');
  const { missionRunId } = (await start(app)) as { missionRunId: string };
  // Replaced by the resolver of the held request once the assessment arrives at the service.
  // Calling it earlier would do nothing and leave the completion hanging, which is why the test
  // first waits for that request.
  let arrive = () => {};
  computer.services.disturb(({ path }) =>
    path === '/v2/learning/assess' ? new Promise<void>((resolve) => (arrive = resolve)) : undefined,
  );
  const complete = () => app.ask('LEARNING_COMPLETE_MISSION', missionRunId);
  const asked = complete();
  await vi.waitFor(() => expect(bodiesOf('/v2/learning/assess')).toHaveLength(1));
  // Sent while the first completion is still open. It has to share that result: a second
  // assessment would wait for a resolver that nobody calls, and the test would time out.
  const askedByNextPage = complete();
  arrive();
  expect(await askedByNextPage).toEqual(await asked);
  expect(await app.ask('LEARNING_UNSHOWN_COMPLETION')).toMatchObject({ missionRunId });
  // Asking again after the end returns the kept outcome. The service would still hold any new
  // assessment open.
  expect(await complete()).toEqual(await asked);
  // Only this message from the page clears the kept completion. Until then, a page that was
  // reloaded can still fetch and show it.
  await app.window.tell(IPC_CHANNELS.LEARNING_COMPLETION_SHOWN, missionRunId);
  expect(await app.ask('LEARNING_UNSHOWN_COMPLETION')).toBeNull();

  // No service can be reached after this, so the completed mission must come from what the first
  // start kept.
  computer.services.disturb(() => 'lost');
  const offline = await computer.start();
  expect(await offline.ask('LEARNING_GET_STATE')).toMatchObject({ completedMissionIds: ['make-a-page'] });
});

it('keeps the check results after a restart, and uses the corrected version of the mission', async () => {
  const app = await computer.start();
  const { missionRunId } = (await start(app)) as { missionRunId: string };
  const { results } = await app.ask('LEARNING_RUN_VALIDATORS');
  const { ask } = await computer.start();
  expect(await ask('LEARNING_GET_ACTIVE')).toMatchObject({ missionRunId, results });
  // The id stays the same, but the check now looks at a different file, as it would after a
  // correction to the curriculum.
  const mended = {
    ...sampleMission,
    validators: [{ ...sampleMission.validators[0], target: 'src/game.js' }],
  };
  // A specification with another mission's id is sent for this run first, and the check still
  // fails afterwards.
  await ask('LEARNING_RENEW_MISSION', { ...mended, id: 'other' }, missionRunId);
  expect(await ask('LEARNING_RUN_VALIDATORS')).toMatchObject({ results: [{ result: 'fail' }] });
  await ask('LEARNING_RENEW_MISSION', mended, missionRunId);
  // `index.html` is still missing, so the pass below can come only from the corrected target.
  put('src/game.js', '');
  expect(await ask('LEARNING_RUN_VALIDATORS')).toMatchObject({ results: [{ result: 'pass' }] });
});

it('never assigns a mission to a conversation that runs in the background', async () => {
  const app = await computer.start();
  // Releases the first model answer. While it is held, the second message has to wait behind the
  // first.
  let answer = () => {};
  computer.services.disturb(({ path }) =>
    path === CLOUD_V2_STREAM_PATH ? new Promise<void>((resolve) => (answer = resolve)) : undefined,
  );
  computer.services.script('One.', 'Two.');
  // Not awaited, because it cannot finish while the answer is held. The empty `catch` keeps a
  // later rejection from counting as unhandled.
  app.ask('SEND_MESSAGE', { text: 'one' }).catch(() => {}); // the student leaves before the answer arrives
  await vi.waitFor(() => expect(computer.services.modelRequests()).toHaveLength(1));
  await app.ask('SEND_MESSAGE', { text: 'two' });
  await app.ask('NEW_CONVERSATION');
  await start(app);
  // Leaving an empty conversation leaves the mission without one. The message "two", which is sent
  // next from the background, must not be taken for the mission's own.
  await app.ask('NEW_CONVERSATION'); // the mission's conversation is still empty
  answer();
  await vi.waitFor(() => expect(computer.services.modelRequests()).toHaveLength(2));
  expect(computer.services.modelRequests()[1]?.learningContext).toBeUndefined();
  expect(await app.ask('LEARNING_GET_ACTIVE')).toMatchObject({ conversationId: null });
});

it('continues a mission in another conversation when its own is empty or deleted', async () => {
  // Message boxes are answered with button 0, which lets the deletion further down go ahead.
  const app = await computer.start({ answerMessage: () => ({ button: 0, isChecked: false }) });
  const { ask } = app;
  const { missionRunId } = (await start(app)) as { missionRunId: string };
  const send = async () => {
    computer.services.script('Here you are.');
    return ask('SEND_MESSAGE', { text: 'Make it' });
  };
  await ask('NEW_CONVERSATION'); // the first conversation is still empty
  expect(await ask('LEARNING_GET_ACTIVE')).toMatchObject({ missionRunId, conversationId: null });
  const { conversationId } = await send();
  await ask('NEW_CONVERSATION');
  expect(await ask('LEARNING_GET_ACTIVE')).toMatchObject({ conversationId });
  await ask('DELETE_CONVERSATION', { clientId: conversationId });
  await send();
  const mission = { learningContext: { missionRunId } };
  // The two messages went to different conversations, the second after the first had been deleted,
  // yet both carry the same run.
  expect(computer.services.modelRequests()).toMatchObject([mission, mission]);
});

it('asks before a new mission replaces the active one', async () => {
  // Decides which button the student presses: 1 cancels, 0 agrees. Being a function, it can also
  // do something while the question is open.
  let answer = async () => 1;
  const answerMessage = async () => ({ button: await answer(), isChecked: false });
  const app = await computer.start({ answerMessage });
  const other = { ...sampleMission, id: 'other' };
  const run = await start(app);
  await expect(start(app, other)).rejects.toThrow('mission_already_active:make-a-page');
  // The answer would still be "cancel" here, so getting `invalid_mission_spec` shows that the
  // specification is checked before the student is asked.
  await expect(start(app, { ...other, targets: [] }, true)).rejects.toThrow('invalid_mission_spec');
  // Starting the mission that is already active returns its run without a question, even with
  // `replace` set. Otherwise the result would be `cancelled`.
  expect(await start(app, sampleMission, true)).toEqual(run);
  expect(await start(app, other, true)).toEqual({ status: 'cancelled' });
  // The student changes folders while the question is open and then agrees. The agreement was
  // about the earlier folder, so nothing may be replaced in either.
  answer = async () => {
    await app.ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
    return 0;
  };
  await expect(start(app, other, true)).rejects.toThrow('conversation_switched');
  await app.ask('SYNC_SET_ACTIVE', null);
  expect(await app.ask('LEARNING_GET_ACTIVE')).toMatchObject(run);
  answer = async () => 0;
  await start(app, other, true);
  expect(await app.ask('LEARNING_GET_ACTIVE')).toMatchObject({ spec: { id: 'other' } });
});

it('copies files that a mission may replace, or does not start the mission', async () => {
  // Changed in the course of the test, and each message box returns its current value. The first
  // start asks nothing, because no mission is active, so button 1 does not stop it.
  const answer = { button: 1, isChecked: false };
  const { ask } = await computer.start({ answerMessage: () => answer });
  // Names two files the mission may replace. `a.css` never exists, and a missing file is skipped
  // without an error.
  const again = (id: string) =>
    ask('LEARNING_START_MISSION', { ...sampleMission, id }, undefined, 'game', true, ['index.html', 'a.css']);
  const game = put('index.html', 'My game');
  const copies = () => readdirSync(computer.folder).filter((name) => name.startsWith('earlier'));
  expect(await again('one')).toMatchObject({ copies: ['earlier-index.html'] });
  await again('two'); // the student cancels
  // Copies are made only after the student has agreed, so a cancelled start leaves none behind.
  expect(copies()).toEqual(['earlier-index.html']);
  answer.button = 0;
  // The name `earlier-index.html` is taken, so the next copy gets a number and the older one is
  // not overwritten.
  expect(await again('two')).toMatchObject({ copies: ['earlier-index-2.html'] });
  expect(copies().map((name) => readFileSync(join(computer.folder, name), 'utf8'))).toEqual([
    'My game',
    'My game',
  ]);
  expect(existsSync(game)).toBe(true);

  rmSync(game);
  mkdirSync(game); // a folder cannot be copied
  // If a copy fails, the whole start fails and mission `two` stays active. Otherwise the new
  // mission could replace work that was not saved.
  await expect(again('three')).rejects.toThrow();
  expect(await ask('LEARNING_GET_ACTIVE')).toMatchObject({ spec: { id: 'two' } });
  rmSync(game, { recursive: true });
  expect(await again('three')).not.toHaveProperty('copies');
});

it('tells the page when the student left the folder while a mission was starting', async () => {
  const app = await computer.start();
  computer.services.disturb(async ({ path }) => {
    // Switches the project from within the service request, so the change falls in the middle of
    // the start, after the folder was chosen.
    if (path === '/v2/learning/orchestrate')
      await app.ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
    return undefined;
  });
  // The page gets an error because it now shows another folder, but the mission was created in the
  // folder where it was asked for.
  await expect(start(app)).rejects.toThrow('conversation_switched');
  await app.ask('SYNC_SET_ACTIVE', null);
  expect(await app.ask('LEARNING_GET_ACTIVE')).toMatchObject({ spec: { id: 'make-a-page' } });
});

it('starts a mission and archives files only in the folder that was prepared for it', async () => {
  const app = await computer.start();
  const { ask } = app;
  const { projectId } = await ask('SYNC_NEW_PROJECT', { name: 'Game', slug: 'game' });
  await ask('LEARNING_PROVISION_TEMPLATE', 'game');
  await ask('SYNC_SET_ACTIVE', null);
  // The pack `game` was prepared in the project's folder, so neither its files nor its mission may
  // go into the folder that is open now.
  await expect(ask('LEARNING_PROVISION_TEMPLATE', 'game')).rejects.toThrow('conversation_switched');
  await expect(start(app)).rejects.toThrow('conversation_switched');
  expect(await ask('LEARNING_GET_ACTIVE')).toBeNull();

  await ask('SYNC_SET_ACTIVE', projectId);
  const { missionRunId } = (await start(app)) as { missionRunId: string };
  await ask('SYNC_SET_ACTIVE', null);
  // Has the name that the archive request lists, but lies in a folder where that run is not
  // active, so it must stay where it is.
  const mine = put('index.html', 'Mine');
  await expect(ask('LEARNING_ARCHIVE', 'mission-1', ['index.html'], missionRunId)).rejects.toThrow(
    'no_active_mission',
  );
  expect(readFileSync(mine, 'utf8')).toBe('Mine');
});

/**
 * Writes a curriculum with one pack of one mission to the place where the app looks for delivered
 * content. The tests call it before starting the app. The mission's title stands in for each text
 * and label, and the minimum version 0.0.0 excludes no app.
 */
function deliverPack(id: string, templateId: string, mission = sampleMission): void {
  const { title } = mission;
  const pack = { id, templateId, title, tagline: title, learns: title, estimatedMinutes: 1 };
  const tables = { VALIDATOR_LABELS: Object.fromEntries(mission.validators.map(({ id }) => [id, title])) };
  const packs = [{ ...pack, missions: [mission] }];
  const bundle = { bundleVersion: 1, revision: 'r', minAppVersion: '0.0.0', packs, tables };
  put('data/content-channel/current.json', JSON.stringify(bundle));
}

// Each row gives the pack id and the starter after the update. Both cases begin with pack `autumn`
// and starter `game`, and exactly one of the two names changes.
it.each([
  ['the pack', 'winter', 'game'],
  ['its starter', 'autumn', 'toy'],
])('continues a mission after a curriculum update has renamed %s', async (_case, packId, starter) => {
  const mission: MissionSpec = {
    ...sampleMission,
    validators: [
      {
        id: 'core',
        capabilityId: 'evaluation',
        type: 'code_execution',
        template: 'node_eval_core',
        expect: 'pass',
      },
    ],
  };
  // This harness reports one failure, while the one delivered with the update reports none. A pass
  // at the end therefore shows that the updated starter was used.
  put('templates/game/evals/run.mjs', `console.log('{"harness":1,"failed":1}')`);
  deliverPack('autumn', 'game', mission);
  const { ask } = await computer.start();
  await ask('SYNC_NEW_PROJECT', { name: 'Autumn', slug: 'autumn-game' });
  await ask('LEARNING_PROVISION_TEMPLATE', 'game');
  const run = await ask('LEARNING_START_MISSION', mission, undefined, 'autumn', false);
  const { results } = await ask('LEARNING_RUN_VALIDATORS');

  // Removes the old starter entirely, so in the second case the name `game` leads nowhere any
  // more.
  rmSync(join(computer.folder, 'templates'), { recursive: true });
  put(`templates/${starter}/evals/run.mjs`, `console.log('{"harness":1,"failed":0}')`);
  deliverPack(packId, starter, mission);
  const later = await computer.start();
  expect(await later.ask('LEARNING_GET_ACTIVE')).toMatchObject({ ...run, results });
  expect(await later.ask('CONVERSATION_SCOPE_INFO')).toMatchObject({ packId });
  expect(await later.ask('LEARNING_FIND_PACK_FOLDER', packId)).toEqual({ status: 'here' });
  const { workspaceRoot } = await later.ask('APP_INFO');
  // Runs the checks twice, first with the marker file as it is and then without it. The starter
  // has to be found either way, even if the student deleted the marker.
  for (const change of [() => {}, () => rmSync(join(workspaceRoot, '.zolt-template'))]) {
    change();
    expect(await later.ask('LEARNING_RUN_VALIDATORS')).toMatchObject({ results: [{ result: 'pass' }] });
  }
});

it('reopens the folder of a delivered pack whose starter has another name', async () => {
  deliverPack('autumn', 'game');
  const { ask } = await computer.start();
  const { projectId } = await ask('SYNC_NEW_PROJECT', { name: 'Autumn', slug: 'autumn' });
  await ask('LEARNING_PROVISION_TEMPLATE', 'game');
  const begin = () => ask('LEARNING_START_MISSION', sampleMission, undefined, 'autumn', false);
  await begin();
  await ask('SYNC_SET_ACTIVE', null);
  expect(await ask('LEARNING_FIND_PACK_FOLDER', 'autumn')).toMatchObject({ project: { projectId } });
  // The pack already has a folder of its own, so its mission is not started a second time in the
  // folder that happens to be open.
  await expect(begin()).rejects.toThrow('conversation_switched');
  const again = await computer.start();
  await again.ask('SYNC_SET_ACTIVE', projectId);
  expect(await again.ask('CONVERSATION_SCOPE_INFO')).toMatchObject({ packId: 'autumn' });
  expect(await again.ask('LEARNING_GET_ACTIVE')).toMatchObject({ spec: { id: 'make-a-page' } });
});

it('archives files once per run, even if the student has deleted the archive', async () => {
  const app = await computer.start();
  const { missionRunId } = (await start(app)) as { missionRunId: string };
  const page = put('index.html', 'Of the last mission');
  const archive = ({ ask }: RunningMain) =>
    ask('LEARNING_ARCHIVE', 'mission-1', ['index.html'], missionRunId);
  expect(await archive(app)).toMatchObject({ status: 'archived' });
  // The note that this run has archived its files must therefore be kept somewhere else, or the
  // next request would move away the student's new page.
  rmSync(join(computer.folder, '.history'), { recursive: true });
  put('index.html', 'Of this one');
  expect(await archive(await computer.start())).toEqual({ status: 'already' });
  expect(readFileSync(page, 'utf8')).toBe('Of this one');
});

it('never archives new work in place of earlier files that could not be archived', async () => {
  const app = await computer.start();
  const { missionRunId } = (await start(app)) as { missionRunId: string };
  const archive = ({ ask }: RunningMain) =>
    ask('LEARNING_ARCHIVE', 'mission-1', ['index.html'], missionRunId);
  put('index.html', 'Of the last mission');
  // A plain file stands where the archive folder has to be created, which makes archiving fail.
  const obstacle = put('.history', '');
  await expect(archive(app)).rejects.toThrow();
  rmSync(obstacle);
  const page = put('index.html', 'Of this one');
  // The failed attempt counts as the one attempt for this run. By now the file holds new work, and
  // trying again would archive that in place of the earlier version.
  expect(await archive(await computer.start())).toEqual({ status: 'already' });
  expect(readFileSync(page, 'utf8')).toBe('Of this one');
});

it('completes a mission when the student leaves its folder during the assessment', async () => {
  const app = await computer.start();
  put('index.html', '');
  await start(app);
  let arrive = () => {};
  computer.services.disturb(({ path }) =>
    path === '/v2/learning/assess' ? new Promise<void>((resolve) => (arrive = resolve)) : undefined,
  );
  const completing = app.ask('LEARNING_COMPLETE_MISSION');
  await vi.waitFor(() => expect(bodiesOf('/v2/learning/assess')).toHaveLength(1));
  // While a completion is being assessed, other checks are refused rather than run beside it.
  // Changing the folder stays possible.
  await expect(app.ask('LEARNING_RUN_VALIDATORS')).rejects.toThrow('learning_busy');
  await app.ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  arrive();
  expect(await completing).toMatchObject({ levelUps: [] });
  // Going back shows that the completion ended the mission in its own folder, not in the one that
  // was open when the answer came.
  await app.ask('SYNC_SET_ACTIVE', null);
  expect(await app.ask('LEARNING_GET_ACTIVE')).toBeNull();
});

it('runs checks for the next account while the previous account’s mission is still being assessed', async () => {
  const app = await computer.start();
  put('index.html', '');
  await start(app);
  computer.services.disturb(({ path }) =>
    path === '/v2/learning/assess' ? new Promise(() => {}) : undefined,
  );
  app.ask('LEARNING_COMPLETE_MISSION').catch(() => {}); // the services close before they answer
  await vi.waitFor(() => expect(bodiesOf('/v2/learning/assess')).toHaveLength(1));
  await app.ask('SIGN_OUT');
  await app.ask('START_SIGN_IN');
  await vi.waitFor(() => expect(app.shell.opened).toHaveLength(1));
  // Starting to sign in opens an address in the browser. Fetching it with an account id plays the
  // part of the student who signs in there as another user.
  await fetch(`${app.shell.opened[0]}&account=${computer.services.accounts.add('Ben').id}`);
  // Repeated until it succeeds, because the sign-in may still be finishing when the fetch returns.
  await vi.waitFor(() => start(app));
  // The first account's assessment never ends. If being busy were not kept apart by account, this
  // would be refused with `learning_busy`.
  expect(await app.ask('LEARNING_RUN_VALIDATORS')).toMatchObject({ results: [{ result: 'pass' }] });
});

it('writes answers only into the project', async () => {
  const { ask } = await computer.start();
  const outside = join(computer.folder, 'data', 'secret.txt');
  writeFileSync(outside, 'secret');
  // The link has a permitted name but leads out of the project. Saving must not write through it,
  // so the file outside keeps its text.
  symlinkSync(outside, join(computer.folder, 'wish.md'));
  const { path } = await ask('LEARNING_SAVE_ANSWER', 'wish.md', 'A cat');
  expect([readFileSync(path, 'utf8'), readFileSync(outside, 'utf8')]).toEqual(['A cat\n', 'secret']);
  // A path that leaves the folder, a wrong extension, and an extension without a name.
  for (const name of ['../wish.md', 'wish.txt', '.md']) {
    await expect(ask('LEARNING_SAVE_ANSWER', name, '')).rejects.toThrow('bad_filename');
  }
});

it.each([404, 413])(
  'sends the saved answer before the assessment, and continues without it if the service refuses it with %s',
  async (status) => {
    const { ask } = await computer.start();
    put('index.html', '');
    const wish = put('wish.md', 'A cat\r\n'); // left over from an earlier run
    const { missionRunId } = (await ask(
      'LEARNING_START_MISSION',
      sampleMission,
      undefined,
      'game',
      false,
    )) as {
      missionRunId: string;
    };
    const told = { missionRunId, missionId: 'make-a-page', file: 'wish.md', content: 'A cat' };
    // Running the checks also sends the answer file. The service gets it without the trailing line
    // break, while the file itself is left unchanged to the end.
    await ask('LEARNING_RUN_VALIDATORS', missionRunId, 'wish.md');
    await vi.waitFor(() => expect(bodiesOf('/v2/learning/answers')).toEqual([told]));

    const complete = () => ask('LEARNING_COMPLETE_MISSION', missionRunId, 'wish.md');
    computer.services.disturb(({ path }) => (path === '/v2/learning/answers' ? 'lost' : undefined));
    expect(await complete()).toMatchObject({ status: 'assess_unavailable' });
    // The answer goes first, and when it is lost the completion stops there, so the assessment
    // never judges a mission whose answer did not arrive.
    expect(bodiesOf('/v2/learning/assess')).toEqual([]);
    computer.services.disturb(({ path }) => {
      // Here the service did reply and refused the answer. Sending it again would not help, so the
      // completion goes on without it.
      if (path === '/v2/learning/answers') throw new Refusal(status, 'no');
      return undefined;
    });
    expect(await complete()).toMatchObject({ evidence: [expect.anything()] });
    expect(readFileSync(wish, 'utf8')).toBe('A cat\r\n');
  },
);

it('keeps the last of several answers that are saved at the same time', async () => {
  const { ask } = await computer.start();
  // None of the 20 saves waits for the one before, so they overlap. The writes must still take
  // effect in the order of the requests, which leaves `19`.
  const saves = Array.from({ length: 20 }, (_, n) => ask('LEARNING_SAVE_ANSWER', 'wish.md', `${n}`));
  await Promise.all(saves);
  expect(readFileSync(join(computer.folder, 'wish.md'), 'utf8')).toBe('19\n');
});

it('uses the mission that the page names, even when another mission is open by then', async () => {
  const app = await computer.start();
  const { ask } = app;
  const { missionRunId } = (await start(app)) as { missionRunId: string };
  // Passes the run's id, so the answer goes to that mission's folder whichever one is open.
  const save = async (text: string) =>
    (await ask('LEARNING_SAVE_ANSWER', 'wish.md', text, missionRunId)).path;
  const file = await save('A cat');
  await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  const next = (await start(app)) as { missionRunId: string };
  expect(await save('A dog')).toBe(file);
  // Unlike saving, completing needs the mission's own folder to be open. Abandoning does not, and
  // a repeated request just reports that nothing was ended.
  await expect(ask('LEARNING_COMPLETE_MISSION', missionRunId)).rejects.toThrow('conversation_switched');
  expect(await ask('LEARNING_ABANDON_MISSION', missionRunId)).toEqual({ ended: true });
  expect(await ask('LEARNING_ABANDON_MISSION', missionRunId)).toEqual({ ended: false });
  expect(await save('A fish')).toBe(file); // the last edit may arrive after the mission has ended
  const told = { missionRunId, missionId: 'make-a-page', file: 'wish.md', content: 'A fish' };
  // Edits are reported in the background, and earlier ones may have been sent too, so the test
  // waits until this one is among them.
  await vi.waitFor(() => expect(bodiesOf('/v2/learning/answers')).toContainEqual(told));
  expect(await ask('LEARNING_GET_ACTIVE')).toMatchObject({ missionRunId: next.missionRunId });
  await ask('SYNC_SET_ACTIVE', null);
  expect(await ask('LEARNING_GET_ACTIVE')).toBeNull();
});

it('completes any mission in demo mode, even without the service', async () => {
  const app = await computer.start({ env: { ZOLT_DEMO_MODE: '1' } });
  // No `index.html` is written and the assessment is cut off as well, yet the mission counts as
  // completed in the state.
  await start(app);
  computer.services.disturb(({ path }) => (path === '/v2/learning/assess' ? 'lost' : undefined));
  expect(await app.ask('LEARNING_COMPLETE_MISSION')).toMatchObject({ status: 'demo_completed' });
  expect(await app.ask('LEARNING_GET_STATE')).toMatchObject({ completedMissionIds: ['make-a-page'] });
});

it('recognises a pack’s folder on another computer, and archives nothing there', async () => {
  const { ask } = await computer.start();
  const { projectId } = await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  await ask('LEARNING_PROVISION_TEMPLATE', 'game');
  // There is no `index.html` to move, but the request still counts as done for `mission-1`, which
  // the second computer reports as `already`.
  expect(await ask('LEARNING_ARCHIVE', 'mission-1', ['index.html'])).toEqual({ status: 'nothing' });
  await ask('SYNC_PUSH');
  // Uses the same services, so the pushed project can be opened there. `afterEach` closes only
  // `computer`, which is why this one is closed in `finally`.
  const other = await createTestComputer(computer.services);
  try {
    const there = await other.start();
    await there.ask('SYNC_OPEN_PROJECT', projectId);
    expect(await there.ask('CONVERSATION_SCOPE_INFO')).toMatchObject({ packId: 'game' });
    expect(await there.ask('LEARNING_ARCHIVE', 'mission-1', ['index.html'])).toEqual({ status: 'already' });
  } finally {
    await other.close();
  }
});
