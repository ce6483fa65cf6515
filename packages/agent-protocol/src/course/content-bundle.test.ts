/*
 * Feeds variations of one small valid bundle to `validateContentBundle`. Except for one check of
 * the length, the tests compare the complete list of problems, so a changed order, a reworded
 * Korean message or an additional problem fails them. `problemsOf` joins both parts of a problem
 * into one string to keep the expected lists readable.
 */
import { describe, expect, it } from 'vitest';
import { validateContentBundle } from './content-bundle';

const text = { ko: '글', en: 'Text' };
const axis = { value: 'x', source: 'user_declared' };
const mission = (id: string) => ({
  id,
  specVersion: 1,
  title: text,
  context: { domain: axis, task: axis, dataset: axis, environment: axis, stakeholder: axis },
  targets: [{ capabilityId: 'evaluation', targetLevel: 1, weight: 'primary' }],
  validators: [{ id: 'constructor', capabilityId: 'evaluation', type: 'artifact_exists', target: 'a' }],
  scaffold: { maxLevel: 'S2', autonomy: 'A3' },
});
const pack = (id: string, ...missions: unknown[]) => ({
  id,
  templateId: id,
  title: text,
  tagline: text,
  learns: text,
  missions,
});
const asset = { path: 'lessons/one.html', sha256: 'a'.repeat(64), bytes: 0 };
/**
 * Covers what the validator tolerates: a unit without `missionIds` adds nothing to the order one,
 * two; a label may belong to no check; and a lesson that is not a string is not looked up.
 */
const tables = {
  PACK_UNITS: { arcade: [{ missionIds: ['one'] }, {}, { missionIds: ['two'] }] },
  VALIDATOR_LABELS: { constructor: text, unused: text },
  MISSION_LESSONS: { one: '/__zolt/lessons/one.html', two: 5 },
};
const bundle = {
  bundleVersion: 1,
  revision: 'r1',
  minAppVersion: '1.0.0',
  packs: [pack('arcade', mission('one'), mission('two'))],
  assets: [asset],
  tables,
};

const problemsOf = (value: unknown) =>
  validateContentBundle(value).map(({ where, what }) => `${where}: ${what}`);

it('finds no problems in a valid bundle', () => {
  expect(problemsOf(bundle)).toEqual([]);
});

// A list counts as an object, so it fails only at the version. In the last case the asset and the
// table are invalid, too, but go unreported because the validation ends at the empty list of
// packs.
it.each<[string, unknown, string[]]>([
  ['a number', 5, ['bundle: 객체가 아니다']],
  ['a list', [], ['bundle.bundleVersion: 1 이어야 한다']],
  ['another version', { bundleVersion: 2 }, ['bundle.bundleVersion: 1 이어야 한다']],
  [
    'no packs',
    { ...bundle, revision: ' ', packs: [], assets: [{}], tables: { X: null } },
    ['bundle.revision: 비어 있다', 'bundle.packs: 팩이 하나도 없다'],
  ],
])('reports no further problems after %s', (_case, value, problems) => {
  expect(problemsOf(value)).toEqual(problems);
});

describe('assets', () => {
  // The valid asset stays in the list so that the lesson of mission one still resolves and the
  // refused path is the only problem.
  it.each(['lessons/../x', '/x', 'c:/x', '', 'a\0b'])('refuses the path %j', (path) => {
    expect(problemsOf({ ...bundle, assets: [asset, { ...asset, path }] })).toEqual([
      `asset ${path}: 경로가 안전하지 않다(절대경로·.. 금지)`,
    ]);
  });

  it('reports every invalid asset, and lessons whose asset has no safe path', () => {
    // The name "..x" is no parent step, so the first two paths are accepted and the second counts
    // as a duplicate. The third path is refused and therefore not recorded, which leaves the
    // lesson of mission one without its file.
    const assets = [
      { ...asset, path: 'lessons/..x', sha256: 'A'.repeat(64) },
      { ...asset, path: 'lessons/..x', bytes: -1 },
      { ...asset, path: '/lessons/one.html' },
      null,
    ];
    expect(problemsOf({ ...bundle, assets })).toEqual([
      'asset lessons/..x: sha256 이 64자 hex 가 아니다',
      'asset lessons/..x: bytes 가 숫자가 아니다',
      'asset lessons/..x: 같은 경로가 두 번 있다',
      'asset /lessons/one.html: 경로가 안전하지 않다(절대경로·.. 금지)',
      'asset #4: 경로가 안전하지 않다(절대경로·.. 금지)',
      'pack arcade / mission one: 수업 /__zolt/lessons/one.html 이 번들 자산에 없다',
    ]);
  });
});

