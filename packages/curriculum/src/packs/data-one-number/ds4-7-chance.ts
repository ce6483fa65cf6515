/*
 * Defines the mission that holds a friend’s claim about weekday air against one month, a whole
 * year and a coin toss, and ends with the student rewriting the claim. The first request makes the
 * AI work out two March means, copy the year table and count its months; the second pins the
 * student’s lines below that. The checks compare the page with fixed results, so they are tied to
 * the two data files: new values there need new numbers in the patterns. The verdict on the claim
 * is left to the student, and no check judges it. One further check makes sure that the section
 * 'pairs' is still on the page.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { statsData } from './context';
import { ds4Guidance } from './rules';
import { isKept, isPinned, PAGE, pinRequest } from './shared';

/**
 * Shared by the answer box, the not-empty check and the pin request, so that all three look at the
 * same file. The request to count, the guidance and the label contain the name as plain text and
 * have to be changed along with it.
 */
const FILE = 'chance.md';
/**
 * Joins three jobs in one message, in the order in which the section is filled: guess, March
 * means, count of months. The guess has to be saved beforehand, or the AI asks for it instead of
 * counting. The failure message for the two means quotes this text and adds a second way out for a
 * student who has sent it already. The message for the month count doesn’t quote it; that one asks
 * only for a recount.
 */
const COUNT = {
  ko: 'chance.md의 짐작을 붙이고, 3월의 주말 평균과 평일 평균을 셈한 다음 한 해 표의 달도 세어 줘',
  en: 'Pin my guess from chance.md, work out March’s weekend and weekday means, then count the months in the year table',
};
/**
 * Used for the second chip, the last step of the brief and the isPinned check. The student sends
 * it after saving the coin result, the view of the claim and the new wording, because the AI pins
 * the file as it reads it then.
 */
const PIN = pinRequest(FILE);

/**
 * March 2024 has 10 weekend days and 21 weekdays, so the sums of seven leave three weekend values
 * over, while the weekdays give three full groups. For the way back, 43.6 × 10 = 436. The closing
 * lines put the label before the number because the patterns search in that direction. Comparing
 * both means with the March row of the year table catches a slip in the adding before the student
 * sees it. The AI may not invent tosses: the coin result is the student’s own yardstick for the
 * count. Leaving out a day is shown in the conversation only, so the means on the page stay as
 * they are.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 "평일이 주말보다 공기가 나빠."라는 친구의 말을 한 해 표, 동전 던지기와 비교해 보고, 그 말을 고쳐 씁니다. 부탁은 두 번에 나누어 옵니다.',
    'In this mission the student holds a friend’s claim, "The air is worse on weekdays than at weekends.", against the year table and a coin toss, and then rewrites it. The requests come in two steps.',
  ],
  BLANK,
  [
    '첫 번째 부탁, 세기: 먼저 `chance.md`를 읽습니다. 비어 있으면 열두 달 가운데 몇 달에서 평일이 더 높았을지 한 줄만 적고 저장해 달라고 한 번 말합니다. 짐작이 있으면 페이지 맨 끝에 "stat-chance" 구역을 만들고 제목을 "주말과 평일"로 합니다. 이 순서로 넣습니다.',
    'First request, counting: read `chance.md` first. If it is empty, ask once for one saved line that guesses in how many of the twelve months the weekdays were higher. With a guess there, add the section "stat-chance" at the end of the page with the heading "Weekends and weekdays". It holds, in this order:',
  ],
  [
    '① 작은 제목 "내 짐작"과 학생의 짐작 줄 그대로',
    '① the subheading "My guess" and the student’s guess line, unchanged',
  ],
  [
    '② `data/jongno-air-daily-202403.csv`의 `요일` 칸으로 나눈 셈: 토요일과 일요일의 미세먼지(PM10), 월요일부터 금요일까지의 미세먼지(PM10). 일곱 개씩 더한 합, 모두 더한 수, 날수로 나눈 것, 되돌려 본 것을 적고 두 줄로 끝냅니다: "3월 주말 평균: ○㎍/㎥", "3월 평일 평균: ○㎍/㎥"',
    '② the working, split by the column `요일` (day of the week) of `data/jongno-air-daily-202403.csv`: the PM10 values of the Saturdays (토) and Sundays (일), and those of the Mondays to Fridays. Show the sums of seven values at a time, the total, the division by the number of days and the way back, and end with two lines: "March weekend mean: ___ µg/m³" and "March weekday mean: ___ µg/m³"',
  ],
  [
    '③ `data/jongno-pm10-weekend-weekday-2024.csv`의 표 전체: 12줄을 파일의 순서와 값 그대로',
    '③ the whole table of `data/jongno-pm10-weekend-weekday-2024.csv`: its 12 rows in file order, with their values unchanged',
  ],
  [
    '④ 두 줄. 이름이 먼저, 수가 나중입니다: "평일이 더 높았던 달: 12달 중 ○달 (○/12)", "주말이 더 높았던 달: 12달 중 ○달 (○/12)"',
    '④ two lines, label first and number last: "Months that were higher on weekdays: NN of 12 (NN/12)" and "Months that were higher at weekends: NN of 12 (NN/12)"',
  ],
  [
    '⑤ 출처 한 줄: "연습용으로 지어낸 데이터. 자세한 내용은 data/README.md"',
    '⑤ the source line "Made-up practice data. See data/README.md"',
  ],
  [
    '②의 두 평균은 한 해 표의 3월 줄과 같아야 합니다. 다르면 다시 셈합니다.',
    'The two means of ② must equal the March row of the year table; if they differ, work them out again.',
  ],
  BLANK,
  [
    '친구의 말이 맞는지, 그 달수가 많은지 적은지, 우연인지 말하지 않습니다. 물으면 동전을 12번 던졌을 때 앞면이 몇 번 나왔는지 되묻습니다. 동전 결과를 지어내거나 대신 던지지 않고, 수업 페이지의 버튼을 눌러 보라고 합니다. 어느 날을 빼고 다시 셈해 달라고 하면 학생이 말한 날만 빼고 과정과 결과를 대화에서 보여 줍니다.',
    'Do not say whether the friend is right, whether that number of months is large or small, or whether it is chance. When asked, ask back how many heads came up in 12 tosses of the coin. Neither invent tosses nor toss for the student: point to the buttons of the lesson page. Asked to count again without some day, leave out exactly the days the student names and show the working and the result in the conversation.',
  ],
  [
    '두 번째 부탁, 붙이기: `chance.md`를 다시 읽고 "stat-chance" 맨 아래에 "내 메모"로 붙입니다.',
    'Second request, pinning: read `chance.md` again and pin it under "My note" at the very bottom of "stat-chance".',
  ],
);

/**
 * The mean patterns need the label, then at most 80 characters without a digit, then 43.6 or 49.3;
 * “March weekend mean: 43.6 µg/m³” passes, 43.62 doesn’t. The count pattern allows a 12 before the
 * 7, because Korean says “12달 중 7달” and English “7 of 12”; 17 and 70 both fail. In step 5, at
 * least 7 heads in 12 tosses has a chance of 1586/4096, about 0.39, so roughly four of ten rounds
 * are to be expected. The draft has four rows: the guess and the three lines of step 6. No
 * windowChars is passed to isPinned here.
 */
