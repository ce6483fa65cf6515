import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { definingData } from './context';
import { ds3Guidance } from './rules';
import { isKept, PAGE } from './shared';

const FILE = 'sums.md';
const PIN = {
  ko: 'sums.md로 함정 수첩 1쪽을 만들고, 내 약속대로 합계 줄을 다시 셈해 줘',
  en: 'Make page 1 of the trap notebook from sums.md, and recount the totals row the way my promise says',
};
const QUESTION = {
  ko: '어느 합계는 말이 되고, 어느 합계는 말이 안 되나요?',
  en: 'Which totals make sense, and which don’t?',
};
/** Label of a line in the answer box. The guidance refers to it. */
const PROMISE_LINE = { ko: '셈 기계에게 줄 약속', en: 'The promise for the counting machine' };

const GUIDANCE = text(
  [
    '이 미션에서 학생은 합계를 하나씩 따져서 함정을 찾고, 셈 기계에게 줄 약속을 씁니다.',
    'In this mission the student questions each total, finds the trap and writes a promise for the counting machine.',
  ],
  BLANK,
  [
    '어느 합계가 말이 되는지, 왜 그런지, 어떤 약속을 줄지는 모두 학생이 찾고 정합니다. 먼저 짚어 주거나 내비치지 않습니다. 무엇이 이상하냐고 물으면 "지금 어느 칸의 합계를 보고 있나요?"라고 되묻습니다.',
    'Which totals make sense, why, and what to promise are all for the student to find and decide. Never point anything out or hint first. Asked what is odd, ask back "Which column’s total are you looking at?"',
  ],
  [
    '사실은 학생이 이름을 댄 칸이나 줄에 대해서만 `data/seoul-subway-20260803.csv`에 적힌 그대로 답합니다: 칸의 이름, 그 줄의 값, 합계에 들어간 값이 무엇이고 몇 줄인지. 값의 종류를 먼저 말하지 않고, 그 칸을 더하는 게 말이 되는지도 말하지 않습니다. 그런 물음에는 "그건 `sums.md`에 직접 적어 봐요."라고 답합니다.',
    'Answer questions of fact only for a column or row that the student names, exactly as `data/seoul-subway-20260803.csv` has it: the column’s name, the row’s values, and which values, from how many rows, make up the total. Never name a kind of value first or say whether adding a column makes sense. Answer such questions with "That’s one to write in `sums.md` yourself."',
  ],
  BLANK,
  [
    '함정 수첩 1쪽을 만들어 달라고 하면 def-end 바로 위에 `id="def-trap1"` 구역을 만들고 ①, ②, ③만 넣은 다음 ④를 합니다.',
    'Asked for page 1 of the trap notebook, make the section `id="def-trap1"` directly above def-end with ①, ② and ③ only, then do ④:',
  ],
  ['① 제목 "함정 수첩 1쪽"', '① the heading "Trap notebook, page 1"'],
  [
    '② `sums.md` 전체를 한 글자도 바꾸지 않고 인용한 글',
    '② the whole of `sums.md`, quoted without changing a character',
  ],
  [
    `③ 제목이 "내 약속대로 다시 셈한 합계 줄"인 표. \`sums.md\`의 "${PROMISE_LINE.ko}" 줄이 더하라고 한 칸만 더하고, 다른 칸에는 "— (약속에 없음)"이라고 적습니다. 더할 칸이 적혀 있지 않거나(뺄 칸만 있을 때도) 약속을 두 가지로 읽을 수 있을 때만 한 번 되묻고, 채팅에서 답한 대로 합니다. 답이 없으면 그 칸에도 "— (약속에 없음)"이라고 적습니다.`,
    `③ a table titled "Totals row recounted by my promise": add up only the columns that the line "${PROMISE_LINE.en}" of \`sums.md\` says to add; every other column shows "— (not in the promise)". Ask back once, and only if the promise names no column to add (or just some to leave out) or can be read in two ways, then go by the answer in the chat; without an answer that column shows "— (not in the promise)" too.`,
  ],
  [
    '④ def-sum의 제목 바로 밑에 "함정 1 찾음 →"과 "#def-trap1"로 가는 링크 "함정 수첩 1쪽"을 한 줄로 넣습니다. def-sum의 다른 곳은 건드리지 않습니다.',
    '④ directly under the heading of def-sum goes the line "Trap 1 found →" with a link to "#def-trap1" that reads "Trap notebook, page 1". Touch nothing else inside def-sum.',
  ],
  BLANK,
  [
    '학생이 쓴 이름이나 까닭에 설명이나 평을 붙이지 않습니다. `sums.md`가 비어 있으면 아무것도 만들지 않고 먼저 답 칸을 채워 달라고 합니다. 다시 셈한 합계는 24줄을 모두 더했는지 보고, 한 번 더 더해서 확인합니다.',
    'Add no explanation of the names or reasons that the student wrote and no judgement of your own. When `sums.md` is empty, build nothing and ask for the box to be filled in first. Check that all 24 rows went into each recounted total, and add it a second time.',
  ],
  [
    '처음 합계 줄을 지워 달라고 하면 지우지 않고 "셈 기계가 처음 센 것은 마지막 미션에서 다시 봐요."라고 답합니다.',
    'Asked to delete the first totals row, keep it and answer "The last mission looks at the machine’s first count again."',
  ],
);

