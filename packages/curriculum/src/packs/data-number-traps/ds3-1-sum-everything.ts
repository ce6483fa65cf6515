import { ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { definingData } from './context';
import { ds3Guidance } from './rules';
import { PAGE, TABLE_CHARS } from './shared';

const STARTER = {
  ko: '지하철 표를 페이지에 올리고, 숫자로만 적힌 칸마다 맨 아래에 합계를 넣어 줘',
  en: 'Put the subway table on the page, with a total under every column that’s written in digits only',
};
const PROMISE = {
  ko: '칸의 값이 모두 숫자 0~9로만 적혀 있으면 더해서 맨 아래에 합계를 적는다. 다른 글자가 하나라도 있으면 더하지 않는다.',
  en: 'If every value in a column is written with the digits 0–9 only, add them up and write the total at the bottom. If there’s any other character, don’t add.',
};

const GUIDANCE = text(
  [
    '이 미션에서 학생은 표를 통째로 맡기고, 글자만 보고 셈하는 기계가 무엇을 내놓는지 봅니다.',
    'In this mission the student hands over a whole table and sees what comes out of a machine that looks at characters alone.',
  ],
  BLANK,
  [
    '먼저 `data/`와 `index.html`이 있는지 확인합니다. 프로젝트 종류나 기술을 고르지 않고, 설정 명령을 실행하지 않습니다. 되묻지 않고 한 번에 답합니다. `data/seoul-subway-20260803.csv`만 읽습니다. 이 미션에서는 README를 포함해 `data`의 다른 파일을 읽지도 말하지도 않습니다. 값을 감싼 큰따옴표는 값이 아닙니다. 이름이 있는 여섯 칸만 다루고, 줄 끝의 이름 없는 빈 칸은 다루지 않습니다.',
    'First confirm that `data/` and `index.html` are there. Choose no project type or technology and run no setup commands. Ask nothing back: answer in one go. Read only `data/seoul-subway-20260803.csv`. In this mission neither read nor mention any other file of `data`, the README included. The double quotes around each value are not part of it. Handle the six named columns only, never the unnamed empty one at the end.',
  ],
  BLANK,
  ['셈 기계의 첫 약속만 따릅니다.', 'Count by the machine’s first promise alone:'],
  [`"${PROMISE.ko}"`, `"${PROMISE.en}"`],
  [
    '칸의 이름이 아니라 값의 글자만 보고 나눕니다. 어느 칸을 더할 만한지 따지지 않습니다. 더하지 않은 칸은 합계 줄을 비워 둡니다.',
    'Sort the columns by the characters of their values, never by their names, and never weigh which column is worth adding. In the totals row, leave the cell of every column that was not added empty.',
  ],
  BLANK,
  [
    '페이지에 `id="def-sum"`이 없으면 빈 페이지를 이렇게 바꿉니다. 맨 위에 제목 "숫자 함정 수첩"과 차례(`nav` 안의 href 링크), 그 아래에 `<section id="def-sum">`, 맨 끝에 "연습 페이지 · 숫자 함정 수첩"이라고 적은 `<footer id="def-end">`. 구역에는 이 순서로 넣습니다.',
    'While the page has no `id="def-sum"`, replace the placeholder: at the top the title "The Number Trap Notebook" and the contents list (href links in a `nav`), below them `<section id="def-sum">`, at the very end `<footer id="def-end">` with "Practice page · The Number Trap Notebook". The section holds, in this order:',
  ],
  ['① 제목 "셈 기계 1판 · 합계 줄"', '① the heading "Counting machine, round 1 · the totals row"'],
  ['② 위의 약속을 글자 그대로 적은 상자', '② a box with the promise above, word for word'],
  [
    '③ CSV 24줄을 파일의 순서 그대로 옮긴 표. 머리글은 CSV의 칸 이름, 값은 글자 그대로, 합계 줄은 이 표의 `<tfoot>`입니다.',
    '③ a table of all 24 CSV rows in file order: header cells with the CSV’s column names, each with an English gloss in brackets, values letter for letter, and the totals row as the table’s `<tfoot>`',
  ],
  [
    '④ 출처 한 줄: "연습용으로 지어낸 데이터. 원래 데이터: 서울특별시, 서울 열린데이터광장 「서울시 지하철호선별 역별 승하차 인원 정보」(OA-12914), 공공누리 제1유형". 링크는 걸지 않습니다.',
    '④ this source line, without a link: "Made-up practice data, standing in for: Seoul Metropolitan Government, Seoul Open Data Plaza, 「서울시 지하철호선별 역별 승하차 인원 정보」(OA-12914), KOGL Type 1 (공공누리 제1유형)"',
  ],
  BLANK,
  [
    '끝나면 CSV를 다시 읽고 확인합니다: 표가 24줄인가, 첫 줄과 마지막 줄이 파일과 같은가, 합계마다 한 번 더 더해도 같은 수가 나오는가. 다르면 고칩니다.',
    'When finished, read the CSV again and confirm: the table has 24 rows, its first and last equal the file’s, and adding each total a second time gives the same number. Fix any difference.',
  ],
  [
    '합계가 맞는지, 무엇이 잘못됐는지 물으면 판단하지 않고 "합계는 다음 미션에서 하나씩 따져 봐요."라고만 답합니다.',
    'Asked whether a total is right or what is wrong, give no judgement. Answer only "The next mission questions the totals one by one."',
  ],
);

export const SUM_EVERYTHING: Mission = {
  ...GROWING_PAGE,
  id: 'ds3-1-sum-everything',
  hintPolicy: 'open',
  title: { ko: '1. 다 더해 달라고 하기', en: '1. Ask for everything to be added up' },
  context: definingData('sum-by-literal-machine', 'seoul-subway-20260803'),
  targets: [
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '지하철 표를 셈 기계에게 맡기고 합계 줄을 받아요.',
    en: 'Hand a subway table to the counting machine and get its totals.',
  },
  brief: text(
    [
      '표를 통째로 주면 셈 기계는 무엇을 더해 올까요? 맡겨 봐요.',
      'What will the counting machine add up when it gets a whole table? Hand one over and see.',
    ],
    BLANK,
    [
      '**셈 기계**는 AI가 맡은 역할이에요. 약속을 글자 그대로만 지켜요. 첫 약속은 이거예요.',
      'The **counting machine** is a role that the AI plays. It keeps a promise to the letter and does nothing else. This is its first one.',
    ],
    BLANK,
    [`> ${PROMISE.ko}`, `> ${PROMISE.en}`],
    BLANK,
    ['1. 채팅에 이 문장을 그대로 보내요.', '1. Send this sentence in the chat, just as it is.'],
    BLANK,
    quoted(STARTER),
    BLANK,
    [
      '2. 페이지가 다 되면 **결과물 열기**를 누르고 세 가지를 봐요.',
      '2. When the page is ready, press **Open my work** and look for three things.',
    ],
    ['   - 어느 칸에 합계가 생겼나요?', '   - Which columns got a total?'],
    ['   - 합계마다 무엇을 더한 수인가요?', '   - What is each total the sum of?'],
    [
      '   - **파일** 탭에서 `data` 폴더의 `seoul-subway-20260803.csv`를 열어 봐요. 페이지의 표와 같은가요?',
      '   - In the **Files** tab, open `seoul-subway-20260803.csv` in the `data` folder. Is it the same as the table on the page?',
    ],
    BLANK,
    ['## 어떤 데이터예요?', '## What data is this?'],
    BLANK,
    [
      '2026년 8월 3일 하루, 서울 도심 아홉 역에서 타고 내린 사람을 노선마다 적은 표예요. 사람 수는 연습용으로 지어냈어요. 어떻게 셌는지는 표에 없어요.',
      'It’s a table of people who got on and off at nine stations in central Seoul on one day, 3 August 2026, with a row for each line. The numbers of people are made up for practice. How they were counted isn’t in the table.',
    ],
    BLANK,
    ['## 처음이어도 괜찮아요', '## New to this?'],
    BLANK,
    [
      '앞의 데이터 팩을 안 했어도, 코딩을 몰라도, AI를 처음 써도 할 수 있어요. 문장 하나만 보내면 돼요.',
      'You don’t need the earlier data packs, any coding, or practice with AI. One sentence is all you send.',
    ],
    BLANK,
    ['## 아직 고치지 않아요', '## Don’t fix anything yet'],
    BLANK,
    [
      '다음 미션에서 합계를 하나씩 따지고, 찾은 것을 함정 수첩에 모아요.',
      'In the next mission you question the totals and collect what you find in a trap notebook.',
    ],
    BLANK,
    ['**합계를 모두 믿어도 될까요?**', '**Can you trust every total?**'],
  ),
  guidance: ds3Guidance(GUIDANCE.ko, GUIDANCE.en),
  starter: STARTER,
  prompt: {
    placeholder: { ko: '미션의 문장을 그대로 보내 봐요', en: 'Send the mission’s sentence as it is' },
    chips: [STARTER],
  },
  checks: [
    {
      ...ON_PAGE,
      id: 'ds3-1-sum-made',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.has('sum'),
      name: { ko: '셈 기계가 처음 센 것이 페이지에 있나요?', en: 'The machine’s first count is on the page' },
      whenFailed: {
        ko: `아직 셈한 것이 없어요. 채팅에 “${STARTER.ko}”를 보내고 페이지가 다 될 때까지 기다려요.`,
        en: `Nothing has been counted yet. Send “${STARTER.en}” in the chat and wait until the page is ready.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-1-whole-table',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll(
        'sum',
        [String.raw`<table\b`, String.raw`(?<![\d,])2,?410(?![\d,])`, String.raw`(?<![\d,])14,?541(?![\d,])`],
        TABLE_CHARS,
      ),
      name: {
        ko: '지하철 표의 첫 줄과 마지막 줄이 표로 올라왔나요?',
        en: 'The first and last rows of the subway file are there, in a table',
      },
      whenFailed: {
        ko: '표가 다 올라오지 않았어요. AI에게 지하철 파일의 24줄을 한 줄도 빼지 말고 표로 넣어 달라고 해요.',
        en: 'Part of the table is missing. Ask the AI to put all 24 rows of the subway file into a table on the page.',
      },
    },
  ],
};
