import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Check, Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { definingData } from './context';
import { ds3Guidance } from './rules';
import { PAGE, TABLE_CHARS } from './shared';

const FILE = 'manual.md';
const PIN = {
  ko: 'manual.md로 공원 표의 칸 설명서를 만들고, 설명서대로 셈 기계를 다시 돌려 줘',
  en: 'Make the park table’s column guide from manual.md, then run the counting machine again the way it says',
};
/** Labels of lines in the answer box. The guidance refers to them. */
const ADD_LINE = { ko: '더할 칸', en: 'Columns to add up' };
const COUNT_LINE = { ko: '종류를 셀 칸', en: 'Columns to count by kind' };

const GUIDANCE = text(
  [
    '이 미션에서 학생은 함정 수첩에 모은 것으로 공원 표의 칸 설명서(메타데이터)를 쓰고, 그 설명서만으로 셈 기계를 다시 돌립니다.',
    'In this mission the student turns the trap notebook into a column guide (metadata) for the park table and has the machine run again by that guide alone.',
  ],
  BLANK,
  [
    '칸마다 무엇을 적었는지, 무엇을 더하고 셀지, 어떤 약속을 둘지는 학생이 정합니다. `manual.md`를 대신 쓰거나 다듬지 않고, 빠진 칸을 채우지 않습니다. 무엇을 써야 하냐고 물으면 페이지의 함정 수첩을 가리키고, 어느 칸부터 쓸지 되묻습니다. 누가 모은 표인지 물으면 `data/README.md`의 문장만 그대로 보여 줍니다.',
    'What each column holds, what to add up or count, and which promises to make are for the student to decide. Neither write nor polish `manual.md`, and fill in no column that is missing from it. Asked what to write, point to the trap notebook on the page and ask back which column to start with. Asked who collected the table, show only the sentences of `data/README.md`.',
  ],
  BLANK,
  [
    '칸 설명서를 만들어 달라고 하면 def-end 바로 위에 `id="def-manual"` 구역을 만들고 이 순서로 넣습니다.',
    'Asked for the column guide, make the section `id="def-manual"` directly above def-end. It holds, in this order:',
  ],
  ['① 제목 "공원 표의 칸 설명서"', '① the heading "Column guide to the park table"'],
  [
    '② `manual.md` 전체를 한 글자도 바꾸지 않고 인용한 글',
    '② the whole of `manual.md`, quoted without changing a character',
  ],
  [
    `③ 설명서 표: \`data/seoul-parks.csv\`의 여섯 칸을 CSV의 순서대로 한 줄에 하나씩. 첫 칸은 \`<td>연번</td>\`처럼 칸 이름으로 시작합니다. 둘째 칸 "내가 쓴 말"에는 \`manual.md\`에서 그 칸을 말한 부분을 그대로 옮깁니다. 셋째 칸 "셈 기계가 할 일"은 "${ADD_LINE.ko}" 줄에 있으면 "더하기", "${COUNT_LINE.ko}" 줄에 있으면 "종류 세기"입니다. 학생이 쓰지 않은 곳에는 "아직 안 적음"이라고 적습니다.`,
    `③ the guide table: the six columns of \`data/seoul-parks.csv\`, one a row, in CSV order. The first cell begins with the column name, as in \`<td>연번 (number)</td>\`. The second, "my words", repeats what \`manual.md\` says of that column, unchanged. The third, "the machine’s job", is "add up" when the line "${ADD_LINE.en}" names the column and "count by kind" when the line "${COUNT_LINE.en}" does. Where the student wrote nothing it says "not written yet".`,
  ],
  [
    '④ 제목이 "셈 기계 마지막 판"인 표: 할 일이 있는 칸마다 한 줄씩, 칸 이름과 결과를 적습니다.',
    '④ a table titled "Counting machine, last round": one row for each column that has a job, with its name and the result.',
  ],
  [
    '- 더하기: 숫자 0~9로만 적힌 값을 더합니다. `면적`은 약속 점검표의 "고친 값"이 있으면 그 값을, "맞음"인 줄은 원래 값의 수를 더합니다. 나머지 줄은 빼고, 결과 옆에 "더하지 않은 줄: n개"라고 적습니다.',
    '- add up: add the values that are written with the digits 0–9 only. For `면적`, take the "fixed value" of the promise check table where there is one, and the number in the value as written where the tag is "fits". Leave out the other rows and write beside the result "rows not added: n".',
  ],
  [
    '- 종류 세기: 서로 다른 값마다 몇 줄인지 모두 적습니다. 빈 칸은 "빈 칸"으로 셉니다. `주요시설`은 함정 수첩 3쪽의 새 칸을 셉니다.',
    '- count by kind: list every different value with its number of rows. Empty cells count as "empty". For `주요시설`, count the new column on page 3 of the trap notebook.',
  ],
  BLANK,
  [
    '더하라고 한 칸이 더할 만한지 말하지 않고, 쓰인 대로 더합니다. 끝나면 결과마다 한 번 더 세어 확인합니다. `manual.md`가 비어 있으면 아무것도 만들지 않고 먼저 답 칸을 채워 달라고 합니다.',
    'Never say whether a column is worth adding: do what is written. When done, count each result a second time. When `manual.md` is empty, build nothing and ask for the box to be filled in first.',
  ],
);

