/*
 * Defines one mission in which a student guesses how August differs from March, has two histograms
 * drawn, describes them and pins the description to a growing page. The chat requests and the
 * answer file name are constants because the brief, the chips and the checks have to agree on
 * them. The guidance tells the AI what to put into the section, and the checks then search the
 * page for those same pieces, so a change on one side needs the matching change on the other. The
 * steps build on each other: the guess is saved before the drawing, and the readings before the
 * pinning.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { statsData } from './context';
import { ds4Guidance } from './rules';
import { isKept, isPinned, PAGE, pinRequest } from './shared';

/**
 * Ties the answer box, the not-empty check and the pin request to the same file. The name is also
 * typed out in DRAW, in the guidance and in the answer label, so a new name has to be entered
 * there too. Otherwise the student would save to one file while the AI is told to read another.
 */
const FILE = 'shape.md';
/**
 * The brief quotes this request, the first chip offers it, and the failure message of the drawing
 * check repeats it, so one edit reaches all three places. It names the file because the AI has to
 * find the guess before it draws. The same scale is part of the request for a reason: with
 * separate axes, two months with different ranges could fill equally wide pictures.
 */
const DRAW = {
  ko: 'shape.md의 짐작을 붙이고, 3월과 8월 미세먼지를 같은 눈금의 히스토그램으로 나란히 그려 줘',
  en: 'Pin my guess from shape.md, then draw March’s and August’s fine dust as histograms side by side on the same scale',
};
/**
 * The brief, the second chip and the isPinned check share this one value, so the sentence the
 * student sends and the one the check refers to can't drift apart. For this request the AI reads
 * the file again, which is why the four readings have to be saved before it is sent.
 */
const PIN = pinRequest(FILE);

/** How far a check searches in the section: two histograms come before the calculation and the note. */
const WINDOW_CHARS = 40_000;

/** Up to 80 characters between two numbers. The only digit allowed is the 3 of `m3` or `m<sup>3</sup>`. */
const BETWEEN = String.raw`(?:\D|(?<=m|sup>?)3){1,80}?`;

