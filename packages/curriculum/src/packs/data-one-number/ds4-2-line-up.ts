/*
 * Defines a mission in which the student guesses how many days were below the mean and then sees
 * the month sorted and drawn as dots. The order is guess, save, first request, look, write more,
 * save, second request: the agent reads the saved file before drawing and reads it again before
 * pinning, so skipping a save leaves it with old text. The checks follow that path, from the
 * written guess through the dot plot and the count to the pinned note. A last check looks at the
 * section of the previous mission, because the mean used for counting is taken from there.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { statsData } from './context';
import { ds4Guidance } from './rules';
import { isKept, isPinned, PAGE } from './shared';

/**
 * The student's answer is saved under this name, and the first check looks at the same file. The
 * name is also typed out in LINE_UP, PIN, the answer label and GUIDANCE, so renaming it here alone
 * would send the agent to a file that the answer box no longer writes.
 */
const FILE = 'stand-out.md';
/**
 * First of the two requests. It puts the guess before the sorting, matching GUIDANCE, where the
 * agent draws nothing while the guess line is empty. The failure text of the dot plot check quotes
 * it again and reminds the student to save first, since sending it without a saved guess only
 * brings a request for one.
 */
const LINE_UP = {
  ko: 'stand-out.md의 짐작을 붙이고, 3월의 하루하루를 미세먼지가 적은 날부터 줄 세워서 점 그림으로 그려 줘',
  en: 'Pin my guess from stand-out.md, then line up the days of March by fine dust, smallest first, and draw them as dots',
};
/**
 * Second request, sent after the student has added three lines below the guess and saved again.
 * "Word for word" goes with the rule in GUIDANCE that the agent neither replies to the note nor
 * explains it. The same object is quoted in the brief, offered as a chip and handed to the pinning
 * check, so the three agree on the wording.
 */
const PIN = {
  ko: 'stand-out.md를 줄 세우기 맨 아래에 내 메모로 그대로 붙여 줘',
  en: 'Pin stand-out.md at the bottom of the line-up as my note, word for word',
};
/**
 * A question with a gap that the student fills with a value read off the plot. As a chip it can be
 * sent with the gap still in it; for that case GUIDANCE has the agent ask which value is meant. No
 * check depends on it, so leaving it out does not hold up the mission.
 */
const WHICH_DAY = { ko: '○○㎍/㎥인 점은 며칠이야?', en: 'Which day is the dot at ___ µg/m³?' };

