/*
 * Defines a mission that sets the mean, the median and the mode of one month side by side and has
 * the student pick the one that describes it best. The student first guesses, then counts by hand
 * to the middle of the sorted list left by the line-up mission, and compares that with the value
 * the agent shows. The answer file is read twice, once for the guess and once for the finished
 * note. Because the hand count works on the earlier list, the last check looks at whether that
 * section is still on the page.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { statsData } from './context';
import { ds4Guidance } from './rules';
import { isKept, isPinned, PAGE, pinRequest } from './shared';

/**
 * Names the file behind the answer box. PIN is built from this constant, but SHOW, the answer
 * label and GUIDANCE spell the name out, so a rename has to reach those by hand.
 */
const FILE = 'typical.md';
/**
 * First request, sent once the guess is saved. It asks for the typical values and the days in each
 * grade together, so a single reply has to bring everything the `ds4-3-three-values` check looks
 * for: the 16th value, the count for one grade and a chart. The failure text of that check quotes
 * this sentence for students who have not sent it yet.
 */
const SHOW = {
  ko: 'typical.md의 짐작을 붙이고, 3월의 대푯값 세 가지와 등급마다 며칠이었는지 보여 줘',
  en: 'Pin my guess from typical.md, then show March’s three typical values and the number of days in each grade',
};
/**
 * Second request, for after the choice and its reason are saved. One object serves the brief, the
 * chip and the pinning check, so the sentence the student is asked to send is also the one the
 * check is given.
 */
const PIN = pinRequest(FILE);

/**
 * With 31 sorted values the middle is the 16th, with 15 before it and 15 after; the hint for a
 * stuck student asks for exactly those two numbers and does not tell the value. The label "16th
 * value" and the grade lines with the name first are what the check patterns hold on to, so their
 * wording is not free. The mean is repeated from "stat-first" so that the page shows one mean. The
 * four grades must add up to 31: with 24 moderate days, 7 remain for the other three. The agent
 * explains how each value came about but not which is best, since that choice is the student's
 * task.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 줄 세운 값의 한가운데를 직접 세어 찾고, 3월을 가장 잘 말하는 값을 고릅니다. 부탁은 두 번에 나누어 옵니다.',
    'In this mission the student counts to the middle of the line-up by hand and picks the value that says March best. The requests come in two steps.',
  ],
  BLANK,
  [
    '첫 번째 부탁, 세 값 보여 주기: 먼저 `typical.md`를 읽습니다. 비어 있으면 한가운데 값이 평균보다 클지 작을지 한 줄만 적고 저장해 달라고 한 번 말합니다. 짐작이 있으면 페이지 맨 끝에 "stat-middle" 구역을 만들고 제목을 "세 가지 대푯값"으로 합니다. 3월 표의 미세먼지(PM10) 31개 값으로 이 순서로 넣습니다.',
    'First request, showing the values: read `typical.md` first. If it is empty, ask once for one saved line that guesses whether the value in the very middle is larger or smaller than the mean. With a guess there, add the section "stat-middle" at the end of the page with the heading "Three typical values". From the 31 PM10 values of March it holds, in this order:',
  ],
  [
    '① 작은 제목 "내 짐작"과 학생의 짐작 줄 그대로',
    '① the subheading "My guess" and the student’s guess line, unchanged',
  ],
  [
    '② 세 줄. "평균: ○㎍/㎥"는 "stat-first"의 값 그대로. "16번째 값: ○㎍/㎥" 뒤에는 괄호 안에 중앙값이라고 적습니다. "최빈값: ○㎍/㎥" 뒤에는 괄호 안에 며칠 나왔는지 적습니다.',
    '② three lines: "Mean: ___ µg/m³" as it stands in "stat-first"; "16th value: ___ µg/m³", followed by "the median" in parentheses; "Mode: ___ µg/m³", followed by the number of days in parentheses',
  ],
  ['③ 작은 것부터 적은 31개 값 한 줄', '③ the 31 values from smallest to largest, on one line'],
  [
    '④ `data/README.md`의 등급마다 한 줄. 이름이 먼저, 수가 나중이고 기준 숫자는 넣지 않습니다: "좋음: 31일 중 ○일 (○/31)", "보통: …", "나쁨: …", "매우 나쁨: …"',
    '④ one line for each grade of `data/README.md`, label first and number last, without the thresholds: "Good: NN of 31 days (NN/31)", "Moderate: …", "Bad: …", "Very bad: …"',
  ],
  [
    '⑤ 등급마다 며칠인지 그린 막대그래프(인라인 SVG). 막대는 모두 같은 색이고 이름과 날수를 적습니다.',
    '⑤ a bar chart of the days in each grade in inline SVG, all bars of one colour, each with its grade and number of days',
  ],
  [
    '네 등급의 날수를 더하면 31이어야 합니다. 세 값 가운데 어느 것이 3월을 잘 말하는지, 왜 서로 다른지 말하지 않습니다. 물으면 세 값이 각각 어떻게 나왔는지만 답합니다.',
    'The days of the four grades must add up to 31. Do not say which of the three values describes March well or why they differ. When asked, say only how each of them was worked out.',
  ],
  BLANK,
  [
    '학생이 한가운데를 세다가 막히면 답을 말하지 않고, 앞에 남은 날과 뒤에 남은 날이 각각 며칠인지 되묻습니다.',
    'If the student gets stuck while counting to the middle, do not give the answer: ask back how many days are left before it and how many after it.',
  ],
  [
    '두 번째 부탁, 붙이기: `typical.md`를 다시 읽고 "stat-middle" 맨 아래에 "내 메모"로 붙입니다.',
    'Second request, pinning: read `typical.md` again and pin it under "My note" at the very bottom of "stat-middle".',
  ],
);

/**
 * In the first pattern "16th value: 44 µg/m³" and "16번째 값: 44㎍/㎥" both match, also with "th"
 * inside a sup tag, while 440 is refused. The second looks for 24 after the grade name and may
 * pass up to three numbers that are 31 or 80: "보통 (31~80): 31일 중 24일" uses all three, and
 * "Moderate: 24 of 31 days" uses none. Other digits in between make it fail. Both 44 and 24 belong
 * to this month's data and must change with it. The lesson comes first in the brief, so the
 * student has met the three terms before guessing.
 */