describe('packs and missions', () => {
  it('reports all invalid packs and missions, not just the first', () => {
    // The second "arcade" pack repeats both a pack id and a mission id. In "broken", the first
    // mission has an id but is no valid mission, and the second is a bare string, so it is named
    // "#2" and cannot match the listed "four".
    const packs = [
      null,
      pack('arcade', mission('one'), mission('two')),
      { ...pack('arcade', mission('two')), templateId: ' ', tagline: { ko: '글', en: ' ' } },
      pack('empty'),
      pack('broken', { id: 'three' }, 'four'),
    ];
    const known = { ...tables, PACK_UNITS: { empty: [], broken: [{ missionIds: ['three', 'four'] }] } };
    // The prompt for "three" is reported because only valid missions have their ids recorded. The
    // pack ids "empty" and "broken" are known in spite of the problems in these packs.
    expect(problemsOf({ ...bundle, packs, tables: { ...known, MISSION_PROMPTS: { three: 'x' } } })).toEqual([
      'pack #1: id 가 비어 있다',
      'pack arcade: 같은 팩 id 가 두 번 있다',
      'pack arcade: templateId 가 비어 있다',
      'pack arcade.tagline: ko/en 이 둘 다 필요하다',
      'pack arcade / mission two: 같은 미션 id 가 두 번 있다 — 완주 기록이 섞인다',
      'pack empty: 미션이 하나도 없다',
      'pack broken / mission three: 미션 스펙이 계약을 지키지 않는다',
      'pack broken / mission #2: 미션 스펙이 계약을 지키지 않는다',
      'pack broken: 단원이 미션 전부를 순서 그대로 한 번씩 담지 않는다 — 빠진 미션은 화면에서 사라진다',
      'tables.MISSION_PROMPTS.three: 이 id 를 가진 팩·미션이 번들에 없다',
    ]);
  });

  // The three lists stand for a wrong order, a surplus entry and a missing entry.
  it.each([[['two', 'one']], [['one', 'two', 'two']], [['one']]])(
    'reports units that do not list every mission once and in order: %j',
    (missionIds) => {
      const known = { ...tables, PACK_UNITS: { arcade: [{ missionIds }] } };
      expect(problemsOf({ ...bundle, tables: known })).toEqual([
        'pack arcade: 단원이 미션 전부를 순서 그대로 한 번씩 담지 않는다 — 빠진 미션은 화면에서 사라진다',
      ]);
    },
  );

  it('requires a label for every check, even if its id is "constructor"', () => {
    const unnamed = (id: string) => `pack arcade / mission ${id}: 검사 constructor 에 이름이 없다`;
    // Without tables no check has a label, and an empty label counts as none, so both bundles
    // yield one problem for each of the two missions.
    expect(problemsOf({ ...bundle, tables: undefined })).toEqual([unnamed('one'), unnamed('two')]);
    expect(problemsOf({ ...bundle, tables: { VALIDATOR_LABELS: { constructor: '' } } })).toHaveLength(2);
  });
});

it('reports table entries for packs and missions that the bundle does not hold', () => {
  // The string fails as a table even under a validator table's name. The list passes as an object,
  // and its index "0" is then looked up as a mission id.
  const known = { ...tables, PACK_UNITS: { other: [] }, VALIDATOR_WHEN_FAILED: 'x', MISSION_STARTERS: ['x'] };
  expect(problemsOf({ ...bundle, tables: known })).toEqual([
    'tables.PACK_UNITS.other: 이 id 를 가진 팩·미션이 번들에 없다',
    'tables.VALIDATOR_WHEN_FAILED: 객체가 아니다',
    'tables.MISSION_STARTERS.0: 이 id 를 가진 팩·미션이 번들에 없다',
  ]);
});
