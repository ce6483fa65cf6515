/*
 * Tests the guards for unlock rules and mission targets, and the function that finds a
 * capability's group. A rule that sits on its limits is the shared base; each refusal spreads one
 * changed member over it, so that member alone explains the result.
 */
import { expect, it } from 'vitest';
import { capabilitySpineOf, isMissionTarget, isUnlockRule } from './capabilities';

/**
 * The `min` values 1000 and 0 here are the two ends of the accepted range; the refused clauses
 * step just outside with 1001 and -1.
 */
const level = { kind: 'level', capabilityId: 'workflow.agent', min: 1000 };
const evidence = { kind: 'evidence', capabilityId: 'evaluation', type: 'transfer', min: 0 };
const diversity = { kind: 'diversity', capabilityId: 'workflow.custom-skill', minContexts: 2 };
/**
 * Holds 9 + 3 = 12 clauses, 8 displayed levels and an id of 128 characters, so one more of each
 * must be refused.
 */
const rule = {
  target: { kind: 'project', id: 'x'.repeat(128) },
  challengeable: true,
  display: Array(8).fill({ capabilityId: 'evaluation', min: 1 }),
  clauses: [...Array(9).fill(level), evidence, diversity, { ...diversity, minDistance: 1 }],
};

it('accepts a rule at its limits', () => {
  expect(isUnlockRule(rule)).toBe(true);
  expect(isUnlockRule({ ...rule, display: [], clauses: [] })).toBe(true);
});

// Each faulty clause is the only entry of its list, so the limit on the number of clauses cannot
// cause the refusal.
it.each<[string, object]>([
  ['a target id that is too long', { target: { kind: 'project', id: 'x'.repeat(129) } }],
  ['an empty target id', { target: { kind: 'build', id: '' } }],
  ['nine displayed levels', { display: [...rule.display, rule.display[0]] }],
  ['thirteen clauses', { clauses: [...rule.clauses, level] }],
  ['a missing `challengeable`', { challengeable: undefined }],
  ...[
    { ...level, min: 1001 },
    { ...level, min: -1 },
    { ...level, min: 2.5 },
    { ...level, kind: 'streak' },
    { ...level, capabilityId: 'Workflow.agent' },
    { ...level, capabilityId: 'workflow..agent' },
    { ...level, capabilityId: 'workflow.' },
    { ...evidence, type: 'guess' },
    { ...diversity, minDistance: null },
  ].map((clause): [string, object] => [`the clause ${JSON.stringify(clause)}`, { clauses: [clause] }]),
])('refuses %s', (_case, change) => {
  expect(isUnlockRule({ ...rule, ...change })).toBe(false);
});

it.each([
  [true, { face: 'eval.agent' }],
  [true, { targetLevel: 5000 }],
  [false, { targetLevel: 0 }],
  [false, { weight: 'tertiary' }],
  [false, { face: 'eval.other' }],
])('returns %s for a mission target with %j', (valid, change) => {
  // A target level starts at 1 and may exceed the 1000 that bounds unlock clauses.
  const target = { capabilityId: 'workflow.agent', targetLevel: 1, weight: 'primary' };
  expect(isMissionTarget({ ...target, ...change })).toBe(valid);
});

it('finds the spine of a capability', () => {
  expect(['evidence.causality', 'evaluation'].map(capabilitySpineOf)).toEqual(['evidence', 'evaluation']);
});
