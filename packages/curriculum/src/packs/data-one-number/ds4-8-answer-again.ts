/*
 * Defines the closing mission, in which the student answers the opening question about March again
 * and places that answer above everything else on the page. There is a single chat request: it
 * turns the saved answer into a conclusion card and marks the first answer as questioned. The
 * checks then confirm that the answer exists, that the card stands above the first answer, that
 * the earlier sections are still there and that the page passes the script check. Nothing is
 * computed in this step, so the numbers on the card have to come from sections built before.
 * Saving the answer has to precede the request, because the card quotes the file.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE, WHAT_GOES_ONLINE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { holdsAll } from '../../form/patterns';
import { BLANK, quoted, text } from '../../form/text';
import { statsData } from './context';
import { ds4Guidance } from './rules';
import { hasNoScript, PAGE, SECTIONS } from './shared';

/**
 * Used by the answer box and the not-empty check. There is no pin request in this mission, so
 * CONCLUDE carries the file name into the chat, and the guidance and the label repeat it. All of
 * them have to change together if the file is renamed.
 */
const FILE = 'answer.md';
/**
 * The only chip, quoted in the brief and in the failure message of the card check. It asks for two
 * edits, the new card and the status of the first answer; the page checks test the place of the
 * card, not the status wording. In the pattern below, the search moves forward one character at a
 * time and may not step onto the first answer. With the card first it reaches the card and
 * matches; with the first answer on top it stops there and fails. A page without the first answer
 * fails as well.
 */
const CONCLUDE = {
  ko: 'answer.md로 페이지 맨 위에 결론 카드를 만들고, 처음 답에는 따져 봤다고 표시해 줘',
  en: 'Make a conclusion card from answer.md at the top of the page, and mark the first answer as questioned',
};

/** Matches if the conclusion card is above the first answer. Anchored at the start, so that long pages are fast. */
const CARD_COMES_FIRST = String.raw`${holdsAll(PAGE.has('first'))}(?:(?!${PAGE.has('first')})[\s\S])*?${PAGE.has('conclusion')}`;