export const WHICH_SUMS_MEAN: Mission = {
  ...GROWING_PAGE,
  id: 'ds3-2-which-sums-mean',
  hintPolicy: 'guarded',
  title: { ko: '2. 합계 줄 따져 보기', en: '2. Question the totals row' },
  context: definingData('judge-the-sums', 'seoul-subway-20260803'),
  targets: [
    { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 2, weight: 'secondary', face: 'eval.analysis' },
  ],
  summary: {
    ko: '합계를 하나씩 따져 보고, 셈 기계에게 줄 약속을 써요.',
    en: 'Question the totals one by one and write a promise for the machine.',
  },
  brief: text(
    [
      '셈 기계가 더한 합계를 하나씩 따져 봐요. 말이 안 되는 게 있으면 함정 수첩 1쪽에 적어요.',
      'Question the machine’s totals one at a time. Any that makes no sense goes on page 1 of your trap notebook.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고, 합계마다 세 가지를 물어요.',
      '1. Press **Open my work** and ask three questions about every total.',
    ],
    [
      '   - 뒤에 ‘명’ 같은 단위를 붙여 읽을 수 있나요?',
      '   - Can you read it with a unit after it, such as “people”?',
    ],
    ['   - 그 수가 무엇을 알려 주나요?', '   - What does it tell you?'],
    [
      '   - 같은 칸에서 두 값을 골라 빼면, 그 수에도 뜻이 있나요?',
      '   - Take two values from that column and subtract one from the other. Does the result mean anything?',
    ],
    ['2. 이 글 끝의 답 칸에 첫 두 줄을 적어요.', '2. Write the first two lines in the answer box below.'],
    ['   - **말이 되는 합계**', '   - **Totals that make sense**'],
    ['   - **말이 안 되는 합계**: 왜 그런지도', '   - **Totals that don’t**: and why'],
    [
      '3. **수업 보기**를 눌러요. 두 줄을 적었는지 먼저 물어요. 그다음 더할지 셀지 골라 보고, 값의 두 가지 이름도 알게 돼요.',
      '3. Press **Open lesson**. It asks for your two lines first. Then you choose between adding up and counting, and get the names for two kinds of values.',
    ],
    ['4. 나머지 두 줄을 적고 **저장**을 눌러요.', '4. Write the other two lines and press **Save**.'],
    [
      '   - **수치형 칸과 범주형 칸**: 지하철 표에서 하나씩',
      '   - **A numeric and a categorical column**: one of each from the subway table',
    ],
    [
      `   - **${PROMISE_LINE.ko}**: 칸 이름으로 써요. 기계는 칸 이름만 알아들어요.`,
      `   - **${PROMISE_LINE.en}**: use column names. They’re all that the machine understands.`,
    ],
    ['5. 채팅에 이 문장을 보내요.', '5. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '함정 수첩 1쪽이 페이지에 생기고, 셈 기계 1판의 제목 밑에는 “함정 1 찾음”이 붙어요.',
      'Page 1 of the trap notebook appears on the page, and “Trap 1 found” under the heading of the machine’s first round.',
    ],
    BLANK,
    ['## 약속은 이렇게 써요', '## What a promise looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> **급식 표에 준 약속**', '> **A promise for a school-lunch table**'],
    [
      '> ‘남은 밥(g)’ 칸은 더한다. ‘식판 번호’ 칸은 더하지 않는다.',
      '> Add up the column “leftover rice (g)”. Don’t add up the column “tray number”.',
    ],
    BLANK,
    ['## 기계가 지나친 숫자', '## Digits that the machine skipped'],
    BLANK,
    [
      '`노선명`(노선 이름)과 `역명`(역 이름)에도 숫자가 있어요. 기계는 더하지 않았어요. 더했다면 어떻게 됐을까요?',
      '`노선명` (line name) and `역명` (station name) have digits in them too. The machine didn’t add those up. What if it had?',
    ],
    BLANK,
    ['## 줄과 표의 이름', '## Names for a row and a table'],
    BLANK,
    [
      '이 표의 한 줄은 하루 동안 한 역의 한 노선을 적은 거예요. 이런 한 줄을 **데이터 포인트**, 줄이 모인 표를 **데이터셋**이라고 해요.',
      'Each row here is one day of one line at one station. A row like that is called a **data point**, and the whole table is a **dataset**.',
    ],
    BLANK,
    ['## 답 칸은 파일이 돼요', '## Your answer becomes a file'],
    BLANK,
    [
      '**저장**을 누르면 앱이 `sums.md`로 저장하고, AI가 그 파일을 읽어요.',
      'When you press **Save**, the app keeps it as `sums.md`, and the AI reads that file.',
    ],
    BLANK,
    [`**${QUESTION.ko}**`, `**${QUESTION.en}**`],
  ),
  guidance: ds3Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'def-add-or-count',
  answer: {
    file: FILE,
    label: QUESTION,
    placeholder: text(
      ['말이 되는 합계:', 'Totals that make sense:'],
      ['말이 안 되는 합계:', 'Totals that don’t:'],
      ['수치형 칸과 범주형 칸:', 'A numeric and a categorical column:'],
      [`${PROMISE_LINE.ko}:`, `${PROMISE_LINE.en}:`],
    ),
  },
  prompt: {
    placeholder: {
      ko: '따져 본 것을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your answer in the box, then ask here',
    },
    chips: [PIN],
  },
  checks: [
    isAnswered({
      id: 'ds3-2-sums-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '합계를 따져 본 것을 적었나요?', en: 'What you think of the totals is written down' },
      whatToWrite: {
        ko: '답 칸에 합계를 따져 본 것과 셈 기계에게 줄 약속을 적고 저장을 눌러요.',
        en: 'In the answer box, write what you think of the totals and your promise for the machine. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds3-2-trap1-pinned',
      capabilityId: 'evaluation',
      pattern: PAGE.has('trap1'),
      name: { ko: '함정 수첩 1쪽이 페이지에 있나요?', en: 'Page 1 of the trap notebook is on the page' },
      whenFailed: {
        ko: `아직 1쪽이 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `There’s no page 1 yet. Once your answer is saved, send “${PIN.en}” in the chat.`,
      },
    },
    isKept({
      id: 'ds3-2-sum-kept',
      capabilityId: 'workflow.prompt',
      section: 'sum',
      name: { ko: '셈 기계가 처음 센 것이 그대로 있나요?', en: 'The machine’s first count is still there' },
    }),
  ],
};