/**
 * Several rules exist for the sake of the counting check. It reads from the label to the number
 * and cannot step over other digits, apart from one 31, so the label comes first, no further
 * number joins the line and no tag splits it. The two counts must make up the month: 21 days below
 * leave 10 above. All dots share one colour and size, and judging words are barred, because the
 * student is meant to spot the far-off values unaided. The mean is copied from "stat-first", not
 * worked out again, so the two sections cannot disagree about the dividing line.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 평균보다 낮은 날이 며칠인지 짐작하고, 줄 세운 31일에서 눈에 걸리는 값을 스스로 찾습니다. 부탁은 두 번에 나누어 옵니다.',
    'In this mission the student guesses how many days were below the average and finds for themselves which values catch the eye in the line-up. The requests come in two steps.',
  ],
  BLANK,
  [
    '첫 번째 부탁, 줄 세우기: 먼저 `stand-out.md`를 읽습니다. 파일이나 짐작 줄이 비어 있으면 줄을 세우지 않고, 평균보다 낮은 날이 며칠일지 한 줄만 적고 저장해 달라고 한 번 말합니다. 짐작이 있으면 "stat-first" 아래에 "stat-line" 구역을 만들고 제목을 "줄 세우기"로 합니다. 구역 맨 위에 작은 제목 "내 짐작"과 학생의 짐작 줄을 그대로 인용합니다. 그 아래는 이 순서입니다.',
    'First request, lining up: read `stand-out.md` first. If the file or its guess line is empty, line nothing up; ask once for one saved line that guesses how many days were below the average. With a guess there, add the section "stat-line" below "stat-first" with the heading "Lining them up". At its top stands the subheading "My guess" with the student’s guess line, quoted exactly. Below it, in this order:',
  ],
  [
    '① 인라인 SVG 점 그림: 가로축은 0부터 가장 큰 값보다 조금 더까지, 눈금은 고르게, 단위는 ㎍/㎥. 하루에 `circle` 하나, 같은 값은 위로 쌓습니다. 점마다 `title`에 날짜와 값을 적습니다. 모든 점은 색과 크기가 같습니다.',
    '① a dot plot in inline SVG: the horizontal axis from 0 to a little above the largest value, with even ticks in µg/m³; one `circle` for each day, equal values stacked upwards; a `title` with date and value on every dot; all dots of one colour and one size',
  ],
  [
    '② 3월 미세먼지(PM10) 값 31개를 작은 것부터: 값과 단위, 괄호 안에 월과 일',
    '② the 31 PM10 values of March from smallest to largest, each as the value with its unit and, in parentheses, month and day',
  ],
  [
    '③ 두 줄. 이름이 먼저, 수가 나중이고, 다른 숫자는 넣지 않습니다: "평균보다 낮은 날: 31일 중 ○일 (○/31)", "평균보다 높은 날: 31일 중 ○일 (○/31)". 두 줄은 태그로 나누지 않은 보통 글로 적습니다.',
    '③ two lines, label first and number last, with no other number on them: "Days below the average: NN of 31 (NN/31)" and "Days above the average: NN of 31 (NN/31)". Both are plain text: no tag stands inside them.',
  ],
  [
    '평균은 "stat-first"에 이미 있는 값을 씁니다. 두 수를 더하면 31이어야 합니다. 어느 점에도 어느 날에도 이름표, 화살표, 색, 굵은 글씨를 쓰지 않고, 이상하다, 튄다 같은 말을 쓰지 않습니다.',
    'The mean is the one already written in "stat-first", and the two counts must add up to 31. No dot and no day of the list gets a label, arrow, colour or bold type, and the section holds no judging words such as odd or weird.',
  ],
  BLANK,
  [
    '두 번째 부탁, 붙이기: `stand-out.md`를 다시 읽고 "stat-line" 맨 아래에 "내 메모"로 붙입니다. 메모에 답하거나 설명을 덧붙이지 않습니다.',
    'Second request, pinning: read `stand-out.md` again and pin it under "My note" at the very bottom of "stat-line". Do not reply to the note and add no explanation.',
  ],
  BLANK,
  [
    '어느 값이 이상하냐, 빼야 하냐고 물으면 점 그림의 어느 쪽을 보고 있는지 되묻습니다. 어떤 날의 값이나 어떤 점의 날짜를 물으면 사실만 답하고, "○○"를 그대로 보냈으면 어느 값인지 묻습니다. 그날 무슨 일이 있었는지 물으면 미션 4에서 같이 본다고만 답합니다. 이 미션에서는 평균을 다시 셈하지 않고, 어느 날도 빼지 않습니다.',
    'Asked which value is odd or whether to drop it, ask back which side of the dot plot the student is looking at. Asked for a day’s value or a dot’s day, give the plain fact; if the blank was sent unfilled, ask which value. Asked what happened on a date, say only that you will look at it together in mission 4. In this mission recompute no mean and leave out no day.',
  ],
);

/**
 * The count pattern accepts both word orders. In "Days below the average: 21 of 31 (21/31)" it
 * goes from the label straight to 21. In "평균보다 낮은 날: 31일 중 21일" it takes the optional 31 first,
 * then reaches 21. A line saying 20 fails, as `\D` cannot pass over those digits, and the final
 * lookahead keeps 21 from matching inside 210. The plot check wants an svg tag followed by a
 * circle tag. If the data file changes, 21 has to be counted again. The dates the brief promises
 * on pointing at a dot come from the `title` that GUIDANCE puts on each one.
 */
