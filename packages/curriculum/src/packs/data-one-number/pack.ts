import type { Pack } from '../../form/pack';
import { ONE_NUMBER } from './ds4-1-one-number';
import { LINE_UP_THE_DAYS } from './ds4-2-line-up';
import { THREE_MIDDLES } from './ds4-3-three-middles';
import { SET_ASIDE } from './ds4-4-set-aside';
import { SHAPE } from './ds4-5-shape';
import { PAIRS } from './ds4-6-pairs';
import { CHANCE } from './ds4-7-chance';
import { ANSWER_AGAIN } from './ds4-8-answer-again';

export const DATA_ONE_NUMBER: Pack = {
  id: 'data-one-number',
  title: { ko: '숫자 하나로 말해도 될까', en: 'Can One Number Say It?' },
  tagline: {
    ko: '측정소 한 곳의 한 달 공기 기록을 먼저 숫자 하나로 받아요. 그다음부터는 확인하기 전에 짐작부터 하고, 그 숫자로 무엇을 알 수 있고 무엇을 알 수 없는지 따져 봐요.',
    en: 'Get a month of air records from one measuring station as a single number. From then on, make a guess before every check and find out what that number tells you and what it doesn’t.',
  },
  learns: {
    ko: '평균·중앙값·최빈값(대푯값) · 눈에 걸리는 값과 범위 · 히스토그램으로 모양 보기 · 산점도로 두 칸의 관계 보기 · 함께 움직여도 까닭은 아님 · 가능성과 우연한 흔들림',
    en: 'Mean, median and mode (the typical values) · Values that catch your eye, and the range · Reading shape from a histogram · Reading how two columns move together from a scatter plot · Moving together is not a reason · Chance, and how small counts wobble',
  },
  estimatedMinutes: 180,
  units: [
    {
      title: { ko: '1부 · 숫자 하나 받고 줄 세우기', en: 'Part 1 · Get one number and line up the days' },
      missions: [ONE_NUMBER, LINE_UP_THE_DAYS],
    },
    {
      title: { ko: '2부 · 고르고 다시 셈하기', en: 'Part 2 · Choose and count again' },
      missions: [THREE_MIDDLES, SET_ASIDE],
    },
    {
      title: { ko: '3부 · 그림으로 보고 이름 붙이기', en: 'Part 3 · See it as pictures and name them' },
      missions: [SHAPE, PAIRS],
    },
    {
      title: { ko: '4부 · 따져 보고 다시 답하기', en: 'Part 4 · Weigh a claim and answer again' },
      missions: [CHANCE, ANSWER_AGAIN],
    },
  ],
};