/**
 * The card holds exactly three things, and its last line repeats the old mean, so that the old and
 * the new answer can be compared at the top. Placing it above "stat-first" is what the card check
 * tests. In "stat-first" only the status line may change: the earlier answer stays readable, now
 * with a pointer to the card. "My note" is the heading for notes pinned at the bottom of a section
 * in the missions before this one, and the card isn’t such a note. A doubtful number or a claim
 * that reaches too far is questioned once but never corrected, since the answer belongs to the
 * student.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 처음 답을 다시 써서 페이지 맨 위에 결론으로 올립니다.',
    'In this mission the student rewrites the first answer and puts it at the top of the page as a conclusion.',
  ],
  BLANK,
  [
    '`answer.md`를 대신 쓰거나 다듬지 않습니다. 어느 값을 써야 하는지, 며칠이 나쁜 날인지 물으면 이미 페이지에 있는 값과 구역의 제목만 알려 주고 고르는 일은 돌려줍니다. 아직 모르는 것을 먼저 늘어놓지 않습니다. 바로 물으면 `data/README.md`의 "이 데이터에 없는 것"에 있는 문장으로만 답합니다.',
    'Neither write nor polish `answer.md`. Asked which value to use or how many days were bad, name only the values and section headings that are on the page already and hand the choice back. Lay out nothing first that is still unknown. Answer direct questions about it only with sentences from "What this data doesn’t hold" in `data/README.md`.',
  ],
  BLANK,
  [
    '결론 카드를 만들어 달라고 하면 먼저 `answer.md`를 읽습니다. 비어 있으면 먼저 적어 달라고 합니다. 제목과 차례 바로 아래, "stat-first" 위에 "stat-conclusion" 구역을 만들고 세 가지만 넣습니다: 제목 "결론 카드", `answer.md` 전체를 그대로 인용한 글, "stat-first"의 값을 옮긴 한 줄 "처음 답: 평균 ○㎍/㎥". "내 메모"라는 제목은 여기에 쓰지 않습니다. 새로 셈하지 않고, 다른 구역을 옮기지 않습니다.',
    'Asked for the conclusion card, read `answer.md` first; if it is empty, ask the student to write in it. Directly below the title and the contents list, above "stat-first", make the section "stat-conclusion" with exactly three things: the heading "Conclusion card", the whole of `answer.md` quoted without a change, and one line with the value from "stat-first": "First answer: a mean of ___ µg/m³". The heading "My note" is not used here. Compute nothing new and move no other section.',
  ],
  [
    '그다음 "stat-first"에서는 마지막 상태 줄만 "상태: 따져 봤어요 — 맨 위 결론 카드를 보세요"로 바꿉니다.',
    'Then change only the last line of "stat-first", the status, to "Status: we questioned it — see the conclusion card at the top".',
  ],
  BLANK,
  [
    '답에 나온 수가 페이지에 없거나, 서울 전체나 오늘의 공기로 넓힌 말이 있으면 고치지 않고, 그 말을 표의 어디에서 볼 수 있는지 대화에서 한 번만 묻습니다. 학생이 그대로 두겠다고 하면 그대로 올립니다.',
    'If the answer holds a number that is not on the page, or stretches to the whole city or today’s air, correct nothing: ask once in the conversation where in the tables that can be seen. If the student keeps it, it goes up unchanged.',
  ],
  [
    '마지막으로 앞의 일곱 구역이 모두 페이지에 남아 있는지 확인합니다.',
    'Last, confirm that the seven earlier sections are all still on the page.',
  ],
);

/**
 * This mission has no lesson, because step 1 sends the student back to their own page. The five
 * lines of step 2 and the five placeholder rows have to stay in the same order. The check for kept
 * sections takes its list from SECTIONS and leaves out 'conclusion', which is new here and has its
 * own check. A section added to SECTIONS is therefore required at once, and the “seven” in the
 * check’s name and in the guidance would need a new count. PAGE.has is handed to map directly, so
 * it must work without PAGE as its `this` and ignore the index that map passes second.
 */
