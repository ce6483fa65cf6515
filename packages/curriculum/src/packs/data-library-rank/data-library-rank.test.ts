import { expect, test } from 'vitest';
import { missionsOf } from '../../form/pack';
import { failingChecks } from '../../testing/failing-checks';
import { folderAfter } from './finished-page';
import { DATA_LIBRARY_RANK } from './pack';

const MISSIONS = missionsOf(DATA_LIBRARY_RANK);
const FINISHED = folderAfter(8, 'ko');
const PAGE = FINISHED['index.html'] ?? '';

const section = (name: string) => new RegExp(`<section id="ds-${name}">[\\s\\S]*?</section>`);

test.each(['ko', 'en'] as const)(
  'fails the checks of a mission before it is done, and passes them afterwards (%s)',
  (language) => {
    for (const [index, mission] of MISSIONS.entries()) {
      const toDo = mission.checks.map(({ id }) => id).filter((id) => !id.endsWith('-kept'));
      expect(failingChecks(mission, folderAfter(index, language)), mission.id).toEqual(toDo);
      expect(failingChecks(mission, folderAfter(index + 1, language)), mission.id).toEqual([]);
    }
    const finished = folderAfter(8, language);
    expect(MISSIONS.flatMap((mission) => failingChecks(mission, finished))).toEqual([]);
  },
);

test.each([
  ['ds1-3-first-kept', 'first', 'id="ds-first"'],
  ['ds1-3-fair-drawn', 'fair', '<svg'],
  ['ds1-4-fair-kept', 'fair', 'id="ds-fair"'],
  ['ds1-5-json-on-page', 'shapes', '{'],
  ['ds1-5-labels-pinned', 'shapes', '내 이름표'],
  ['ds1-6-source-section', 'source', 'OA-22644'],
  ['ds1-6-source-section', 'source', '공공누리'],
  ['ds1-7-map-drawn', 'ai-map', '<svg'],
  ['ds1-8-sections-kept', 'ai-map', 'id="ds-ai-map"'],
])('%s fails when "%s" lacks %s', (id, name, piece) => {
  const page = PAGE.replace(section(name), (text) => text.replaceAll(piece, ''));
  expect(fails(id, page)).toBe(true);
});

const CHART = '<svg></svg>';
const SHAPES = '<section id="ds-shapes">';

test.each([
  [
    'ds1-1-first-answer',
    ["<p id='ds-first'>", '<p id=ds-first>'],
    ['<p id="ds-first-title">', '<a href="#ds-first">'],
  ],
  [
    'ds1-1-whole-table',
    ['6035251 and 1,565,412', '1565,412\n6,035251'],
    ['1,565,412', '1.565.412 6.035.251'],
  ],
  [
    'ds1-3-fair-drawn',
    [`<p id="ds-fair"><p id="ds-fair-title">${CHART}`, `<p id="ds-fair">${'x'.repeat(19_999)}${CHART}`],
    [`<p id="ds-fair"><p id="ds-check">${CHART}`, `<p id="ds-fair">${'x'.repeat(20_000)}${CHART}`],
  ],
  [
    'ds1-5-json-on-page',
    [`${SHAPES}{\n"구분" : 1`, `${SHAPES}{&quot;구분&#34;:1`],
    [`${SHAPES}{<span>"구분"</span>:1`, `${SHAPES}{'구분':1`, `${SHAPES}<p id="ds-source">{"구분":1`],
  ],
  [
    'ds1-5-labels-pinned',
    [`${SHAPES}내이름표`, `${SHAPES}My label: `, `${SHAPES}my Labels`],
    [`${SHAPES}MY LABEL`, `내 이름표${SHAPES}`],
  ],
  [
    'ds1-6-source-section',
    ['<p id="ds-source">KOGL Type 1, OA-22644', '<p id="ds-source">OA-22644<p id="ds-first">공공누리'],
    ['<p id="ds-first">OA-22644, KOGL', `<p id="ds-source">OA-22644${'x'.repeat(3_000)}KOGL`],
  ],
])('%s accepts and refuses the right pages', (id, accepted, refused) => {
  expect(accepted.filter((page) => fails(id, page))).toEqual([]);
  expect(refused.filter((page) => !fails(id, page))).toEqual([]);
});

function fails(id: string, page: string): boolean {
  const mission = MISSIONS.find(({ checks }) => checks.some((check) => check.id === id));
  return mission !== undefined && failingChecks(mission, { ...FINISHED, 'index.html': page }).includes(id);
}
