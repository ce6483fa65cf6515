import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { libraryData } from './context';
import { ds1Guidance } from './rules';
import { PAGE } from './shared';

const FILE = 'compare.md';
const RECOUNT = {
  ko: 'compare.md대로 다시 세어서 새 답을 만들어 줘. 첫 번째 답은 그대로 둬',
  en: 'Count again the way compare.md says and add a new answer. Leave the first one as it is',
};
const HELP_ME_DECIDE = {
  ko: '무엇으로 셀지 정하는 걸 도와줘. 답은 말하지 말고 한 번에 하나씩 물어봐 줘',
  en: 'Help me decide how to count. Don’t tell me the answer, ask me one thing at a time',
};

const GUIDANCE = text(
  [
    '이 미션에서 학생은 무엇으로 셀지 스스로 정하고, 그 방법대로 다시 세게 합니다.',
    'In this mission the student decides what to count by and has it counted that way.',
  ],
  BLANK,
  [
    '`compare.md`가 저장되기 전에는 새 답을 만들지 않습니다. `compare.md`를 대신 쓰지 않고 기준을 권하지 않습니다. 막혔다고 하면 한 번에 하나씩만 묻습니다: 무엇을 비교하고 싶은지, 칸 하나를 그대로 쓸지 다른 칸으로 나눌지, 뺄 줄이 있는지.',
    'Make no new answer before `compare.md` is saved. Neither write it nor recommend a measure. If the student is stuck, ask one thing at a time: what to compare; one column as it is or divided by another; any rows to leave out.',
  ],
  BLANK,
  [
    '`compare.md`에 적힌 대로만 셉니다. 학생이 적지 않은 줄을 빼지 않고, 기준을 더하지 않고, 더 나은 방법을 말하지 않습니다. 표에 없는 칸(인구 등)이 필요한 방법이면 세지 않고 그 칸이 표에 없다고만 말합니다. `compare.md`는 학생이 고칩니다. 어느 칸인지 알 수 없으면 한 번만 되묻습니다. 어떤 줄의 값을 물으면 그 줄의 CSV 값만 보여 주고, 나눈 값은 말하지 않습니다. 셈은 학생이 합니다.',
    'Count only as `compare.md` says: leave out no row that the student did not list, add no measure, mention no better method. If the method needs a column that the table lacks (population, say), do not count; say only that the table has no such column and let the student change `compare.md`. If it is unclear which column is meant, ask back once. Asked for a row’s values, show its CSV values and never the quotient: the student does the arithmetic.',
  ],
  BLANK,
  [
    '"ds-doubt" 아래에 "ds-fair" 구역을 만들고 제목 밑에 이 순서로 넣습니다.',
    'Make the section "ds-fair" below "ds-doubt". Under its heading it holds, in this order:',
  ],
  [
    '① `compare.md`에서 그대로 인용한 학생의 질문과 세는 방법',
    '① the student’s question and method, quoted from `compare.md`',
  ],
  [
    '② 바로 다음에 인라인 SVG 가로 막대그래프: 센 줄 모두, 반올림하기 전 값이 큰 것부터. 막대마다 줄 이름과 값을 적고, 그래프에 제목과 단위를 답니다.',
    '② directly after it a horizontal bar chart in inline SVG: every row used, largest first by the unrounded value, each bar with its row name and value, the chart with a title and a unit',
  ],
  [
    '③ 줄마다 CSV 값과 계산한 값을 적은 표. 머리글에 반올림한 자리를 적습니다. 뺀 줄에는 "뺌"과 학생이 적은 까닭을 적습니다.',
    '③ a table with each row’s CSV values and computed value, the rounding noted in its head; a row left out shows "left out" and the student’s reason',
  ],
  ['④ "이 방법으로 센 1등: ○○"', '④ "Top spot by this method: ___"'],
  [
    '⑤ "계산 전 내 예상: ○○". 학생이 적은 예상을 그대로 씁니다.',
    '⑤ "My guess before counting: ___", with the guess as the student wrote it',
  ],
  BLANK,
  [
    '예상이 맞았는지 말하지 않습니다. 1등이 어떤 종류의 줄인지, 다른 줄과 같은 종류인지 먼저 말하지 않습니다. "ds-first"는 건드리지 않습니다.',
    'Do not comment on whether the guess was right. Do not be the first to say what kind of row the top spot is or whether it is the same kind of record as the others. Leave "ds-first" untouched.',
  ],
  BLANK,
  [
    '끝나면 스스로 확인합니다. 도서관수로 나눴으면 종로구가 298,381 ÷ 3 = 99,460.3인지, 다른 방법이면 한 줄을 골라 CSV를 다시 읽고 맞는지 봅니다. 다르면 CSV를 다시 읽고 고칩니다.',
    'When done, check yourself: for a division by the number of libraries the 종로구 row gives 298,381 ÷ 3 = 99,460.3; for any other method read one row again from the CSV. On a difference read the CSV again and correct the page.',
  ],
);

