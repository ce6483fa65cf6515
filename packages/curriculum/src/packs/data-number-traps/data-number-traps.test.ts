import { expect, test } from 'vitest';
import { missionsOf } from '../../form/pack';
import { failingChecks } from '../../testing/failing-checks';
import { folderAfter } from './finished-page';
import { DATA_NUMBER_TRAPS } from './pack';

const MISSIONS = missionsOf(DATA_NUMBER_TRAPS);
const FINISHED = folderAfter(8, 'ko');
const PAGE = FINISHED['index.html'] ?? '';

const failuresIn = (files: Record<string, string>) =>
  MISSIONS.flatMap((mission) => failingChecks(mission, files));
const failuresOnPage = (page: string) => failuresIn({ ...FINISHED, 'index.html': page });
const section = (id: string) => new RegExp(`<section id="def-${id}">[\\s\\S]*?</section>`);

test.each(['ko', 'en'] as const)(
  'fails the checks of a mission before it is done, and passes them afterwards (%s)',
  (language) => {
    for (const [index, mission] of MISSIONS.entries()) {
      const toDo = mission.checks.map(({ id }) => id).filter((id) => !/^ds3-[2468]-.*-kept$/.test(id));
      expect(failingChecks(mission, folderAfter(index, language)), mission.id).toEqual(toDo);
      expect(failingChecks(mission, folderAfter(index + 1, language)), mission.id).toEqual([]);
    }
    expect(failuresIn(folderAfter(8, language))).toEqual([]);
  },
);

test.each([
  ['sum', ['ds3-1-sum-made', 'ds3-1-whole-table', 'ds3-2-sum-kept', 'ds3-8-pages-kept']],
  ['trap1', ['ds3-2-trap1-pinned', 'ds3-8-pages-kept']],
  [
    'parks',
    ['ds3-3-parks-made', 'ds3-3-all-parks', 'ds3-3-raw-kept', 'ds3-8-pages-kept', 'ds3-8-raw-still-kept'],
  ],
  [
    'area',
    ['ds3-3-area-made', 'ds3-3-area-raw-kept', 'ds3-4-area-kept', 'ds3-8-pages-kept', 'ds3-8-raw-still-kept'],
  ],
  ['trap2', ['ds3-4-trap2-pinned', 'ds3-4-marked-not-fixed', 'ds3-8-pages-kept']],
  ['count', ['ds3-5-count-made', 'ds3-5-all-parks', 'ds3-6-count-kept', 'ds3-8-pages-kept']],
  ['trap3', ['ds3-6-trap3-pinned', 'ds3-6-new-column', 'ds3-8-pages-kept']],
  ['manual', ['ds3-7-manual-made', 'ds3-7-manual-cols-a', 'ds3-7-manual-cols-b', 'ds3-8-pages-kept']],
  ['card', ['ds3-8-card-pinned']],
])('reports the missing section def-%s, even if the page still links to it', (id, missing) => {
  expect(failuresOnPage(PAGE.replace(section(id), ''))).toEqual(missing);
});

test.each([
  ['sum', '2410', '12,410', ['ds3-1-whole-table']],
  ['sum', '2410', '2,410', []],
  ['sum', '<table>', '<pre>', ['ds3-1-whole-table']],
  ['parks', '휘파람공원', '', ['ds3-3-all-parks']],
  ['parks', '41,750.00㎡', '41,750㎡', ['ds3-3-raw-kept']],
  ['parks', '24,300㎡ (연못 1,200㎡ 포함)', '24,300㎡', ['ds3-3-raw-kept', 'ds3-8-raw-still-kept']],
  ['area', '24,300㎡ (연못 1,200㎡ 포함)', '24,300 m²', ['ds3-3-area-raw-kept', 'ds3-8-raw-still-kept']],
  ['trap2', '41,750.00㎡', '41750', ['ds3-4-marked-not-fixed']],
  ['count', '구름다리공원', '', ['ds3-5-all-parks']],
  ['trap3', '걸린 낱말', '까닭', ['ds3-6-new-column']],
  ['trap3', 'class="count-bar', 'class="bar', ['ds3-6-new-column']],
  ['trap3', 'class="count-bar', 'class="bar count-bar', []],
  ['trap3', '휘파람공원', '', ['ds3-6-new-column']],
  ['manual', '>연번', '>번호', ['ds3-7-manual-cols-a']],
  ['manual', '>지역', '>구', ['ds3-7-manual-cols-b']],
])('in def-%s, replacing "%s" with "%s" fails %j', (id, piece, other, failing) => {
  const page = PAGE.replace(section(id), (text) => text.replaceAll(piece, other));
  expect(page).not.toBe(PAGE);
  expect(failuresOnPage(page)).toEqual(failing);
});

test('treats an answer box with only whitespace as empty', () => {
  const blank = Object.fromEntries(Object.keys(FINISHED).map((file) => [file, ' \n\n']));
  expect(failuresIn({ ...blank, 'index.html': PAGE })).toEqual([
    'ds3-2-sums-not-empty',
    'ds3-4-area-not-empty',
    'ds3-6-count-not-empty',
    'ds3-7-manual-not-empty',
    'ds3-8-notebook-not-empty',
  ]);
});