/** Checks that the guide lists the columns. Their names are in table cells, so a tag comes right before each name. */
function hasColumns(id: string, columns: readonly string[]): Check {
  const names = columns.join(', ');
  return {
    ...ON_PAGE,
    id,
    capabilityId: 'evidence.literacy',
    pattern: PAGE.holdsAll(
      'manual',
      columns.map((column) => `>${column}`),
      TABLE_CHARS,
    ),
    name: { ko: `칸 설명서에 ${names} 칸이 있나요?`, en: `The guide lists the columns ${names}` },
    whenFailed: {
      ko: `칸 설명서에 빠진 칸이 있어요. AI에게 ${names} 칸을 설명서 표에 한 줄씩 넣어 달라고 해요.`,
      en: `The guide leaves out a column. Ask the AI to give ${names} a row each in the guide table.`,
    },
  };
}

export const COLUMN_MANUAL: Mission = {
  ...GROWING_PAGE,
  id: 'ds3-7-column-manual',
  hintPolicy: 'guarded',
  title: { ko: '7. 칸 설명서 만들기', en: '7. Write the column guide' },
  context: definingData('write-a-column-guide', 'seoul-parks'),
  targets: [
    { capabilityId: 'evidence.literacy', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'workflow.context', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '함정 수첩을 공원 표의 칸 설명서로 모으고, 셈 기계를 다시 돌려요.',
    en: 'Gather your notebook into a guide to the park table, then run the machine again.',
  },
  brief: text(
    [
      '함정 수첩에 모은 것을 공원 표의 설명서로 써요. 그리고 셈 기계를 한 번 더 돌려요.',
      'Turn what’s in your trap notebook into a guide to the park table. Then the machine gets one more run.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 설명서 없이 온 표가 있어요. 숫자가 무슨 뜻일까요?',
      '1. Press **Open lesson**. There’s a table that came without a guide. What could its numbers mean?',
    ],
    [
      '2. **결과물 열기**를 누르고 함정 수첩 1, 2, 3쪽을 다시 읽어요.',
      '2. Press **Open my work** and reread pages 1, 2 and 3 of your trap notebook.',
    ],
    [
      '3. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요. 칸 이름은 표에 있는 대로 써요: `연번`, `공원명`, `면적`, `개원일`, `주요시설`, `지역`.',
      '3. Write five lines in the answer box below and press **Save**. Use the column names as they are: `연번` (number), `공원명` (park), `면적` (area), `개원일` (opened), `주요시설` (facilities), `지역` (district).',
    ],
    ['   - **칸의 뜻**: 칸마다 무엇을 적었는지', '   - **What the columns mean**: each of the six'],
    [`   - **${ADD_LINE.ko}**`, `   - **${ADD_LINE.en}**`],
    [`   - **${COUNT_LINE.ko}**`, `   - **${COUNT_LINE.en}**`],
    [
      '   - **값을 적는 약속**: 수첩에서 가져와도 돼요.',
      '   - **Promises for the values**: take them from your notebook if you like',
    ],
    [
      '   - **누가 모은 표인지**: `data` 폴더의 `README.md`에 있어요.',
      '   - **Who collected the table**: it’s in `README.md` in the `data` folder',
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '5. 설명서 표에 ‘아직 안 적음’이 있으면, 답 칸에 더 적어 저장하고 같은 문장을 다시 보내요.',
      '5. Does the guide say “not written yet” anywhere? Add to your answer, save, and send the sentence again.',
    ],
    BLANK,
    [
      '**이 표를 처음 보는 사람이 설명서만 읽고 셈 기계를 돌릴 수 있을까요?**',
      '**Could somebody who has never seen this table run the machine with your guide alone?**',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 칸의 뜻: ‘화분’은 화분의 이름, ‘물’은 하루에 준 물(컵)',
      '> What the columns mean: “pot” is the name of the pot, “water” the cups it got that day',
    ],
    ['> 더할 칸: 물', '> Columns to add up: water'],
    ['> 종류를 셀 칸: 화분', '> Columns to count by kind: pot'],
    [
      '> 값을 적는 약속: 물은 컵으로 센 수만',
      '> Promises for the values: water is a number of cups, nothing else',
    ],
    ['> 누가 모은 표인지: 우리 모둠이 직접', '> Who collected the table: our group did'],
    BLANK,
    ['## 설명서에도 이름이 있어요', '## The guide has a name too'],
    BLANK,
    [
      '데이터를 설명하는 데이터를 **메타데이터**라고 해요. 내가 직접 모은 자료는 **1차 자료**, 남이 모은 것을 가져다 쓰면 **2차 자료**예요.',
      'Data that explains data is called **metadata**. What you collect yourself is **primary data**. What somebody else collected and you use is **secondary data**.',
    ],
  ),
  guidance: ds3Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'def-column-manual',
  answer: {
    file: FILE,
    label: { ko: '공원 표의 칸 설명서 (manual.md)', en: 'My guide to the park table (manual.md)' },
    placeholder: text(
      ['칸의 뜻:', 'What the columns mean:'],
      [`${ADD_LINE.ko}:`, `${ADD_LINE.en}:`],
      [`${COUNT_LINE.ko}:`, `${COUNT_LINE.en}:`],
      ['값을 적는 약속:', 'Promises for the values:'],
      ['누가 모은 표인지:', 'Who collected the table:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '설명서를 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your guide in the answer box, then ask here',
    },
    chips: [PIN],
  },
  checks: [
    isAnswered({
      id: 'ds3-7-manual-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '칸 설명서에 쓸 말을 적었나요?', en: 'The text for the column guide is written' },
      whatToWrite: {
        ko: '답 칸에 칸마다 무엇을 적었는지, 무엇을 더하고 셀지 적고 저장을 눌러요.',
        en: 'In the answer box, write what the columns mean and which to add up or count. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds3-7-manual-made',
      capabilityId: 'workflow.context',
      pattern: PAGE.has('manual'),
      name: { ko: '칸 설명서가 페이지에 있나요?', en: 'The column guide is on the page' },
      whenFailed: {
        ko: `아직 칸 설명서가 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `There’s no column guide yet. Once your answer is saved, send “${PIN.en}” in the chat.`,
      },
    },
    hasColumns('ds3-7-manual-cols-a', ['연번', '공원명', '면적']),
    hasColumns('ds3-7-manual-cols-b', ['개원일', '주요시설', '지역']),
  ],
};
