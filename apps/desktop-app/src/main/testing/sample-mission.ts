import type { ContextAxis, MissionSpec } from '@zolt/agent-protocol/course/mission-spec';

const axis: ContextAxis = { value: 'games', source: 'system_observed' };

/** A mission that is done once the project has an `index.html`. */
export const sampleMission: MissionSpec = {
  id: 'make-a-page',
  specVersion: 1,
  title: { ko: '쪽 만들기', en: 'Make a page' },
  context: { domain: axis, task: axis, dataset: axis, environment: axis, stakeholder: axis },
  targets: [{ capabilityId: 'workflow.prompt', targetLevel: 1, weight: 'primary' }],
  validators: [
    { id: 'has-page', capabilityId: 'workflow.prompt', type: 'artifact_exists', target: 'index.html' },
  ],
  guidance: { ko: '바로 만듭니다.', en: 'Build at once.' },
  scaffold: { maxLevel: 'S2', autonomy: 'A3' },
};