export const ANSWER_AGAIN: Mission = {
  ...GROWING_PAGE,
  id: 'ds4-8-answer-again',
  hintPolicy: 'guarded',
  title: { ko: '8. 처음 답 다시 쓰기', en: '8. Rewrite the first answer' },
  context: statsData('answer-with-limits', 'jongno-air-daily-202403'),
  targets: [
    { capabilityId: 'evidence.decision', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.statistics', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '처음 답을 다시 읽고, 3월을 내 말로 다시 답해요.',
    en: 'Reread the first answer and say in your own words what March was like.',
  },
  brief: text(
    [
      '마지막이에요. 종로구의 3월 공기가 어땠는지, 이번에는 내가 답해요.',
      'This is the last step. What was the air in Jongno-gu like in March? This time the answer is yours.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 처음 답부터 끝까지 다시 읽어요. 지금도 그 숫자 하나로 말할 건가요?',
      '1. Press **Open my work** and read the page again, from the first answer to the end. Would you still say it with that one number?',
    ],
    [
      '2. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요.',
      '2. Write five lines in the answer box below and press **Save**.',
    ],
    [
      '   - **다시 쓴 답**: 3월이 어땠는지. 숫자는 여러 개여도 돼요.',
      '   - **My answer now**: what March was like. You may use more than one number.',
    ],
    [
      '   - **고른 값과 까닭**: 평균인지 중앙값인지, 왜 그 값인지',
      '   - **The value I chose, and why**: the mean, the median or another one',
    ],
    ['   - **뺀 날**: 없으면 ‘없음’', '   - **Left out**: which days, or “none”'],
    [
      '   - **범위나 나쁜 날**: 얼마나 퍼져 있었는지, 또는 나쁜 날이 며칠이었는지',
      '   - **Range or bad days**: how spread out the days were, or how many were bad',
    ],
    [
      '   - **아직 모르는 것**: 이 데이터로는 알 수 없는 것',
      '   - **What I still don’t know**: what this data can’t tell you',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(CONCLUDE),
    BLANK,
    ['4. 페이지를 끝까지 읽으며 확인해요.', '4. Read the whole page and check.'],
    [
      '   ☐ 결론 카드의 숫자는 모두 아래 페이지에 있어요.',
      '   ☐ Every number on the card is somewhere below on the page.',
    ],
    [
      '   ☐ 무엇을 왜 뺐는지 나와 있어요. 안 뺐다면 그것도요.',
      '   ☐ It says what was left out and why, or that nothing was.',
    ],
    [
      '   ☐ 이 측정소의 2024년 3월보다 더 넓게 말하지 않았어요.',
      '   ☐ It claims nothing beyond this station in March 2024.',
    ],
    BLANK,
    [
      '이제 친구가 “3월 공기 어땠어?” 하고 물으면 뭐라고 답할까요?',
      'If a friend asks “What was the air like in March?”, what will you say now?',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 다시 쓴 답: 우리 가게 수박은 보통 7kg쯤이고, 4kg짜리부터 11kg짜리까지 있다',
      '> My answer now: our melons usually weigh about 7 kg, the smallest 4 and the biggest 11',
    ],
    [
      '> 아직 모르는 것: 옆 가게 수박은 얼마나 무거운지',
      '> What I still don’t know: how heavy the melons next door are',
    ],
    BLANK,
    ['## 링크로 공개하고 싶다면', '## If you want to publish the page'],
    BLANK,
    WHAT_GOES_ONLINE,
  ),
  guidance: ds4Guidance(GUIDANCE.ko, GUIDANCE.en),
  answer: {
    file: FILE,
    label: { ko: '다시 쓴 답 (answer.md)', en: 'My answer now (answer.md)' },
    placeholder: text(
      ['다시 쓴 답:', 'My answer now:'],
      ['고른 값과 까닭:', 'The value I chose, and why:'],
      ['뺀 날:', 'Left out:'],
      ['범위나 나쁜 날:', 'Range or bad days:'],
      ['아직 모르는 것:', 'What I still don’t know:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '답을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your answer in the box, then ask here',
    },
    chips: [CONCLUDE],
  },
  checks: [
    isAnswered({
      id: 'ds4-8-answer-not-empty',
      capabilityId: 'evidence.decision',
      file: FILE,
      name: { ko: '다시 쓴 답을 적었나요?', en: 'Your new answer is written down' },
      whatToWrite: {
        ko: '답 칸에 3월이 어땠는지 내 말로 적고 저장을 눌러요.',
        en: 'In the answer box, write what March was like, in your own words. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds4-8-conclusion-card',
      capabilityId: 'evidence.decision',
      pattern: CARD_COMES_FIRST,
      name: {
        ko: '결론 카드가 처음 답보다 위에 있나요?',
        en: 'The conclusion card is above the first answer',
      },
      whenFailed: {
        ko: `답 칸을 저장했으면 채팅에 “${CONCLUDE.ko}”를 보내요. 카드가 이미 있으면 AI에게 처음 답 위로 옮겨 달라고 해요.`,
        en: `Once your answer is saved, send “${CONCLUDE.en}” in the chat. If the card is there already, ask the AI to move it above the first answer.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds4-8-sections-kept',
      capabilityId: 'evidence.literacy',
      pattern: holdsAll(...SECTIONS.filter((name) => name !== 'conclusion').map(PAGE.has)),
      name: {
        ko: '앞에서 만든 일곱 부분이 모두 남아 있나요?',
        en: 'All seven parts from the earlier missions are still there',
      },
      whenFailed: {
        ko: '앞 미션에서 만든 부분이 사라졌어요. 페이지를 보고 무엇이 없는지 찾아서 AI에게 되돌려 달라고 해요.',
        en: 'Something from an earlier mission is gone. Look through the page, find what’s missing and ask the AI to bring it back.',
      },
    },
    hasNoScript({ id: 'ds4-8-no-script', capabilityId: 'workflow.prompt' }),
  ],
};