export const CHOOSE_THE_MEASURE: Mission = {
  ...GROWING_PAGE,
  id: 'ds1-3-choose-the-measure',
  hintPolicy: 'guarded',
  title: { ko: '3. 무엇으로 셀지 정하고 다시 묻기', en: '3. Choose the measure, ask again' },
  context: libraryData('choose-the-measure'),
  targets: [
    { capabilityId: 'evidence.statistics', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '무엇으로 셀지 스스로 정하고, 그 방법으로 다시 물어봐요.',
    en: 'Decide for yourself how to count, then ask again that way.',
  },
  brief: text(
    [
      '이번에는 무엇으로 셀지 내가 먼저 정하고 다시 물어봐요.',
      'This time you decide how to count before you ask again.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 한 학교의 기록을 여러 방법으로 세어 보고, 1등이 몇 번 바뀌는지 봐요.',
      '1. Press **Open lesson**. Count one school’s records in different ways and see how often the top spot changes.',
    ],
    [
      '2. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요.',
      '2. Write five lines in the answer box below and press **Save**.',
    ],
    ['   - **질문**: 무엇을 알고 싶은지', '   - **Question**: what you want to know'],
    [
      '   - **한 줄은**: 표의 한 줄이 무엇을 적은 건지',
      '   - **One row is**: what a row of the table records',
    ],
    [
      '   - **셀 것**: 칸 하나를 그대로, 아니면 한 칸 ÷ 다른 칸. 칸 이름은 표에 있는 대로 써요.',
      '   - **Count**: one column as it is, or one column ÷ another. Use the column names from the table, or their English meaning.',
    ],
    [
      '   - **뺄 줄**: 세지 않을 줄과 까닭. 없으면 ‘없음’',
      '   - **Leave out**: rows that shouldn’t count, and why. If there are none, write “none”.',
    ],
    [
      '   - **예상 1등**: 세기 전에, 어디가 1등일 것 같은지',
      '   - **My guess**: who you think comes first, before it’s counted',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(RECOUNT),
    BLANK,
    [
      '4. **결과물 열기**를 눌러요. 첫 번째 답과 새 답을 나란히 놓고 봐요. 무엇이 달라졌나요?',
      '4. Press **Open my work** and compare the first answer with the new one. What changed?',
    ],
    BLANK,
    ['적다가 막히면 이렇게 부탁해요.', 'Stuck while writing? Ask for help like this.'],
    BLANK,
    quoted(HELP_ME_DECIDE),
    BLANK,
    ['## 느낌 말고 식으로', '## A calculation, not a feeling'],
    BLANK,
    [
      '모두 더한 수를 봐야 하는 질문도 있고, 하나에 얼마씩인지 봐야 하는 질문도 있어요. 무엇을 알고 싶은지에 따라 골라요. 급식으로 보면 이래요.',
      'Some questions are about the total, others about how much there is for each one. It depends on what you want to know. Take school lunches.',
    ],
    BLANK,
    ['❌ 공정하게 세기', '❌ Count it fairly'],
    [
      '⭕ 쌀을 얼마나 살까? → `먹은 밥` 칸 그대로',
      '⭕ How much rice should we buy? → the column `rice eaten` as it is',
    ],
    [
      '⭕ 어느 반이 밥을 잘 먹을까? → `먹은 밥` ÷ `먹은 사람`',
      '⭕ Which class has the biggest appetite? → `rice eaten` ÷ `people who ate`',
    ],
    BLANK,
    ['## 데이터로 답하는 다섯 단계', '## Five steps to an answer from data'],
    BLANK,
    ['1. 질문 정하기', '1. Decide on the question.'],
    ['2. 데이터, 칸, 줄 고르기', '2. Choose the data, the columns and the rows.'],
    [
      '3. 정리하기: 같은 종류의 줄만 남았는지, 같은 기간인지 보기',
      '3. Tidy up: are the rows all of the same kind, and from the same period?',
    ],
    ['4. 그림으로 보기', '4. Draw a picture.'],
    ['5. 결론과 한계 말하기', '5. Say what you found and what you still don’t know.'],
    BLANK,
    [
      '오늘은 1, 2, 4를 해요. 3은 뺄 줄을 정하면서 조금 맛봐요.',
      'Today you take steps 1, 2 and 4, and get a first taste of 3 when you decide what to leave out.',
    ],
  ),
  guidance: ds1Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'ds-fair-compare',
  answer: {
    file: FILE,
    label: { ko: '비교 계획 (compare.md)', en: 'My plan for comparing (compare.md)' },
    placeholder: text(
      ['질문:', 'Question:'],
      ['한 줄은:', 'One row is:'],
      ['셀 것:', 'Count:'],
      ['뺄 줄:', 'Leave out:'],
      ['예상 1등:', 'My guess:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '비교 계획을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your plan in the answer box, then ask here',
    },
    chips: [RECOUNT, HELP_ME_DECIDE],
  },
  checks: [
    isAnswered({
      id: 'ds1-3-compare-not-empty',
      capabilityId: 'workflow.prompt',
      file: FILE,
      name: { ko: '비교 계획을 적었나요?', en: 'Your plan for comparing is written' },
      whatToWrite: {
        ko: '답 칸에 무엇으로 셀지 적고 저장을 눌러요.',
        en: 'In the answer box, write how to count. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds1-3-fair-answer',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.has('fair'),
      name: { ko: '새 답이 페이지에 있나요?', en: 'The new answer is on the page' },
      whenFailed: {
        ko: `아직 새 답이 없어요. 비교 계획을 저장했으면 채팅에 “${RECOUNT.ko}”를 보내요.`,
        en: `There’s no new answer yet. Once your plan is saved, send “${RECOUNT.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds1-3-fair-drawn',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.holds('fair', '<svg'),
      name: { ko: '새 답에 그래프가 있나요?', en: 'The new answer has a chart' },
      whenFailed: {
        ko: '새 답에 그래프가 없어요. AI에게 새 답 안에 막대그래프를 그려 달라고 해요.',
        en: 'The new answer has no chart. Ask the AI to draw a bar chart inside it.',
      },
    },
    {
      ...ON_PAGE,
      id: 'ds1-3-first-kept',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.has('first'),
      name: { ko: '첫 번째 답이 그대로 남아 있나요?', en: 'The first answer is still there' },
      whenFailed: {
        ko: '첫 번째 답이 사라졌어요. 둘을 비교해야 하니 AI에게 첫 번째 답을 되돌려 달라고 해요.',
        en: 'The first answer is gone, and you need both to compare. Ask the AI to bring it back.',
      },
    },
  ],
};
