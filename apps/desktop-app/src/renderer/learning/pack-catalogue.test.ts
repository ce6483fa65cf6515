import { afterEach, expect, test } from 'vitest';
import { testBundle, testMission, testPack } from '../testing/test-course';
import {
  answerBoxOf,
  applyContentBundle,
  BUNDLED,
  catalogue,
  checkName,
  missionPromptFor,
  missionSummary,
  packUnits,
} from './pack-catalogue';

afterEach(() => applyContentBundle(null));

test('a downloaded curriculum replaces the whole built-in one until it is removed', () => {
  const builtIn = BUNDLED.packs[0]?.missions[0];
  if (!builtIn) throw new Error('no built-in mission');
  const pack = testPack('delivered', 1, { missions: [builtIn] });

  applyContentBundle(testBundle([pack]));
  expect(catalogue.PROJECT_PACKS).toEqual([pack]);
  expect(catalogue.VALIDATOR_LABELS).toEqual({});
  expect(missionPromptFor(builtIn.id, 'en')).toBeNull();

  applyContentBundle(null);
  expect(catalogue.PROJECT_PACKS).toBe(BUNDLED.packs);
  expect(missionPromptFor(builtIn.id, 'en')?.chips.length).toBeGreaterThan(0);
});

test('a running mission keeps its answer box and the names of its checks if a newer curriculum lacks the mission', () => {
  const mission = BUNDLED.packs.flatMap(({ missions }) => missions).find(({ id }) => BUNDLED.answers[id]);
  if (!mission) throw new Error('no built-in mission has an answer box');
  const texts = () => [answerBoxOf(mission.id), checkName(mission.validators[0]?.id ?? '', 'ko')];
  const before = texts();
  applyContentBundle(testBundle([testPack('delivered', 1)]));
  expect(texts()).toEqual(before);

  applyContentBundle(testBundle([testPack('delivered', 1, { missions: [mission] })]));
  expect(answerBoxOf(mission.id)).toBeUndefined();
});

test('keeps the valid parts of malformed rows in a downloaded curriculum', () => {
  const pack = testPack('pack', 3);
  const tables = {
    PACK_UNITS: { pack: [null, { title: { ko: '1부', en: 'Part 1' } }, { missionIds: ['pack-2', 7] }] },
    MISSION_PROMPTS: {
      'pack-1': { placeholder: { ko: '써요', en: 'Write' }, chips: [{ en: 'Go' }, { ko: '가' }, 'x'] },
      'pack-2': { placeholder: { ko: '써요', en: 'Write' } },
      'pack-3': { chips: [] },
    },
    MISSION_ANSWERS: { 'pack-1': { file: 'answer.md' }, 'pack-2': null },
    MISSION_LESSONS: 'none',
  };
  applyContentBundle(testBundle([pack], tables as never));

  expect(packUnits(pack)).toEqual([
    { title: { ko: '1부', en: 'Part 1' }, missionIds: [] },
    { title: { ko: '', en: '' }, missionIds: ['pack-2'] },
    { title: { ko: '', en: '' }, missionIds: ['pack-1', 'pack-3'] },
  ]);
  expect(missionPromptFor('pack-1', 'en')).toEqual({ placeholder: 'Write', chips: ['Go'] });
  expect([missionPromptFor('pack-2', 'en'), missionPromptFor('pack-3', 'en')]).toEqual([null, null]);
  expect(catalogue.MISSION_ANSWERS).toEqual({});
  expect(catalogue.MISSION_LESSONS.constructor).toBeUndefined();
});

test.each([
  ['# Only a heading', ''],
  [
    '# Title\n\n**Send** one `sentence` to [the AI](page.html).\nSee what comes.\n\nMore',
    'Send one sentence to the AI. See what comes.',
  ],
  ['- first\n- second', 'first second'],
  ['> a quote', 'a quote'],
  ['a'.repeat(80), 'a'.repeat(80)],
  [`${'a'.repeat(78)} bcd`, `${'a'.repeat(78)}…`],
  [`${'a'.repeat(78)}👩‍🚀 goes`, `${'a'.repeat(78)}…`],
])('summarises a brief in one line: %j', (en, summary) => {
  expect(missionSummary(testMission('new', { brief: { ko: '', en } }), 'en')).toBe(summary);
});
