import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { missionsOf } from '../../form/pack';
import { failingChecks } from '../../testing/failing-checks';
import { DATA_LIBRARY_RANK } from './pack';
import { SECTIONS } from './shared';

const MISSIONS = missionsOf(DATA_LIBRARY_RANK);

/** The folder as a student and an agent leave it who did all that the missions ask. */
const FINISHED = Object.fromEntries(
  readdirSync(join(import.meta.dirname, 'finished')).map((name) => [
    name,
    readFileSync(join(import.meta.dirname, 'finished', name), 'utf8'),
  ]),
);
const PAGE = FINISHED['index.html'] ?? '';

/** The section that each mission adds, in the order of the missions. */
const ADDS = ['first', 'doubt', 'fair', 'check', 'shapes', 'source', 'ai-map', 'conclusion'];

/** What is there when so many missions are done. */
function folderAfter(missions: number): Record<string, string> {
  const answers = MISSIONS.slice(0, missions).flatMap(({ answer }) => answer?.file ?? []);
  const page = ADDS.slice(missions).reduce((rest, name) => rest.replace(section(name), ''), PAGE);
  return { 'index.html': page, ...Object.fromEntries(answers.map((file) => [file, FINISHED[file] ?? ''])) };
}

const section = (name: string) => new RegExp(`<section id="ds-${name}">[\\s\\S]*?</section>`);

test('opens the checks of a mission when it starts, and closes them with what the mission adds', () => {
  expect(ADDS).toEqual(SECTIONS);
  for (const [index, mission] of MISSIONS.entries()) {
    const open = mission.checks.map(({ id }) => id).filter((id) => !id.endsWith('-kept'));
    expect(failingChecks(mission, folderAfter(index)), mission.id).toEqual(open);
    expect(failingChecks(mission, folderAfter(index + 1)), mission.id).toEqual([]);
  }
});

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
  expect(open(id, page)).toBe(true);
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
])('%s accepts and refuses', (id, accepted, refused) => {
  expect(accepted.filter((page) => open(id, page))).toEqual([]);
  expect(refused.filter((page) => !open(id, page))).toEqual([]);
});

function open(id: string, page: string): boolean {
  const mission = MISSIONS.find(({ checks }) => checks.some((check) => check.id === id));
  return mission !== undefined && failingChecks(mission, { ...FINISHED, 'index.html': page }).includes(id);
}