export const LINE_UP_THE_DAYS: Mission = {
  ...GROWING_PAGE,
  id: 'ds4-2-line-up',
  hintPolicy: 'guarded',
  title: { ko: '2. 짐작 걸고 줄 세우기', en: '2. Place your guess, then line them up' },
  context: statsData('line-up-and-guess', 'jongno-air-daily-202403'),
  targets: [
    { capabilityId: 'evidence.eda', targetLevel: 2, weight: 'primary' },
    { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '짐작을 한 줄 적고, 한 달의 하루하루를 작은 값부터 줄 세워 봐요.',
    en: 'Write a one-line guess, then see the days of a month lined up by size.',
  },
  brief: text(
    [
      '3월 한 달 가운데 평균보다 낮은 날은 며칠이었을까요? 확인하기 전에 짐작부터 해요.',
      'How many of March’s 31 days were below the average? Guess before you check.',
    ],
    BLANK,
    ['## 짐작부터 적어요', '## Write down your guess'],
    BLANK,
    [
      '처음 답은 **평균**이에요. 모두 더한 다음 날마다 똑같이 나눠 준 값이에요. 느낌대로 이 글 끝의 답 칸에 한 줄 적고 **저장**을 눌러요.',
      'Your first answer is the **average**, or mean: the total, shared out equally over all the days. Go by feel. Write one line in the answer box below and press **Save**.',
    ],
    BLANK,
    ['> 짐작: 31일 중 ○일', '> Guess: ___ of the 31 days'],
    BLANK,
    [
      '‘데이터로 1등 가리기’를 해 봤나요? 거기서 하나에 얼마씩인지 나눠 본 값도 평균이에요.',
      'Have you done “Settle It with Data”? When you divided there, to see how much there was for each one, you got an average too.',
    ],
    BLANK,
    ['## AI에게 확인을 맡겨요', '## Let the AI check'],
    BLANK,
    ['채팅에 이 문장을 보내요.', 'Send this in the chat.'],
    BLANK,
    quoted(LINE_UP),
    BLANK,
    ['## 점 그림을 읽어요', '## Read the dots'],
    BLANK,
    [
      '**결과물 열기**를 눌러요. 점 하나가 하루예요. 값이 같은 날은 위로 쌓여요. 점 위에 마우스를 올리면 날짜가 나와요. 짐작과 결과는 얼마나 다른가요?',
      'Press **Open my work**. Each dot is one day, and days with the same value are stacked. Point at a dot to see its date. How far apart are your guess and the result?',
    ],
    BLANK,
    ['## 눈에 걸리는 값이 있나요?', '## Does a value catch your eye?'],
    BLANK,
    [
      '다른 값들과 뚝 떨어진 값을 **이상치**라고 해요. 까닭은 둘 중 하나예요.',
      'A value far away from all the others is called an **outlier**. It can be one of two things.',
    ],
    BLANK,
    ['- 잘못 재거나 잘못 적은 값', '- a mistake in measuring it or writing it down'],
    ['- 정말로 드물었던 날의 값', '- a day that really was unusual'],
    BLANK,
    [
      '그림만 봐서는 어느 쪽인지 몰라요. 그래서 지우기 전에 먼저 들여다봐요. 며칠인지 궁금한 점이 있으면 그 점의 수를 넣어 물어봐요.',
      'The picture alone can’t tell you which. So look before you delete anything. To find out which day a dot is, put in its value and ask.',
    ],
    BLANK,
    quoted(WHICH_DAY),
    BLANK,
    ['그날 무슨 일이 있었는지는 미션 4에서 알아봐요.', 'What happened on that day can wait until mission 4.'],
    BLANK,
    ['## 본 것을 적어서 붙여요', '## Write down what you saw'],
    BLANK,
    [
      '답 칸의 짐작 아래에 세 줄을 더 적고 **저장**을 눌러요. 이건 지어낸 우편함으로 쓴 예시예요. 형식만 참고하고, 우리 동네나 학교 이야기는 쓰지 않아요.',
      'Add three lines below your guess and press **Save**. This example is about a made-up letter box. Copy only the format, and leave out your own neighbourhood and school.',
    ],
    BLANK,
    ['> 떨어져 있는 점: 있다', '> A dot on its own: yes'],
    ['> 몇 개: 2개', '> How many: 2'],
    ['> 어느 날: 편지가 30통 온 5월 8일과 15일', '> Which day: 8 and 15 May, with 30 letters each'],
    BLANK,
    ['그다음 채팅에 이 문장을 보내요.', 'Then send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    ['**평균보다 낮은 날은 며칠이었나요?**', '**So how many days were below the average?**'],
  ),
  guidance: ds4Guidance(GUIDANCE.ko, GUIDANCE.en),
  answer: {
    file: FILE,
    label: {
      ko: '짐작과 눈에 걸리는 값 (stand-out.md)',
      en: 'My guess, and what catches my eye (stand-out.md)',
    },
    placeholder: text(
      ['짐작:', 'Guess:'],
      ['떨어져 있는 점:', 'A dot on its own:'],
      ['몇 개:', 'How many:'],
      ['어느 날:', 'Which day:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '짐작을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your guess in the answer box, then ask here',
    },
    chips: [LINE_UP, PIN, WHICH_DAY],
  },
  checks: [
    isAnswered({
      id: 'ds4-2-stand-out-not-empty',
      capabilityId: 'evidence.eda',
      file: FILE,
      name: { ko: '짐작을 적었나요?', en: 'Your guess is written down' },
      whatToWrite: {
        ko: '답 칸에 평균보다 낮은 날이 며칠일지 짐작을 적고 저장을 눌러요.',
        en: 'In the answer box, write how many days you think were below the average. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds4-2-line-drawn',
      capabilityId: 'evidence.eda',
      pattern: PAGE.holdsInOrder('line', '<svg', '<circle'),
      name: { ko: '줄 세우기에 점 그림이 있나요?', en: 'The line-up has a dot plot' },
      whenFailed: {
        ko: `아직 점 그림이 없어요. 짐작을 저장했으면 채팅에 “${LINE_UP.ko}”를 보내요.`,
        en: `There’s no dot plot yet. Once your guess is saved, send “${LINE_UP.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds4-2-below-average',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll('line', [
        String.raw`(?:낮은\D{0,12}?날|[Bb]elow\s+the\s+average)\D{0,40}?(?:31\D{0,12}?)?21(?!\d)`,
      ]),
      name: {
        ko: '평균보다 낮은 날을 세어 페이지에 적었나요?',
        en: 'The days below the average are counted on the page',
      },
      whenFailed: {
        ko: '센 수가 없거나 표와 맞지 않아요. AI에게 평균보다 낮은 날을 다시 세어서 “평균보다 낮은 날: 31일 중 ○일”처럼, 표가 아닌 보통 글 한 줄로 적어 달라고 해요.',
        en: 'The count is missing or doesn’t match the table. Ask the AI to count again and write it as a line of plain text, not in a table: “Days below the average: ___ of 31”.',
      },
    },
    isPinned({
      id: 'ds4-2-note-pinned',
      capabilityId: 'evidence.literacy',
      section: 'line',
      request: PIN,
    }),
    isKept({ id: 'ds4-2-first-kept', capabilityId: 'workflow.prompt', section: 'first' }),
  ],
};
