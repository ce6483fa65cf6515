/*
 * Tests the guards for missions and their validators by spreading one change at a time over a
 * valid base. Several limits are tried from both sides, such as 8 and 9 targets, so a shifted
 * bound fails a test. Because the guards return only a boolean, a case must not break a second
 * rule by accident, or it would pass for the wrong reason.
 */
import { describe, expect, it } from 'vitest';
import { isMissionSpec, isMissionValidator } from './mission-spec';

const label = { ko: '제목', en: 'Title' };
const axis = { value: 'games', source: 'user_declared' };
const target = { capabilityId: 'workflow.agent', targetLevel: 1, weight: 'primary' };
const exists = {
  id: 'has-index',
  capabilityId: 'workflow.agent',
  type: 'artifact_exists',
  target: 'index.html',
};
/**
 * The rubric has the longest accepted length; a case below refuses 501 characters.
 */
const semantic = { id: 'reads-well', capabilityId: 'evaluation', type: 'semantic', rubric: 'x'.repeat(500) };
const context = { domain: axis, task: axis, dataset: axis, environment: axis, stakeholder: axis };
const spec = {
  id: 'nb-1-define',
  specVersion: 1,
  title: label,
  context,
  targets: [target],
  validators: [exists],
  scaffold: { maxLevel: 'S2', autonomy: 'A3' },
};
/**
 * Gives each check its own id (s0, s1 and so on), because a shared id is itself a reason for
 * refusal and would hide the limit on judged checks.
 */
const semantics = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ ...semantic, id: `s${index}` }));

describe('isMissionSpec', () => {
  // Judged checks are those of type "semantic". Up to three are accepted beside `exists`, but one
  // on its own is refused, so a mission needs a check of another type, too.
  it.each<[boolean, string, object]>([
    [true, 'with required members only', {}],
    [
      true,
      'with all optional members',
      { guidance: label, brief: label, variations: { axes: ['theme'] }, hintPolicy: 7 },
    ],
    [true, 'with an id of 64 characters', { id: 'x'.repeat(64) }],
    [true, 'with 8 targets', { targets: Array(8).fill(target) }],
    [true, 'with 3 judged checks', { validators: [...semantics(3), exists] }],
    [false, 'with an id of 65 characters', { id: 'x'.repeat(65) }],
    [false, 'with an id that begins with a hyphen', { id: '-x' }],
    [false, 'with an empty translation', { title: { ko: '제목', en: '' } }],
    [false, 'with 9 targets', { targets: Array(9).fill(target) }],
    [false, 'without targets', { targets: [] }],
    [false, 'with judged checks only', { validators: semantics(1) }],
    [false, 'with 4 judged checks', { validators: [...semantics(4), exists] }],
    [false, 'with two checks that share an id', { validators: [exists, exists] }],
    [false, 'with an unknown scaffold level', { scaffold: { maxLevel: 'S5', autonomy: 'A3' } }],
    [false, 'without scaffold', { scaffold: undefined }],
    [false, 'without stakeholder', { context: { ...context, stakeholder: undefined } }],
    [
      false,
      'with an unknown source for an axis',
      { context: { ...context, task: { value: 'x', source: 'guessed' } } },
    ],
    [false, 'with too many variations', { variations: { axes: Array(9).fill('x') } }],
  ])('returns %s for a mission %s', (valid, _case, change) => {
    // The spread replaces whole top-level members, which is why the cases that change one axis
    // repeat the rest of `context`.
    expect(isMissionSpec({ ...spec, ...change })).toBe(valid);
  });
});

describe('isMissionValidator', () => {
  const file = { type: 'file_state', target: 'index.html' };
  const code = { type: 'code_execution', expect: 'pass' };
  // The pattern "(open" is short enough but no valid regular expression. A suite belongs to one
  // template only: "node_eval_core" refuses it and "node_eval_suite" requires it, with a name that
  // may not be "2_core" or 33 characters long.
  it.each<[boolean, object]>([
    [true, { ...file, pattern: 'x'.repeat(512) }],
    [false, { ...file, pattern: 'x'.repeat(513) }],
    [false, { ...file, pattern: '(open' }],
    [true, { ...code, template: 'node_eval_core' }],
    [false, { ...code, template: 'node_eval_core', suite: 'core' }],
    [false, { ...code, template: 'rm_project' }],
    [false, { ...code, template: 'node_eval_core', expect: 'fail' }],
    [true, { ...code, template: 'node_eval_suite', suite: 'stage2_core' }],
    [false, { ...code, template: 'node_eval_suite' }],
    [false, { ...code, template: 'node_eval_suite', suite: '2_core' }],
    [false, { ...code, template: 'node_eval_suite', suite: 'x'.repeat(33) }],
    [true, { type: 'metric_threshold', metric: 'accuracy', min: 0.8 }],
    [false, { type: 'metric_threshold', metric: 'accuracy', min: '0.8' }],
    [true, { ...semantic, sampling: 'always' }],
    [false, { ...semantic, sampling: 'never' }],
    [false, { ...semantic, rubric: 'x'.repeat(501) }],
    [false, { type: 'vibes' }],
  ])('returns %s for %j', (valid, fields) => {
    // The fields come last, so the cases built from `semantic` keep their own id, while the others
    // get "check".
    expect(isMissionValidator({ id: 'check', capabilityId: 'evaluation', ...fields })).toBe(valid);
  });
});
