import { describe, expect, test } from 'vitest';
import { missionsOf } from '../../form/pack';
import { failingChecks } from '../../testing/failing-checks';
import { folderAfter } from './finished-page';
import { DATA_BEFORE_SHARING } from './pack';

const MISSIONS = missionsOf(DATA_BEFORE_SHARING);
const FINISHED = folderAfter(8, 'ko');
const PAGE = FINISHED['index.html'] ?? '';

const failuresIn = (files: Record<string, string>) =>
  MISSIONS.flatMap((mission) => failingChecks(mission, files));

test.each(['ko', 'en'] as const)(
  'fails the checks of a mission before it is done, and passes them afterwards (%s)',
  (language) => {
    for (const [index, mission] of MISSIONS.entries()) {
      const toDo = mission.checks.map(({ id }) => id).filter((id) => !/-(kept|still-shareable)$/.test(id));
      expect(failingChecks(mission, folderAfter(index, language)), mission.id).toEqual(toDo);
      expect(failingChecks(mission, folderAfter(index + 1, language)), mission.id).toEqual([]);
    }
    expect(failuresIn(folderAfter(8, language))).toEqual([]);
  },
);

test.each([
  [
    'announce',
    ['ds2-1-announce-made', 'ds2-1-first-last-values', 'ds2-2-announce-kept', 'ds2-8-sections-kept'],
  ],
  ['stop', ['ds2-2-stop-pinned', 'ds2-8-sections-kept']],
  [
    'board',
    [
      'ds2-3-board-made',
      'ds2-3-board-shown',
      'ds2-4-board-kept',
      'ds2-5-board-shareable',
      'ds2-6-board-still-shareable',
      'ds2-8-sections-kept',
      'ds2-8-board-still-shareable',
    ],
  ],
  ['found', ['ds2-4-found-note', 'ds2-8-sections-kept']],
  ['rules', ['ds2-5-rules-pinned', 'ds2-8-sections-kept']],
  ['retry', ['ds2-6-retry-pinned', 'ds2-8-sections-kept']],
  ['signup', ['ds2-7-signup-shown', 'ds2-8-sections-kept']],
  ['consent', ['ds2-7-consent-fixed', 'ds2-8-sections-kept']],
  ['card', ['ds2-8-card-pinned', 'ds2-8-no-record-numbers']],
])('reports the missing section eth-%s, even if the page still links to it', (id, missing) => {
  const page = PAGE.replace(new RegExp(`<section id="eth-${id}">[\\s\\S]*?</section>`), '');
  expect(failuresIn({ ...FINISHED, 'index.html': page })).toEqual(missing);
});

const BOARD = ['ds2-5-board-shareable', 'ds2-6-board-still-shareable', 'ds2-8-board-still-shareable'];
const NUMBERS = 'ds2-8-no-record-numbers';

describe.each([
  ['board', 'R07', [...BOARD, NUMBERS]],
  ['board', '08:47', BOARD],
  ['board', '8시 47분', BOARD],
  ['board', '7시 반, 아침(6~9시), 4.5:1, R31, R301, SR01, R&D, R2', []],
  ['board', `${'<br>'.repeat(10_000)}`, ['ds2-3-board-shown', ...BOARD]],
  ['found', 'R05', ['ds2-4-found-note', NUMBERS]],
  ['found', '7:31', ['ds2-4-found-note']],
  ['found', '13번째 줄', ['ds2-4-found-note']],
  ['found', '13번 줄이', ['ds2-4-found-note']],
  ['found', 'row 13', ['ds2-4-found-note']],
  ['found', '13th row', ['ds2-4-found-note']],
  ['found', 'BR05, R31, 13번 줄었다, 13번 줄인 기록, narrow 3, thirteenth row, 1979년생', []],
  ['card', '<!-- R30 -->', [NUMBERS]],
] as const)('in eth-%s', (id, text, failing) => {
  test(`${text.slice(0, 60)} fails ${failing.join(', ') || 'nothing'}`, () => {
    const page = PAGE.replace(`<section id="eth-${id}">`, `$&${text}`);
    expect(failuresIn({ ...FINISHED, 'index.html': page })).toEqual(failing);
  });
});

test.each([
  ['1,565,412', '', ['ds2-1-first-last-values']],
  ['연습용 화면이에요 — 일부러', '연습용 자전거 앱, 일부러', ['ds2-7-signup-shown']],
  ['연습용으로 지어낸 기록이에요', '공개 글이에요', ['ds2-3-board-shown']],
])('reports that %s is missing', (piece, other, failing) => {
  expect(PAGE).toContain(piece);
  expect(failuresIn({ ...FINISHED, 'index.html': PAGE.replace(piece, other) })).toEqual(failing);
});

test('treats an answer box with only whitespace as empty', () => {
  const blank = Object.fromEntries(Object.keys(FINISHED).map((file) => [file, ' \n\n']));
  expect(failuresIn({ ...blank, 'index.html': PAGE })).toEqual([
    'ds2-2-stop-not-empty',
    'ds2-3-guess-not-empty',
    'ds2-4-found-not-empty',
    'ds2-5-rules-not-empty',
    'ds2-6-retry-not-empty',
    'ds2-7-consent-not-empty',
    'ds2-8-recheck-not-empty',
  ]);
});
