import type { Pack } from '../../form/pack';
import { ANNOUNCE } from './ds2-1-announce';
import { STOP_BEFORE_POSTING } from './ds2-2-stop-before-posting';
import { POST_NO_NAMES } from './ds2-3-post-no-names';
import { MATCH_BY_HAND } from './ds2-4-match-by-hand';
import { SHARING_RULES } from './ds2-5-sharing-rules';
import { TRY_AGAIN } from './ds2-6-try-again';
import { SIGNUP_SCREEN } from './ds2-7-signup-screen';
import { RECHECK_CARD } from './ds2-8-recheck-card';

export const DATA_BEFORE_SHARING: Pack = {
  id: 'data-before-sharing',
  title: { ko: '데이터 올리기 전에', en: 'Before You Share Data' },
  tagline: {
    ko: '서울 도서관 표로 발표문을 받고, 붙이기 직전에 멈춰요. 이름 없는 기록이 무엇을 알려 주는지 직접 보고, 표와 가입 화면을 고친 다음, 내 점검 질문으로 첫 발표문을 다시 써요.',
    en: 'Get an announcement from a table of Seoul’s libraries and stop just before it goes up. See for yourself what records without names still give away, fix the table and a sign-up screen, then rewrite that announcement with check questions of your own.',
  },
  learns: {
    ko: '누가 빠졌나(수집 편향) · 합치면 드러나는 정보와 재식별 · 공개용 표(빼기·묶기·가리기) · 알고 하는 동의와 속임수 설계 · 점검 질문 만들기',
    en: "Who's missing (collection bias) · Re-identification from joined clues · Tables safe to share (drop, group, mask) · Informed consent and deceptive design · Writing your own check questions",
  },
  estimatedMinutes: 165,
  units: [
    {
      title: { ko: '1부 · 발표하고 멈추기', en: 'Part 1 · Announce and stop' },
      missions: [ANNOUNCE, STOP_BEFORE_POSTING],
    },
    {
      title: { ko: '2부 · 올리고 맞춰 보기', en: 'Part 2 · Post and match' },
      missions: [POST_NO_NAMES, MATCH_BY_HAND],
    },
    {
      title: { ko: '3부 · 표를 바꾸고 시험하기', en: 'Part 3 · Change the table and test it' },
      missions: [SHARING_RULES, TRY_AGAIN],
    },
    {
      title: { ko: '4부 · 동의를 보고 다시 쓰기', en: 'Part 4 · Look at consent and rewrite' },
      missions: [SIGNUP_SCREEN, RECHECK_CARD],
    },
  ],
};
