import type { UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import { expect, test } from 'vitest';
import { evaluateSpaces, spaceTitle } from './spaces';

const facts = (given: Partial<UnlockFacts>): UnlockFacts => ({
  levels: {},
  evidenceCounts: {},
  contextDistances: {},
  ...given,
});

/** Describes each space in one line, such as "lab locked 0/1". */
const describeSpaces = (given?: UnlockFacts) =>
  evaluateSpaces(given, (id) => id, 'en').map(({ def, gate, ready, requirements }) =>
    [def.id, ready ? 'ready' : gate, ...requirements.map(({ have, need }) => `${have}/${need}`)].join(' '),
  );

test.each([
  ['the progress is unknown', undefined, 'lab locked 0/1', 'frontier locked 0/2 0/2 0/2'],
  [
    'one of three clauses is unmet',
    facts({
      levels: { 'workflow.context': 2, 'workflow.tool': 5, 'workflow.agent': 1 },
      evidenceCounts: { 'foundation.execution|independent': 1 },
    }),
    'lab ready 1/1',
    'frontier locked 2/2 2/2 1/2',
  ],
  ['not everything was counted', facts({ truncated: true }), 'lab ready 1/1', 'frontier ready 2/2 2/2 2/2'],
])('unlocks spaces by the progress of the student: %s', (_case, given, lab, frontier) => {
  expect(describeSpaces(given)).toEqual(['academy available', lab, 'studio available', frontier]);
});

test('names requirements in the language of the page, and treats an unknown space as Academy', () => {
  const [, lab] = evaluateSpaces(undefined, () => '실행 기초');
  expect(lab?.requirements[0]?.label).toBe('실행 기초 · 혼자 힘으로 끝낸 미션');
  expect([spaceTitle(), spaceTitle('studio'), spaceTitle('cellar')]).toEqual([
    'Academy',
    'Studio',
    'Academy',
  ]);
});
