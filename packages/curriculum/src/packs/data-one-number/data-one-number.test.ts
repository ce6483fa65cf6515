import { expect, test } from 'vitest';
import { missionsOf } from '../../form/pack';
import { failingChecks } from '../../testing/failing-checks';
import { folderAfter } from './finished-page';
import { DATA_ONE_NUMBER } from './pack';

const MISSIONS = missionsOf(DATA_ONE_NUMBER);
const FINISHED = folderAfter(8, 'ko');
const PAGE = FINISHED['index.html'] ?? '';

const LARGE_CHART = `${' '.repeat(15_000)}</svg>`;

const failuresOnPage = (page: string) =>
  MISSIONS.flatMap((mission) => failingChecks(mission, { ...FINISHED, 'index.html': page }));
const section = (name: string) => new RegExp(`<section id="stat-${name}">[\\s\\S]*?</section>`);

test.each(['ko', 'en'] as const)(
  'fails the checks of a mission before it is done, and passes them afterwards (%s)',
  (language) => {
    for (const [index, mission] of MISSIONS.entries()) {
      const toDo = mission.checks
        .map(({ id }) => id)
        .filter((id) => !/-(kept|untouched)$|^ds4-8-no-script$/.test(id));
      expect(failingChecks(mission, folderAfter(index, language)), mission.id).toEqual(toDo);
      expect(failingChecks(mission, folderAfter(index + 1, language)), mission.id).toEqual([]);
    }
    const finished = folderAfter(8, language);
    expect(MISSIONS.flatMap((mission) => failingChecks(mission, finished))).toEqual([]);
  },
);

test.each([
  ['line', ['ds4-2-line-drawn', 'ds4-2-below-average', 'ds4-2-note-pinned', 'ds4-3-line-kept']],
  ['middle', ['ds4-3-three-values', 'ds4-3-note-pinned', 'ds4-4-middle-kept']],
  ['aside', ['ds4-4-aside-section', 'ds4-5-aside-kept']],
  ['shape', ['ds4-5-shape-drawn', 'ds4-5-august-and-range', 'ds4-5-note-pinned', 'ds4-6-shape-kept']],
  ['pairs', ['ds4-6-pairs-drawn', 'ds4-6-note-pinned', 'ds4-7-pairs-kept']],
  ['chance', ['ds4-7-weekend-weekday', 'ds4-7-months-higher', 'ds4-7-note-pinned']],
])('reports the missing section stat-%s, even if the page still links to it', (name, missing) => {
  expect(failuresOnPage(PAGE.replace(section(name), ''))).toEqual([...missing, 'ds4-8-sections-kept']);
});

test.each([
  ['ds4-1-whole-table', 'first', '2024-03-31', ['Mar 31'], []],
  ['ds4-1-sum-and-mean', 'first', '1,471', ['11,471', '1,471.5', '1,472'], ['1471', '1,471.']],
  ['ds4-1-sum-and-mean', 'first', '47.5', ['147.5', '47.45', '47.50'], ['47.5.']],
  ['ds4-2-line-drawn', 'line', '<circle', ['<rect'], []],
  [
    'ds4-2-below-average',
    'line',
    '낮은 날: 31일 중 21일 (21/31)',
    ['낮은 날: 31일 중 20일', '21일이 낮은 날', '낮은 날(47.5 아래): 21일', '낮은 날: 121일'],
    ['낮은 날: 21일', '낮은 날:\n<b>21</b>일', '낮은&nbsp;날: 21일', 'Below the average: 21 of 31'],
  ],
  ['ds4-2-note-pinned', 'line', '내 메모', ['MY NOTE', '메모'], ['내메모', 'My notes']],
  [
    'ds4-3-three-values',
    'middle',
    '16번째 값: 44',
    ['16번째 값: 45', '중앙값: 44'],
    ['16th value: <b>44', '16<sup>th</sup> value: 44', '<th>16번째 값</th><td class="num strong">44'],
  ],
  [
    'ds4-3-three-values',
    'middle',
    '보통: 31일 중 24일 (24/31)',
    ['보통: 31일 중 23일'],
    [
      '보통(31~80): 24일',
      '보통 31~80: 31일 중 24일',
      'Moderate: 24 of 31 days',
      '<th>보통</th><td class="num">31일 중</td><td class="num">24일',
    ],
  ],
  ['ds4-3-three-values', 'middle', '<svg', ['<p'], []],
  ['ds4-4-first-untouched', 'first', '1,471', ['1,303'], ['1471']],
  ['ds4-5-august-and-range', 'shape', '839', ['838', '1,839', '839.5'], []],
  [
    'ds4-5-august-and-range',
    'shape',
    '168㎍/㎥ − 16㎍/㎥ = 152㎍/㎥',
    ['152 (168 − 16)', '168 − 15 = 153'],
    [
      '168 µg/m3 − 16 µg/m3 = 152',
      '<b class="num">168</b> <span class="sign">−</span> <b class="num">16</b> = 152',
    ],
  ],
  [
    'ds4-5-august-and-range',
    'shape',
    '168㎍/㎥ − 16㎍/㎥ = 152㎍/㎥',
    [],
    ['168 - 16 = 152', '168 µg/m&sup3; &minus; 16 µg/m<sup>3</sup> = 152'],
  ],
  ['ds4-5-august-and-range', 'shape', '</svg>', [], [LARGE_CHART]],
  ['ds4-5-note-pinned', 'shape', '</svg>', [], [LARGE_CHART]],
  ['ds4-6-pairs-drawn', 'pairs', '<circle', ['<rect'], []],
  [
    'ds4-7-weekend-weekday',
    'chance',
    '주말 평균: 43.6',
    ['주말 평균: 43.5', '43.6'],
    ['Weekend mean: 43.6', '<th>주말 평균</th><td class="num strong">43.6'],
  ],
  ['ds4-7-weekend-weekday', 'chance', '평일 평균: 49.3', ['평일 평균: 49.2'], []],
  [
    'ds4-7-months-higher',
    'chance',
    '평일이 더 높았던 달: 12달 중 7달 (7/12)',
    ['평일이 더 높았던 달: 12달 중 5달 (5/12)', '주말이 더 높았던 달: 7달'],
    ['평일이 더 높았던 달: 7달', 'Months that were higher on weekdays: 7 of 12 (7/12)'],
  ],
])('%s searches stat-%s for: %s', (id, name, piece, refused, accepted) => {
  const withPiece = (other: string) =>
    PAGE.replace(section(name), (text) => {
      expect(text).toContain(piece);
      return text.replaceAll(piece, other);
    });
  expect(refused.filter((other) => !failuresOnPage(withPiece(other)).includes(id))).toEqual([]);
  expect(accepted.filter((other) => failuresOnPage(withPiece(other)).includes(id))).toEqual([]);
});

test('requires the conclusion above the first answer, and no script on the page', () => {
  const card = PAGE.match(section('conclusion'))?.[0] ?? '';
  const below = PAGE.replace(card, '').replace('</body>', `${card}</body>`);
  expect(failuresOnPage(below)).toEqual(['ds4-8-conclusion-card']);

  const noScript = ['ds4-1-no-script', 'ds4-8-no-script'];
  expect(failuresOnPage(PAGE.replace('</body>', '<SCRIPT src="x"></body>'))).toEqual(noScript);
  expect(failuresOnPage(PAGE.replace('</body>', '<noscript></noscript></body>'))).toEqual([]);
});