export const THREE_MIDDLES: Mission = {
  ...GROWING_PAGE,
  id: 'ds4-3-three-middles',
  hintPolicy: 'guarded',
  title: { ko: '3. 세 값을 나란히 놓기', en: '3. Compare three values' },
  context: statsData('choose-the-typical-value', 'jongno-air-daily-202403'),
  targets: [
    { capabilityId: 'evidence.statistics', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '한 달을 줄 세워 한가운데 값을 직접 찾고, 3월을 대표할 값을 골라요.',
    en: 'Count to the middle of the month’s line-up and pick the value that describes March best.',
  },
  brief: text(
    [
      '3월을 대표하는 숫자는 평균 말고도 있어요. 세 가지를 나란히 놓고 하나를 골라 봐요.',
      'The mean isn’t the only number that can describe March. Put three side by side and pick one.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 버스를 늦게 오게 하고, 평균, 중앙값, 최빈값이 어떻게 되는지 봐요.',
      '1. Press **Open lesson**. Make a bus late and see what happens to the mean, the median and the mode.',
    ],
    [
      '2. 한 달을 줄 세웠을 때 한가운데 있는 값은 평균보다 클까요, 작을까요? 이 글 끝의 답 칸에 **짐작**을 한 줄 적고 **저장**을 눌러요.',
      '2. Think of the days lined up by size. Is the value in the very middle larger or smaller than the mean? Write your **guess** on one line in the answer box below and press **Save**.',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(SHOW),
    BLANK,
    [
      '4. **결과물 열기**를 눌러요. ‘줄 세우기’의 목록에서 작은 값부터 손가락으로 세어, 앞뒤로 남은 날수가 같은 자리를 찾아요. 새로 생긴 부분의 값과 같은가요? 미세먼지 등급마다 며칠이었는지도 봐요.',
      '4. Press **Open my work**. In the list under “Lining them up”, count from the smallest value to the place with as many days before it as after it. Is it the same value as in the new part? Also see how many days there were in each grade of fine dust.',
    ],
    [
      '5. 답 칸에 세 줄을 더 적고 **저장**을 눌러요.',
      '5. Add three lines in the answer box and press **Save**.',
    ],
    ['   - **직접 센 가운데 값**', '   - **The middle value I found**'],
    [
      '   - **3월을 대표할 값**: 평균, 중앙값, 최빈값 중 하나',
      '   - **My value for March**: the mean, the median or the mode',
    ],
    ['   - **까닭**: 왜 그 값인지', '   - **Why**: what makes it the best choice'],
    ['6. 채팅에 이 문장을 보내요.', '6. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    ['## 대푯값 세 가지', '## Three typical values'],
    BLANK,
    [
      '많은 값을 대표하는 숫자 하나를 **대푯값**이라고 해요.',
      'One number that stands for many is called a **typical value**.',
    ],
    BLANK,
    ['- **평균**: 모두 더해서 똑같이 나눈 값', '- **Mean**: everything added up and shared out equally'],
    [
      '- **중앙값**: 작은 것부터 줄 세웠을 때 한가운데 있는 값',
      '- **Median**: the value in the middle once they’re lined up by size',
    ],
    ['- **최빈값**: 가장 자주 나온 값', '- **Mode**: the value that comes up most often'],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 실내화 크기를 대표할 값: 최빈값', '> My value for shoe sizes: the mode'],
    [
      '> 까닭: 한 가지 크기만 갖다 놓는다면 가장 많이 신는 크기가 좋으니까',
      '> Why: if there’s room for only one size, it should be the one that most people wear',
    ],
  ),
  guidance: ds4Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'stat-three-middles',
  answer: {
    file: FILE,
    label: { ko: '3월을 대표할 값 (typical.md)', en: 'My value for March (typical.md)' },
    placeholder: text(
      ['짐작:', 'Guess:'],
      ['직접 센 가운데 값:', 'The middle value I found:'],
      ['3월을 대표할 값:', 'My value for March:'],
      ['까닭:', 'Why:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '짐작을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your guess in the answer box, then ask here',
    },
    chips: [SHOW, PIN],
  },
  checks: [
    isAnswered({
      id: 'ds4-3-typical-not-empty',
      capabilityId: 'evidence.statistics',
      file: FILE,
      name: { ko: '짐작이나 고른 값을 적었나요?', en: 'Your guess or your value for March is written down' },
      whatToWrite: {
        ko: '답 칸에 한가운데 값이 평균보다 클지 작을지 적고 저장을 눌러요.',
        en: 'In the answer box, write whether you think the middle value is larger or smaller than the mean. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds4-3-three-values',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.holdsAll('middle', [
        String.raw`16(?:번째|(?:<sup>)?th)\D{0,80}?44(?!\d)`,
        String.raw`(?:보통|Moderate)\D{0,80}?(?:(?:31|80)\D{0,40}?){0,3}24(?!\d)`,
        '<svg',
      ]),
      name: {
        ko: '한가운데 값, 등급마다 센 날수, 막대그래프가 있나요?',
        en: 'The middle value, the days in each grade and a bar chart are there',
      },
      whenFailed: {
        ko: `짐작을 저장하고 채팅에 “${SHOW.ko}”를 보내요. 이미 보냈다면 AI에게 표를 다시 세고 “16번째 값: ○”, “보통: 31일 중 ○일”처럼 적은 다음 막대그래프도 그려 달라고 해요.`,
        en: `Save your guess and send “${SHOW.en}” in the chat. If you already did, ask the AI to count again, to write “16th value: ___” and “Moderate: ___ of 31 days”, and to draw a bar chart.`,
      },
    },
    isPinned({
      id: 'ds4-3-note-pinned',
      capabilityId: 'evidence.literacy',
      section: 'middle',
      request: PIN,
    }),
    isKept({ id: 'ds4-3-line-kept', capabilityId: 'evidence.eda', section: 'line' }),
  ],
};
