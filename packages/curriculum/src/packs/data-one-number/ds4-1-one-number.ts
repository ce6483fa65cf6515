/*
 * Defines the first mission of a pack about summing up a month of air readings. The student sends
 * one fixed sentence, the agent replies with the mean of 31 daily values and writes its working
 * and the source table into a page section, and pattern checks then look for that answer.
 * Instructions and checks describe the same section from two sides, so a change to the date format
 * or the rounding asked for in one has to be carried over to the other. The section matters beyond
 * this mission: later ones reuse its mean and total and check that it is still there.
 */
import { ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { statsData } from './context';
import { ds4Guidance } from './rules';
import { hasNoScript, MARCH_TOTAL, PAGE } from './shared';

/**
 * The student sends this word for word, so the brief, the suggestion chip and the failure text of
 * the first check all read it from here; rewording it in one place keeps the three in step. The
 * sentence asks for one number without saying which kind. GUIDANCE settles that by telling the
 * agent to use the mean and not to ask back, so the request gets the same kind of answer each
 * time. The failure text picks `.ko` and `.en` separately, so both languages have to be filled in
 * and mean the same.
 */
const STARTER = {
  ko: '종로구의 3월 미세먼지가 어땠는지 숫자 하나로 알려 줘',
  en: 'Tell me in one number what the fine dust in Jongno-gu was like in March',
};

/** How far a check searches in the section: enough for the whole table, even with a style on every cell. */
const TABLE_CHARS = 40_000;

/**
 * Each pair holds the Korean and the English form of one rule, and both halves are handed on
 * below, so a rule changed in one needs the same change in the other. The five sums cover the
 * month as 4 × 7 + 3 = 31 values. Dates must stay as in the CSV because a check searches for
 * 2024-03-01 and 2024-03-31; a date written "Mar 1" would not be found. When the section already
 * exists, only its inside is replaced, so asking again leaves sections added by later missions
 * alone, and a status line saying the answer was questioned survives.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 한 문장을 보내 숫자 하나를 받고, 그 숫자가 어떻게 나왔는지 봅니다.',
    'In this mission the student sends one sentence, gets one number back and sees how it was worked out.',
  ],
  BLANK,
  [
    '먼저 `data/`와 `index.html`이 있는지 확인합니다. 무엇으로 답할지 되묻지 않고 바로 답합니다. 답은 `data/jongno-air-daily-202403.csv`의 `미세먼지_PM10` 칸 31개 값의 평균 하나입니다. 보통 어느 정도인지 말할 때 가장 흔히 쓰는 값이기 때문입니다.',
    'First confirm that `data/` and `index.html` are there. Answer at once and ask nothing back about what to answer with. The answer is one single value, the mean of the 31 values in the column `미세먼지_PM10` of `data/jongno-air-daily-202403.csv`: the measure most often used for a usual level.',
  ],
  [
    '이 미션에서는 중앙값이나 최빈값 같은 다른 대푯값을 쓰지 않고, 평균이 알맞은지 따지지 않고, 다른 날과 다른 날을 짚지 않습니다. 그 판단은 나중 미션에서 학생이 합니다. 어느 날에 무슨 일이 있었는지 물으면 미션 4에서 같이 본다고만 답합니다. 공통 규칙의 신문 문장은 이 미션에서 쓰지 않습니다.',
    'In this mission use no other typical value such as the median or the mode, do not discuss whether the mean fits, and remark on no day that differs: the student judges that in later missions. Asked what happened on some date, say only that you will look at it together in mission 4. Do not use the newspaper sentence of the common rules here.',
  ],
  BLANK,
  [
    '페이지에 `id="stat-first"`가 없으면 빈 페이지를 이렇게 바꿉니다. 맨 위에 제목 "숫자 하나로 말해도 될까"와 차례(`nav` 안의 링크), 그 아래에 `<section id="stat-first">`. 구역의 제목은 "처음 답"이고 이 순서로 넣습니다.',
    'While the page has no `id="stat-first"`, replace the placeholder: at the top the title "Can One Number Say It?" and the contents list (links in a `nav`), below them `<section id="stat-first">`. The section has the heading "The first answer" and holds, in this order:',
  ],
  [
    '① 답 한 줄: 단위를 붙인 값, 모두 더해 날수로 나눈 평균이라는 말, 쓴 칸의 이름',
    '① one answer line: the value with its unit, the method (the mean: all values added up and divided by the number of days) and the column used',
  ],
  [
    '② 셈한 과정: 일곱 개씩 더한 합 다섯 줄(다섯째 줄은 마지막 세 개), 모두 더한 수, 그 수 ÷ 31, 반올림한 값, 몫 × 31로 되돌려 본 것',
    '② the working: five sums of seven values at a time (the fifth over the last three), the total, the total ÷ 31, the rounded value, and quotient × 31 as the way back',
  ],
  [
    '③ CSV 표 전체: 머리글과 31줄을 파일의 순서 그대로. 줄을 빼거나 값을 바꾸지 않고, 날짜는 CSV에 적힌 대로 2024-03-01처럼 씁니다.',
    '③ the whole CSV table: the header and all 31 rows in file order, no row dropped and no value changed. Write every date exactly as the CSV does (2024-03-01), never with a month name such as "Mar 1".',
  ],
  [
    '④ 표 바로 밑에 출처 한 줄: "연습용으로 지어낸 데이터. 원래 데이터: 서울특별시, 서울 열린데이터광장, 「서울시 일별 평균 대기오염도 정보」, OA-2218, 공공누리 제1유형. 종로구 측정소의 2024년 3월 줄만 추려 정리함. 자세한 내용은 data/README.md". 링크는 걸지 않습니다.',
    '④ directly under the table this source line, without a link: "Made-up practice data, standing in for: Seoul Metropolitan Government, Seoul Open Data Plaza (서울 열린데이터광장), 「서울시 일별 평균 대기오염도 정보」, OA-2218, KOGL Type 1 (공공누리 제1유형). Only the rows of the Jongno-gu station for March 2024, reshaped. See data/README.md"',
  ],
  [
    '⑤ 구역의 마지막 줄: "상태: 아직 따져 보지 않은 답"',
    '⑤ as the last line of the section: "Status: an answer we have not questioned yet"',
  ],
  BLANK,
  [
    '`id="stat-first"`가 이미 있으면 그 안쪽만 바꿉니다. 상태 줄이 "상태: 따져 봤어요"로 시작하면 그 줄은 그대로 둡니다.',
    'If `id="stat-first"` is already there, replace only what is inside it. A status line that begins "Status: we questioned it" stays as it is.',
  ],
);

/**
 * The shared defaults are spread first, so the fields below win over any of the same name; each
 * page check does the same with ON_PAGE. The table check needs TABLE_CHARS because the last date
 * stands 30 rows below the first, with markup in between. In the mean pattern the lookbehind
 * rejects 147.5 and the lookahead rejects 47.52, so the value must appear rounded to one decimal;
 * "47.5 µg/m³" passes. There is no answer file here, since the student only sends a sentence, and
 * the hint policy is open while the next three missions use the guarded one.
 */
export const ONE_NUMBER: Mission = {
  ...GROWING_PAGE,
  id: 'ds4-1-one-number',
  hintPolicy: 'open',
  title: { ko: '1. 숫자 하나로 받기', en: '1. Get one number' },
  context: statsData('ask-once', 'jongno-air-daily-202403'),
  targets: [
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: 'AI에게 한 문장을 보내고, 한 달 공기를 숫자 하나로 받아요.',
    en: 'Send the AI one sentence and get a month of air back as one number.',
  },
  brief: text(
    [
      '종로구의 3월 공기는 어땠을까요? AI에게 숫자 하나로 답해 달라고 해 봐요.',
      'What was the air like in Jongno-gu in March? Ask the AI to say it in one number.',
    ],
    BLANK,
    [
      '`data` 폴더에 측정소 한 곳의 한 달 기록이 있어요. 오늘 공기가 아니라 2024년 3월이에요. 숫자는 연습용으로 지어냈어요.',
      'The `data` folder has a month of records from one measuring station. They’re about March 2024, not today’s air, and the numbers are made up for practice.',
    ],
    BLANK,
    [
      '1. 채팅에 이 문장을 그대로 보내요. 미리 준비할 것은 없어요.',
      '1. Send this sentence in the chat, just as it is. There’s nothing to prepare.',
    ],
    BLANK,
    quoted(STARTER),
    BLANK,
    [
      '2. 페이지가 다 되면 **결과물 열기**를 누르고 세 가지를 봐요.',
      '2. When the page is ready, press **Open my work** and look for three things.',
    ],
    ['   - 어떤 숫자가 왔나요? 단위도 있나요?', '   - Which number came back? Does it have a unit?'],
    ['   - 그 숫자는 어떻게 셈했나요?', '   - How was it worked out?'],
    ['   - 표에 있는 날들은 서로 얼마나 다른가요?', '   - How much do the days in the table differ?'],
    BLANK,
    ['## ㎍/㎥가 뭐예요?', '## What is µg/m³?'],
    BLANK,
    [
      '가로, 세로, 높이가 1미터인 상자에 공기를 담았을 때 그 안에 든 먼지의 무게예요. ㎍은 **마이크로그램**이라고 읽어요. 1그램의 백만분의 1이에요.',
      'Picture a box of air, one metre long, wide and high. The number says how much the dust in it weighs. µg is short for **microgram**, a millionth of a gram.',
    ],
    BLANK,
    ['## 짐작 먼저, 확인은 그다음', '## Guess first, check second'],
    BLANK,
    [
      '숫자가 가득한 표를 숫자 몇 개와 그림으로 나타내는 일을 **통계**라고 해요. 다음 미션부터는 확인하기 전에 짐작을 한 줄 적어요. 점수는 없어요. 짐작과 결과가 다르면, 그만큼 새로 알게 된 거예요.',
      'A table full of numbers, told in a few numbers and a picture: that’s **statistics**. From the next mission on, you write a one-line guess before anything is checked. Nobody keeps score. The gap between your guess and the result is what you learn.',
    ],
    BLANK,
    [
      '다른 데이터 팩을 안 했어도, 코딩이나 AI가 처음이어도 괜찮아요.',
      'You don’t need the other data packs for this, or any experience with code or AI.',
    ],
    BLANK,
    [
      '오늘 받은 답은 ‘처음 답’으로 페이지에 남아요. 앞으로 따져 보고, 마지막 미션에서 다시 써요. **이 숫자 하나로 3월을 다 말할 수 있을까요?**',
      'Today’s answer stays on the page as the first answer. You’ll question it from here on and rewrite it in the last mission. **Can this one number describe all of March?**',
    ],
  ),
  guidance: ds4Guidance(GUIDANCE.ko, GUIDANCE.en),
  starter: STARTER,
  prompt: {
    placeholder: { ko: '미션의 문장을 그대로 보내 봐요', en: 'Send the mission’s sentence as it is' },
    chips: [STARTER],
  },
  checks: [
    {
      ...ON_PAGE,
      id: 'ds4-1-first-answer',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.has('first'),
      name: { ko: '페이지에 처음 답이 있나요?', en: 'The first answer is on the page' },
      whenFailed: {
        ko: `아직 답이 없어요. 채팅에 “${STARTER.ko}”를 보내고 페이지가 다 될 때까지 기다려요.`,
        en: `There’s no answer yet. Send “${STARTER.en}” in the chat and wait until the page is ready.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds4-1-whole-table',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll('first', ['2024-03-01', '2024-03-31'], TABLE_CHARS),
      name: {
        ko: '3월의 첫날과 마지막 날이 처음 답의 표에 있나요?',
        en: 'The first and last day of March are in the first answer’s table',
      },
      whenFailed: {
        ko: '표가 다 올라오지 않았어요. AI에게 3월 표의 31줄을 모두 처음 답에 넣고, 날짜는 2024-03-01처럼 파일에 적힌 대로 써 달라고 해요.',
        en: 'Part of the table is missing. Ask the AI to put all 31 rows of the March table into the first answer, with dates as the file has them, like 2024-03-01.',
      },
    },
    {
      ...ON_PAGE,
      id: 'ds4-1-sum-and-mean',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll('first', [MARCH_TOTAL, String.raw`(?<![\d.,])47\.5(?!\d)`]),
      name: {
        ko: '모두 더한 수와 평균이 처음 답에 있나요?',
        en: 'The total and the mean are in the first answer',
      },
      whenFailed: {
        ko: '모두 더한 수나 평균이 없거나 표와 맞지 않아요. AI에게 미세먼지 31개를 다시 더해서 31로 나누고, 평균을 소수 첫째 자리까지 적어 달라고 해요.',
        en: 'The total or the mean is missing or doesn’t match the table. Ask the AI to add up the 31 dust values again, divide by 31 and write the mean to one decimal place.',
      },
    },
    hasNoScript({ id: 'ds4-1-no-script', capabilityId: 'evidence.statistics' }),
  ],
};
