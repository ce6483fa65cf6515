import { ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { holdsAll } from '../../form/patterns';
import { BLANK, quoted, text } from '../../form/text';
import { libraryData } from './context';
import { ds1Guidance } from './rules';
import { DATASET, PAGE } from './shared';

const STARTER = {
  ko: '서울에서 책을 제일 많이 빌려주는 구 찾아줘',
  en: 'Find the Seoul district that lends out the most books',
};

const GUIDANCE = text(
  [
    '이 미션에서 학생은 준비 없이 한 문장만 보내고, AI가 무엇을 보고 답하는지 봅니다.',
    'In this mission the student sends one plain sentence and sees what the answer rests on.',
  ],
  BLANK,
  [
    '먼저 `data/`와 `index.html`이 있는지 확인합니다. 무엇으로 셀지 되묻지 않고 한 번에 답합니다. CSV를 읽고, 부탁한 말을 가장 글자 그대로 받아들인 칸 하나로 1등 하나를 고릅니다. 틀린 줄 아는 기준을 일부러 고르지 않습니다. 여러 기준을 비교하거나, 공정한지 따지거나, 어떤 줄이 다르다고 말하지 않습니다.',
    'First confirm that `data/` and `index.html` are there. Ask nothing back about what to count by; answer in one go. Read the CSV and name one top spot by the single column that takes the request most literally. Do not pick a measure that you know to be wrong. Compare no measures, discuss no fairness and do not remark that some row differs.',
  ],
  BLANK,
  [
    '페이지에 `id="ds-first"`가 없으면 빈 페이지를 이렇게 바꿉니다. 맨 위에 제목 "데이터로 1등 가리기"와 차례(`nav` 안의 href 링크), 그 아래에 `<section id="ds-first">`. 구역에는 이 순서로 넣습니다.',
    'While the page has no `id="ds-first"`, replace the placeholder: at the top the title "Settle It with Data" and the contents list (href links in a `nav`), below them `<section id="ds-first">`. The section holds, in this order:',
  ],
  [
    '① 1등의 이름과 숫자, 그리고 어느 칸으로 정했는지 한 줄',
    '① the top spot, its number, and one line that names the column which decided it',
  ],
  [
    '② CSV 표 전체: 머리글과 26줄을 파일의 순서 그대로. 한 줄도 빼거나 옮기거나 고치지 않습니다.',
    '② the whole CSV table: the header and all 26 rows in file order, none dropped, moved or altered',
  ],
  [
    `③ 표 바로 밑에 출처 한 줄: "연습용으로 지어낸 데이터. 원래 데이터: 서울특별시, 서울 열린데이터광장, ${DATASET}, OA-22644, 공공누리 제1유형. 엑셀 파일을 CSV로 정리함". 링크는 걸지 않습니다.`,
    `③ directly under the table this source line, without a link: "Made-up practice data, standing in for: Seoul Metropolitan Government, Seoul Open Data Plaza, ${DATASET}, OA-22644, KOGL Type 1 (공공누리 제1유형). The spreadsheet was tidied into a CSV."`,
  ],
  BLANK,
  [
    '`id="ds-first"`가 이미 있으면 그 안쪽만 바꾸고, 다른 구역과 차례는 그대로 둡니다.',
    'If `id="ds-first"` is already there, replace only what is inside it and leave the other sections and the contents list as they are.',
  ],
);

export const JUST_ASK: Mission = {
  ...GROWING_PAGE,
  id: 'ds1-1-just-ask',
  hintPolicy: 'open',
  title: { ko: '1. 그냥 물어보기', en: '1. Just ask' },
  context: libraryData('ask-once'),
  targets: [
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: 'AI에게 한 문장만 보내고, 어디를 1등으로 뽑는지 봐요.',
    en: 'Send the AI one sentence and see which place it puts first.',
  },
  brief: text(
    [
      '서울에서 책을 제일 많이 빌려주는 구는 어디일까요? AI에게 그냥 물어봐요.',
      'Which Seoul district lends out the most books? Just ask the AI.',
    ],
    BLANK,
    [
      '`data` 폴더에 서울의 공공도서관을 적은 표가 있어요. 숫자는 연습용으로 지어냈어요.',
      'The `data` folder has a table of Seoul’s public libraries. Its numbers are made up for practice.',
    ],
    BLANK,
    ['1. 채팅에 이 문장을 그대로 보내요.', '1. Send this sentence in the chat, just as it is.'],
    BLANK,
    quoted(STARTER),
    BLANK,
    [
      '2. 페이지가 다 되면 **결과물 열기**를 누르고 세 가지를 봐요.',
      '2. When the page is ready, press **Open my work** and look for three things.',
    ],
    ['   - 어디가 1등인가요?', '   - Which place came first?'],
    ['   - 어떤 숫자로 정했나요?', '   - Which number decided it?'],
    ['   - 이 답을 믿어도 될까요?', '   - Would you trust this answer?'],
    BLANK,
    [
      '마음에 걸리는 게 있어도 아직 고치지 않아요. 다음 미션에서 필요해요.',
      'If something bothers you, leave it for now. You’ll need it in the next mission.',
    ],
    BLANK,
    [
      '이렇게 데이터에서 알아낸 것으로 무언가를 정하는 일을 **데이터 과학**이라고 해요.',
      'Finding out what data tells you, so that you can decide something, is called **data science**.',
    ],
  ),
  guidance: ds1Guidance(GUIDANCE.ko, GUIDANCE.en),
  starter: STARTER,
  prompt: {
    placeholder: { ko: '미션의 문장을 그대로 보내 봐요', en: 'Send the mission’s sentence as it is' },
    chips: [STARTER],
  },
  checks: [
    {
      ...ON_PAGE,
      id: 'ds1-1-first-answer',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.has('first'),
      name: { ko: '페이지에 첫 번째 답이 있나요?', en: 'The first answer is on the page' },
      whenFailed: {
        ko: `아직 답이 없어요. 채팅에 “${STARTER.ko}”를 보내고 페이지가 다 될 때까지 기다려요.`,
        en: `There’s no answer yet. Send “${STARTER.en}” in the chat and wait until the page is ready.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds1-1-whole-table',
      capabilityId: 'evidence.literacy',
      pattern: holdsAll('1,?565,?412', '6,?035,?251'),
      name: {
        ko: '표의 첫 줄과 마지막 줄이 페이지에 있나요?',
        en: 'The first and last rows of the table are on the page',
      },
      whenFailed: {
        ko: '표가 다 올라오지 않았어요. AI에게 data 폴더의 표를 한 줄도 빼지 말고 페이지에 넣어 달라고 해요.',
        en: 'Part of the table is missing. Ask the AI to put the table from the data folder on the page, every row of it.',
      },
    },
  ],
};