export const CHANCE: Mission = {
  ...GROWING_PAGE,
  id: 'ds4-7-chance',
  hintPolicy: 'guarded',
  title: { ko: '7. 친구의 한마디 따져 보기', en: '7. Test a friend’s claim' },
  context: statsData('weigh-a-claim', 'jongno-pm10-weekend-weekday-2024'),
  targets: [
    { capabilityId: 'evidence.statistics', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'secondary', face: 'eval.analysis' },
  ],
  summary: {
    ko: '친구의 한마디를 한 해 기록, 동전 던지기와 비교해 봐요.',
    en: 'Test a friend’s claim with a year of records and a coin toss.',
  },
  brief: text(
    [
      '친구가 3월 표를 보고 말해요. “평일이 주말보다 공기가 나빠.” 그렇게 말해도 될까요?',
      'A friend has seen the March table and says: “The air is worse on weekdays than at weekends.” Is it fair to say that?',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 동전을 던지고, **뽑기**에서 구슬을 조금 뽑을 때와 많이 뽑을 때를 비교해 봐요.',
      '1. Press **Open lesson**. Toss the coins, then try the **draw**: a few marbles first, then a lot.',
    ],
    [
      '2. 2024년 열두 달 가운데 평일 평균이 주말 평균보다 높았던 달은 몇 달일까요? 이 글 끝의 답 칸에 **짐작**을 한 줄 적고 **저장**을 눌러요.',
      '2. In how many of the twelve months of 2024 was the weekday mean higher than the weekend mean? Write your **guess** on one line in the answer box below and press **Save**.',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(COUNT),
    BLANK,
    [
      '4. **결과물 열기**를 눌러요. 3월만 보면 어떤가요? 한 해를 다 보면요?',
      '4. Press **Open my work**. What do you see if you only look at March? And over the whole year?',
    ],
    [
      '5. 다시 **수업 보기**를 누르고 **동전 12번 던지기**를 열 번 눌러요. 열두 번이 열두 달이고, 앞면은 평일이 더 높은 달이에요. 앞면이 페이지에서 센 달수만큼 나오거나 더 많이 나온 적이 몇 번인가요?',
      '5. Back in the lesson, press **Toss 12 coins** ten times. Each coin is a month, and heads means weekdays were higher. How often do you get at least as many heads as the months your page counted?',
    ],
    [
      '6. 답 칸에 세 줄을 더 적고 **저장**을 눌러요.',
      '6. Add three lines in the answer box and press **Save**.',
    ],
    ['   - **동전**: 열 번 가운데 몇 번이었는지', '   - **Coins**: how many times out of ten'],
    [
      '   - **친구의 말**: 표와 동전을 보니 어떤지',
      '   - **My friend’s claim**: how it looks next to the table and the coins',
    ],
    [
      '   - **고쳐 쓴 말**: 내가 친구라면 어떻게 말할지',
      '   - **Rewritten**: how you’d say it if you were your friend',
    ],
    ['7. 채팅에 이 문장을 보내요.', '7. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    ['## 횟수가 적으면 결과가 들쭉날쭉해요', '## With few tries, results jump around'],
    BLANK,
    [
      '동전을 네 번 던져서 앞면만 네 번 나오기도 해요. 그렇다고 이상한 동전은 아니에요.',
      'Toss a coin four times, and now and then it comes up heads every time. That doesn’t make it a trick coin.',
    ],
    BLANK,
    [
      '한 해 표도 연습용으로 지어냈어요. 한 줄이 한 달이에요.',
      'The year table is made up for practice too. One row is one month.',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 친구의 말: “빨간 양말을 신으면 이겨.” 열 경기를 다 이겼다니, 동전이라면 드문 일이다',
      '> My friend’s claim: “Red socks win.” That was ten games out of ten, and a coin hardly ever does that',
    ],
    [
      '> 고쳐 쓴 말: 올해 빨간 양말을 신은 열 경기를 모두 이겼어',
      '> Rewritten: this year we won all ten games that we played in red socks',
    ],
  ),
  guidance: ds4Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'stat-chance',
  answer: {
    file: FILE,
    label: { ko: '친구의 말 고쳐 쓰기 (chance.md)', en: 'My friend’s claim, rewritten (chance.md)' },
    placeholder: text(
      ['짐작:', 'Guess:'],
      ['동전:', 'Coins:'],
      ['친구의 말:', 'My friend’s claim:'],
      ['고쳐 쓴 말:', 'Rewritten:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '짐작을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your guess in the answer box, then ask here',
    },
    chips: [COUNT, PIN],
  },
  checks: [
    isAnswered({
      id: 'ds4-7-chance-not-empty',
      capabilityId: 'evidence.statistics',
      file: FILE,
      name: {
        ko: '짐작이나 고쳐 쓴 말을 적었나요?',
        en: 'Your guess or the rewritten claim is written down',
      },
      whatToWrite: {
        ko: '답 칸에 몇 달에서 평일이 더 높았을지 짐작을 적고 저장을 눌러요.',
        en: 'In the answer box, write in how many months you think weekdays were higher. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds4-7-weekend-weekday',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.holdsAll('chance', [
        String.raw`(?:주말\s*평균|[Ww]eekend\s+mean)\D{0,80}?43\.6(?!\d)`,
        String.raw`(?:평일\s*평균|[Ww]eekday\s+mean)\D{0,80}?49\.3(?!\d)`,
      ]),
      name: {
        ko: '3월의 주말 평균과 평일 평균이 있나요?',
        en: 'March’s weekend mean and weekday mean are there',
      },
      whenFailed: {
        ko: `짐작을 저장하고 채팅에 “${COUNT.ko}”를 보내요. 이미 보냈다면 AI에게 3월 표에서 다시 셈해서 “주말 평균: ○”, “평일 평균: ○”처럼 소수 첫째 자리까지 적어 달라고 해요.`,
        en: `Save your guess and send “${COUNT.en}” in the chat. If you already did, ask the AI to work them out from the March table again and to write “weekend mean: ___” and “weekday mean: ___” to one decimal place.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds4-7-months-higher',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.holds(
        'chance',
        String.raw`(?:평일이\s*더\s*높았던\s*달|[Mm]onths\s+that\s+were\s+higher\s+on\s+weekdays)\D{0,80}?(?:12\D{0,40}?)?7(?!\d)`,
      ),
      name: {
        ko: '평일이 더 높았던 달을 세어 페이지에 적었나요?',
        en: 'The months with higher weekdays are counted on the page',
      },
      whenFailed: {
        ko: '센 수가 없거나 한 해 표와 맞지 않아요. AI에게 다시 세어서 “평일이 더 높았던 달: 12달 중 ○달”처럼 적어 달라고 해요.',
        en: 'The count is missing or doesn’t match the year table. Ask the AI to count again and write it like this: “Months that were higher on weekdays: ___ of 12”.',
      },
    },
    isPinned({
      id: 'ds4-7-note-pinned',
      capabilityId: 'evaluation',
      section: 'chance',
      request: PIN,
    }),
    isKept({ id: 'ds4-7-pairs-kept', capabilityId: 'evidence.eda', section: 'pairs' }),
  ],
};