/**
 * Each pair is one paragraph in Korean and English, and both must ask for the same page. Two items
 * feed a check: ③ has to arrive at 839, which over 31 days is a mean of about 27.1, and ④ has to
 * read 168 − 16 = 152. The ban on other numbers in ④ matters because the range pattern lets no
 * stray digit stand between the three values. With bars of 10, 16 belongs to 10 to 19 and 168 to
 * 160 to 169, so the shared axis must reach that far. August’s range stays out because the student
 * works it out.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 8월이 3월과 어떻게 다를지 짐작한 다음, 히스토그램을 보고 가운데, 퍼진 정도, 모양을 자기 말로 적습니다. 부탁은 두 번에 나누어 옵니다.',
    'In this mission the student guesses how August differs from March, then reads middle, spread and shape from histograms and puts them into words. The requests come in two steps.',
  ],
  BLANK,
  [
    '첫 번째 부탁, 그리기: 먼저 `shape.md`를 읽습니다. 비어 있으면 8월의 평균과 퍼진 정도가 3월과 비교해 어떨지 한 줄만 적고 저장해 달라고 한 번 말합니다. 짐작이 있으면 페이지 맨 끝에 "stat-shape" 구역을 만들고 제목을 "3월과 8월의 모양"으로 합니다. 두 달 표의 `미세먼지_PM10` 칸으로 이 순서로 넣습니다.',
    'First request, drawing: read `shape.md` first. If it is empty, ask once for one saved line that guesses how August’s mean and spread compare with March’s. With a guess there, add the section "stat-shape" at the end of the page with the heading "The shapes of March and August". From the column `미세먼지_PM10` of the two monthly tables it holds, in this order:',
  ],
  [
    '① 작은 제목 "내 짐작"과 학생의 짐작 줄 그대로',
    '① the subheading "My guess" and the student’s guess line, unchanged',
  ],
  [
    '② 히스토그램 두 개(인라인 SVG), 제목은 "3월 묶음"과 "8월 묶음". 막대 하나는 10㎍/㎥이고(0~9, 10~19, …), 두 그림의 가로축과 세로축 눈금이 같습니다. 막대마다 날수를 적고 모두 같은 색으로 칠합니다.',
    '② two histograms in inline SVG, titled "The March set" and "The August set": each bar covers 10 µg/m³ (0 to 9, 10 to 19, …), both pictures have the same scales on both axes, every bar has its number of days, and all bars have one colour',
  ],
  [
    '③ 8월의 셈한 과정: 일곱 개씩 더한 합, "8월을 모두 더한 수: ○㎍/㎥", 31로 나눈 평균, 되돌려 본 것, 작은 것부터 적은 목록과 중앙값',
    '③ the working for August: sums of seven values at a time, "August in total: ___ µg/m³", the mean after dividing by 31, the way back, the list from smallest to largest and the median',
  ],
  [
    '④ 3월의 범위를 셈한 한 줄. 가장 큰 값이 먼저이고 다른 숫자는 넣지 않습니다: "3월의 범위: ○㎍/㎥ − ○㎍/㎥ = ○㎍/㎥"',
    '④ one line that works out March’s range, the largest value first, with no other number on it: "Range of March: ___ µg/m³ − ___ µg/m³ = ___ µg/m³"',
  ],
  [
    '⑤ 출처 한 줄: "연습용으로 지어낸 데이터. 자세한 내용은 data/README.md"',
    '⑤ the source line "Made-up practice data. See data/README.md"',
  ],
  [
    '8월의 범위는 셈하지 않습니다. 학생이 합니다. 두 모양이 어떻게 다른지, 무엇을 닮았는지, 8월에는 어느 대푯값이 알맞은지 말하지 않습니다. 물으면 어느 막대를 보고 있는지 되묻습니다.',
    'Do not work out August’s range: that is for the student. Do not say how the two shapes differ, what they look like or which typical value suits August. When asked, ask back which bar the student is looking at.',
  ],
  BLANK,
  [
    '두 번째 부탁, 붙이기: `shape.md`를 다시 읽고 "stat-shape" 맨 아래에 "내 메모"로 붙입니다.',
    'Second request, pinning: read `shape.md` again and pin it under "My note" at the very bottom of "stat-shape".',
  ],
);

/**
 * GROWING_PAGE is spread first, like ON_PAGE in the checks, so that fields written after it win.
 * One guess and four readings give the five placeholder rows; keep them in step with the brief.
 * The total pattern accepts 839, even before a full stop, but not 1839, 8390 or 839.5. The range
 * pattern accepts “168 µg/m³ − 16 µg/m³ = 152”, also with m3, but not the smallest value first,
 * nor 1520 as the result. WINDOW_CHARS goes to the two checks whose targets stand below the
 * pictures. The last check watches the section 'aside', which this mission doesn’t build.
 */
