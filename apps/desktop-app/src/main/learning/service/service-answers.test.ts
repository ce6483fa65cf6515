import { expect, test } from 'vitest';
import { readAssessment, readLearningState } from './service-answers';

test('corrects or drops invalid values of the learning state', () => {
  const row = (given: object) => ({ capabilityId: 'evaluation', level: 1, xp: 0.5, xpToNext: 2, ...given });
  const capabilities = [
    row({ level: '3', reliability: 'high' }),
    row({ level: 2.7, xp: -1 }),
    row({ level: 'abc', xpToNext: null }),
    row({ capabilityId: 7 }),
    null,
  ];
  const unlockFacts = {
    levels: { a: 1, b: '3' },
    evidenceCounts: null,
    contextDistances: { a: [1, 'x', 2], b: 4 },
    truncated: 'true',
  };
  expect(readLearningState({ capabilities, unlockFacts, completedMissionIds: ['a', 1], more: 1 })).toEqual({
    completedMissionIds: ['a'],
    capabilities: [
      row({ level: 3, reliability: 'high' }),
      row({ level: 2, xp: 0 }),
      row({ level: 0, xpToNext: 0 }),
    ],
    unlockFacts: { levels: { a: 1 }, evidenceCounts: {}, contextDistances: { a: [1, 2] } },
    more: 1,
  });
  expect(readLearningState({ unlockFacts: 'none' })).toEqual({ completedMissionIds: [], capabilities: [] });
  expect(readLearningState({ unlockFacts: [] })?.unlockFacts).toEqual({
    levels: {},
    evidenceCounts: {},
    contextDistances: {},
  });
  expect(readLearningState('none')).toBeUndefined();
});

test('rejects a response that contains no assessment', () => {
  const levelUps = [{ capabilityId: 'evaluation', previousLevel: 0, nextLevel: 1 }, { capabilityId: 'new' }];
  expect(readAssessment({ levelUps })).toEqual({ levelUps: levelUps.slice(0, 1), evidence: [] });
  expect([{}, [], 'fine'].map(readAssessment)).toEqual([undefined, undefined, undefined]);
});
