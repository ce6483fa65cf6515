import type { MissionTarget } from '@zolt/agent-protocol/course/capabilities';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type AssessRequest, createLearningCloud, type LearningCloud } from './learning-cloud';

let services: LocalServices;
let cloud: LearningCloud;
beforeEach(async () => {
  services = await startLocalServices();
  cloud = createLearningCloud({ baseUrl: `${services.cloudUrl}//`, token: services.token });
});
afterEach(() => services.close());

const axis = (value: string) => ({ value, source: 'system_observed' as const });
const target: MissionTarget = { capabilityId: 'workflow.prompt', targetLevel: 1, weight: 'primary' };
const finished = (missionRunId: string, task: string): AssessRequest => ({
  missionRunId,
  missionId: `mission-${task}`,
  specVersion: 1,
  context: {
    domain: axis('game'),
    task: axis(task),
    dataset: axis('none'),
    environment: axis('browser'),
    stakeholder: axis('self'),
  },
  targets: [target, { capabilityId: 'evaluation', targetLevel: 1, weight: 'secondary' }],
});
const open = (missionRunId: string) =>
  cloud.openMissionRun({ missionRunId, missionId: 'm', specVersion: 1, targetCapabilityIds: ['evaluation'] });

it('has each mission assessed once, and fetches what the student has learned', async () => {
  await expect(cloud.assess(finished('run-1', 'a'))).rejects.toThrow('mission_run_not_found');
  await open('run-1');
  const [first, second] = await Promise.allSettled([
    cloud.assess(finished('run-1', 'a')),
    cloud.assess(finished('run-1', 'a')),
  ]);
  expect([first, second]).toContainEqual(
    expect.objectContaining({ reason: expect.objectContaining({ message: 'assessment_in_progress' }) }),
  );
  await cloud.assess(finished('run-1', 'a'));
  for (const [run, task] of Object.entries({ 'run-2': 'b', 'run-3': 'b' })) {
    await open(run);
    const { levelUps } = await cloud.assess(finished(run, task));
    const risen = [{ capabilityId: 'workflow.prompt', previousLevel: 0, nextLevel: 1 }];
    expect(levelUps).toEqual(run === 'run-3' ? risen : []);
  }

  expect(await cloud.fetchState()).toMatchObject({
    completedMissionIds: ['mission-a', 'mission-b'],
    capabilities: [
      { capabilityId: 'workflow.prompt', level: 1, xp: 20, xpToNext: 80 },
      { capabilityId: 'evaluation', level: 0, xp: 60, xpToNext: 40 },
    ],
    unlockFacts: {
      evidenceCounts: { 'workflow.prompt|supported': 3 },
      contextDistances: { evaluation: [0, 1, 0] },
    },
  });
});

it('asks how much help to give, and for a hint', async () => {
  const unlock = {
    target: { kind: 'project' as const, id: 'space-dodger' },
    challengeable: true,
    display: [],
    clauses: [{ kind: 'level' as const, capabilityId: 'workflow.prompt', min: 1 }],
  };
  const wish = { targets: [target], maxScaffold: 'S2' as const };
  expect(await cloud.orchestrate(wish)).toEqual({ scaffoldLevel: 'S2', reason: 'author' });
  expect(await cloud.orchestrate({ ...wish, unlock })).toEqual({ scaffoldLevel: 'S3', reason: 'challenge' });

  const checks = ['pass', 'fail'].map((state) => ({ name: `The one to ${state}`, state }));
  const question = {
    missionTitle: 'M',
    missionBrief: '',
    policy: 'guarded',
    files: [],
    locale: 'en',
  } as const;
  expect(await cloud.hint({ ...question, files: [], scaffoldLevel: 'S2', checks })).toContain(
    'The one to fail',
  );
});

it('sends no request for an empty list of reports', async () => {
  await cloud.reportValidatorRuns([]);
  expect(services.requests).toEqual([]);
});

it('stops waiting for a service that does not respond', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  services.disturb(() => new Promise(() => {}));
  const timeouts = { fetchState: 50, hint: 50 };
  const impatient = createLearningCloud({ baseUrl: services.cloudUrl, token: services.token, timeouts });
  await expect(impatient.fetchState()).rejects.toThrow('learning_timeout');
  expect(await impatient.hint({ checks: [] } as never)).toBeNull();
  expect(warn).toHaveBeenCalledWith('[ZOLT] hint timed out after 50ms');
});

it("fails if a school's web filter answers instead of the service", async () => {
  services.disturb(() => ({ filtered: 200 }));
  await expect(open('run-1')).rejects.toThrow('A web filter');
});

it.each([
  ['an HTTP error', 500, '{}', 'HTTP 500', null],
  ['a malformed response', 200, '{"scaffoldLevel":"S9","reason":"author","hint":" "}', 'malformed', null],
  [
    'a malformed response with a valid hint',
    200,
    '{"scaffoldLevel":"S1","reason":"mood","hint":" Look. "}',
    'malformed',
    'Look.',
  ],
])('handles %s', async (_case, status, body, failure, hint) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const fetchImpl = async () => new Response(body, { status });
  const misled = createLearningCloud({ baseUrl: services.cloudUrl, token: 't', fetchImpl });
  await expect(misled.orchestrate({ targets: [target], maxScaffold: 'S2' })).rejects.toThrow(failure);
  await expect(misled.assess(finished('run-1', 'a'))).rejects.toThrow(failure);
  expect(await misled.hint({} as never)).toBe(hint);
});
