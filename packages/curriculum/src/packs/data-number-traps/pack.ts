import type { Pack } from '../../form/pack';
import { SUM_EVERYTHING } from './ds3-1-sum-everything';
import { WHICH_SUMS_MEAN } from './ds3-2-which-sums-mean';
import { LINE_UP_AREAS } from './ds3-3-line-up-areas';
import { AREA_RULE } from './ds3-4-area-rule';
import { COUNT_WORDS } from './ds3-5-count-words';
import { MY_COUNT_RULE } from './ds3-6-my-count-rule';
import { COLUMN_MANUAL } from './ds3-7-column-manual';
import { CLOSE_NOTEBOOK } from './ds3-8-close-notebook';

export const DATA_NUMBER_TRAPS: Pack = {
  id: 'data-number-traps',
  title: { ko: '숫자 함정 수첩', en: 'The Number Trap Notebook' },
  tagline: {
    ko: '서울 지하철 표와 공원 표를, 글자만 보고 세는 셈 기계에게 맡겨요. 잘못 센 곳에서 함정을 찾아 칸마다 약속을 하나씩 정하면, 수첩이 칸 설명서가 돼요.',
    en: 'Hand tables of Seoul’s subway and parks to a counting machine that goes by characters alone. Find the traps in what it counts, set a promise for each column, and your notebook becomes a column guide.',
  },
  learns: {
    ko: '더할까, 셀까(수치형·범주형) · 숫자로 적힌 이름표 · 칸 약속과 약속을 어긴 값 · 글 칸을 기준으로 세기와 새 칸의 값 · 칸 설명서(메타데이터)와 1차·2차 자료',
    en: 'Add it up or count it (numeric · categorical) · Name tags written in digits · Column promises and the values that break them · Counting a column of words by your own test, and what a new column holds · The column guide (metadata), and primary vs secondary data',
  },
  estimatedMinutes: 155,
  units: [
    {
      title: { ko: '1부 · 더하고 따지기', en: 'Part 1 · Add up and question' },
      missions: [SUM_EVERYTHING, WHICH_SUMS_MEAN],
    },
    {
      title: { ko: '2부 · 줄 세우고 약속 정하기', en: 'Part 2 · Line up and promise' },
      missions: [LINE_UP_AREAS, AREA_RULE],
    },
    {
      title: { ko: '3부 · 낱말 세고 기준 정하기', en: 'Part 3 · Count words and set a rule' },
      missions: [COUNT_WORDS, MY_COUNT_RULE],
    },
    {
      title: { ko: '4부 · 설명서 쓰고 닫기', en: 'Part 4 · Write the guide and close' },
      missions: [COLUMN_MANUAL, CLOSE_NOTEBOOK],
    },
  ],
};
