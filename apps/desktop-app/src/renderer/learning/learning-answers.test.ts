import { expect, test } from 'vitest';
import { normalizeUnlockFacts, readCapabilities } from './learning-answers';

test('of the learning service’s rows, what cannot be shown becomes nothing', () => {
  const row = (given: object) => ({ capabilityId: 'evaluation', level: 1, xp: 0.5, xpToNext: 2, ...given });
  const rows = [
    row({ level: '3', reliability: 'high' }),
    row({ level: 2.7, xp: -1 }),
    row({ level: 'abc', xpToNext: null }),
    row({ capabilityId: 7 }),
    null,
  ];
  expect(readCapabilities(rows)).toEqual([
    row({ level: 3, reliability: 'high' }),
    row({ level: 2, xp: 0 }),
    row({ level: 0, xpToNext: 0 }),
  ]);
  expect(readCapabilities(undefined)).toEqual([]);
});

test('keeps of the unlock facts what a rule can be held against', () => {
  const given = {
    levels: { a: 1, b: '3' },
    evidenceCounts: null,
    contextDistances: { a: [1, 'x', 2], b: 4 },
    truncated: 'true',
  };
  expect(normalizeUnlockFacts(given)).toEqual({
    levels: { a: 1 },
    evidenceCounts: {},
    contextDistances: { a: [1, 2] },
  });
  expect(normalizeUnlockFacts('none')).toBeUndefined();
});
