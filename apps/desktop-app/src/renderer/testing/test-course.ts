import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel, MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { HubState } from '../learning/hub-view/hub-state';
import { evaluateSpaces } from '../learning/spaces';

const same = (text: string): LocalizedLabel => ({ ko: text, en: text });

export function testMission(id: string, given: Partial<MissionSpec> = {}): MissionSpec {
  const axis = { value: 'test', source: 'system_observed' } as const;
  return {
    id,
    specVersion: 1,
    title: same(`Mission ${id}`),
    context: { domain: axis, task: axis, dataset: axis, environment: axis, stakeholder: axis },
    targets: [{ capabilityId: 'workflow.prompt', targetLevel: 1, weight: 'primary' }],
    validators: [],
    scaffold: { maxLevel: 'S2', autonomy: 'A2' },
    ...given,
  };
}

/** Creates a pack with `missionCount` missions. Their ids are the pack's id with "-1", "-2" and so on. */
export function testPack(id: string, missionCount: number, given: Partial<ProjectPack> = {}): ProjectPack {
  return {
    id,
    templateId: id,
    title: same(`Pack ${id}`),
    tagline: same('Something to make'),
    learns: same('Something to learn'),
    estimatedMinutes: 30,
    missions: Array.from({ length: missionCount }, (_, index) => testMission(`${id}-${index + 1}`)),
    ...given,
  };
}

export function testBundle(packs: ProjectPack[], tables: ContentBundle['tables'] = {}): ContentBundle {
  return { bundleVersion: 1, revision: 'test', minAppVersion: '0.0.0', packs, tables };
}

/** The state of a student who has done nothing yet. */
export function testHubState(packs: ProjectPack[], given: Partial<HubState> = {}): HubState {
  return {
    packs,
    spaces: evaluateSpaces(undefined, (id) => id, 'en'),
    completed: new Set(),
    facts: undefined,
    states: [],
    locale: 'en',
    folderPackId: undefined,
    active: undefined,
    covers: {},
    packsWithFolder: new Set(),
    stopConfirm: false,
    ...given,
  };
}