export const SHAPE: Mission = {
  ...GROWING_PAGE,
  id: 'ds4-5-shape',
  hintPolicy: 'guarded',
  title: { ko: '5. 두 달의 모양 보기', en: '5. The shape of two months' },
  context: statsData('read-the-shape', 'jongno-air-daily-202408'),
  targets: [
    { capabilityId: 'evidence.eda', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.statistics', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '3월과 8월을 그림으로 나란히 놓고, 모양을 내 말로 적어요.',
    en: 'Put March and August side by side as pictures and describe their shapes in your own words.',
  },
  brief: text(
    [
      '8월은 3월과 어떻게 달랐을까요? 이번에는 숫자 하나 말고 모양으로 비교해요.',
      'How was August different from March? This time, compare their shapes instead of single numbers.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 급식 줄을 기다린 시간을 쌓아 보고, 막대의 폭을 바꿔 봐요.',
      '1. Press **Open lesson**. Pile up waiting times from a lunch queue and change the width of the bars.',
    ],
    [
      '2. 8월의 평균은 3월보다 클까요, 작을까요? 하루하루의 값은 더 흩어져 있을까요, 모여 있을까요? 이 글 끝의 답 칸에 **짐작**을 한 줄 적고 **저장**을 눌러요.',
      '2. Is August’s mean larger or smaller than March’s? Are its days more spread out or closer together? Write your **guess** on one line in the answer box below and press **Save**.',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(DRAW),
    BLANK,
    [
      '4. **결과물 열기**를 누르고 두 그림을 비교해요. 답 칸에 네 줄을 더 적고 **저장**을 눌러요.',
      '4. Press **Open my work** and compare the two pictures. Add four lines in the answer box and press **Save**.',
    ],
    [
      '   - **가운데**: 8월은 어디쯤에 많이 모여 있나요?',
      '   - **Middle**: where are most of August’s days?',
    ],
    [
      '   - **퍼진 정도**: 8월의 가장 큰 값에서 가장 작은 값을 빼요. 이 값을 **범위**라고 해요.',
      '   - **Spread**: August’s largest value minus its smallest. That’s called the **range**.',
    ],
    [
      '   - **모양**: 두 그림이 각각 무엇을 닮았나요?',
      '   - **Shape**: what does each of the two pictures look like to you?',
    ],
    [
      '   - **8월을 대표할 값**: 평균인가요, 중앙값인가요? 왜 그런가요?',
      '   - **My value for August**: the mean or the median, and why?',
    ],
    ['5. 채팅에 이 문장을 보내요.', '5. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    ['## 히스토그램 읽기', '## Reading a histogram'],
    BLANK,
    [
      '값을 10㎍/㎥씩 칸으로 나누고, 칸마다 며칠이 들어가는지 막대로 세운 그림이에요. 높은 막대에는 날이 많이 들어 있어요. 8월 표도 연습용으로 지어냈어요.',
      'The values are sorted into boxes of 10 µg/m³ each, and every bar shows how many days landed in its box. The August table is made up for practice too.',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 가운데: 줄넘기를 40번쯤 한 사람이 많다', '> Middle: most of us managed about 40 skips'],
    ['> 모양: 낙타 등처럼 봉우리가 둘', '> Shape: two humps, like a camel'],
  ),
  guidance: ds4Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'stat-histogram',
  answer: {
    file: FILE,
    label: { ko: '8월의 모양 (shape.md)', en: 'The shape of August (shape.md)' },
    placeholder: text(
      ['짐작:', 'Guess:'],
      ['가운데:', 'Middle:'],
      ['퍼진 정도:', 'Spread:'],
      ['모양:', 'Shape:'],
      ['8월을 대표할 값:', 'My value for August:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '짐작을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your guess in the answer box, then ask here',
    },
    chips: [DRAW, PIN],
  },
  checks: [
    isAnswered({
      id: 'ds4-5-shape-not-empty',
      capabilityId: 'evidence.eda',
      file: FILE,
      name: { ko: '짐작이나 본 것을 적었나요?', en: 'Your guess or what you saw is written down' },
      whatToWrite: {
        ko: '답 칸에 8월이 3월과 어떻게 다를지 짐작을 적고 저장을 눌러요.',
        en: 'In the answer box, write how you think August differs from March. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds4-5-shape-drawn',
      capabilityId: 'evidence.eda',
      pattern: PAGE.holds('shape', '<svg'),
      name: { ko: '두 달의 모양을 그린 그림이 있나요?', en: 'The shapes of the two months are drawn' },
      whenFailed: {
        ko: `아직 그림이 없어요. 짐작을 저장했으면 채팅에 “${DRAW.ko}”를 보내요.`,
        en: `There’s no picture yet. Once your guess is saved, send “${DRAW.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds4-5-august-and-range',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.holdsAll(
        'shape',
        [String.raw`(?<![\d.,])839(?!\d|[.,]\d)`, String.raw`(?<![\d.,])168${BETWEEN}16${BETWEEN}152(?!\d)`],
        WINDOW_CHARS,
      ),
      name: {
        ko: '8월을 모두 더한 수와 3월의 범위를 셈한 줄이 있나요?',
        en: 'August’s total and the working of March’s range are there',
      },
      whenFailed: {
        ko: '없거나 표와 맞지 않는 셈이 있어요. AI에게 8월 미세먼지를 다시 더하고, 3월의 범위를 “가장 큰 값 − 가장 작은 값 = 범위”처럼 한 줄에 적어 달라고 해요.',
        en: 'Something is missing or doesn’t match the tables. Ask the AI to add up August’s fine dust again and to write March’s range on one line, like this: “largest − smallest = range”.',
      },
    },
    isPinned({
      id: 'ds4-5-note-pinned',
      capabilityId: 'evidence.eda',
      section: 'shape',
      request: PIN,
      windowChars: WINDOW_CHARS,
    }),
    isKept({ id: 'ds4-5-aside-kept', capabilityId: 'evaluation', section: 'aside' }),
  ],
};
