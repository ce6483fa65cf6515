import type { Pack } from '../../form/pack';
import { JUST_ASK } from './ds1-1-just-ask';
import { WHAT_IS_ODD } from './ds1-2-what-is-odd';
import { CHOOSE_THE_MEASURE } from './ds1-3-choose-the-measure';
import { CHECK_ONE_NUMBER } from './ds1-4-check-one-number';
import { THREE_SHAPES } from './ds1-5-three-shapes';
import { WHERE_FROM } from './ds1-6-where-from';
import { AI_MAP } from './ds1-7-ai-map';
import { ANSWER_THE_DOUBT } from './ds1-8-answer-the-doubt';

export const DATA_LIBRARY_RANK: Pack = {
  id: 'data-library-rank',
  title: { ko: '데이터로 1등 가리기', en: 'Settle It with Data' },
  tagline: {
    ko: '표 26줄에서 시작해 AI에게 그냥 물어보고, 1등을 무엇으로 뽑았는지 따져서 다시 답하게 해요.',
    en: 'Start with a table of 26 rows and just ask the AI. Then work out how it picked first place and have it answer again.',
  },
  learns: {
    ko: '데이터란 무엇인가 · 무엇으로 셀까(공정한 비교) · 데이터의 모양과 출처 · AI와 머신러닝',
    en: 'What data is · Choosing what to count (fair comparison) · Shapes and sources of data · AI and machine learning',
  },
  estimatedMinutes: 150,
  units: [
    {
      title: { ko: '1부 · 묻고 의심하기', en: 'Part 1 · Ask and doubt' },
      missions: [JUST_ASK, WHAT_IS_ODD],
    },
    {
      title: { ko: '2부 · 다시 세고 확인하기', en: 'Part 2 · Count again and check' },
      missions: [CHOOSE_THE_MEASURE, CHECK_ONE_NUMBER],
    },
    {
      title: { ko: '3부 · 데이터 들여다보기', en: 'Part 3 · Look into the data' },
      missions: [THREE_SHAPES, WHERE_FROM],
    },
    {
      title: { ko: '4부 · 자리 찾고 답하기', en: 'Part 4 · Find its place and answer' },
      missions: [AI_MAP, ANSWER_THE_DOUBT],
    },
  ],
};
