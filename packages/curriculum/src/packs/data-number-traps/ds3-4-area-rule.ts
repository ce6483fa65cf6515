/*
 * Defines a mission in which the student reads the sorted parks, writes a promise for the area
 * column into an answer file, and has the AI tag the 17 parks against it. Control passes from the
 * saved answer to the chat sentence and then to a new notebook section, so the answer must exist
 * before the sentence is sent. The labels of the answer lines tie the parts together: the brief
 * explains them, the answer box prints them and the guidance tells the AI which line to apply. The
 * section with the line-up from the mission before must still be on the page, since it receives a
 * link.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { definingData } from './context';
import { ds3Guidance } from './rules';
import { isKept, ODD_AREAS, PAGE, TABLE_CHARS } from './shared';

/**
 * The answer box saves under this name and the first check reads the same constant, so those two
 * can't disagree. The name is also typed out in PIN, in the guidance and in the label of the
 * answer box. Renaming it here alone would leave the chat sentence and the AI pointing at a file
 * that the student never saves.
 */
const FILE = 'area.md';
/**
 * This works only after the answer has been saved: with an empty file the guidance has the AI
 * build nothing and ask for the box to be filled in. The failure message for the missing page
 * therefore mentions saving first and then repeats this sentence. Sending it again after an edit
 * is the intended way to try another promise, so it has to make sense on a page that already has
 * the section.
 */
const PIN = {
  ko: 'area.md로 함정 수첩 2쪽을 만들고, 공원마다 내 약속을 지켰는지 표시해 줘',
  en: 'Make page 2 of the trap notebook from area.md, and tag each park to show whether it keeps my promise',
};
/** Labels of lines in the answer box. The guidance refers to them. */
const PROMISE_LINE = { ko: '면적 칸의 약속', en: 'The promise for the 면적 column' };
/**
 * What the student writes on this line decides whether the check table gets a further column. With
 * a method, a value that breaks the promise is rewritten in that column if the method covers it
 * and marked undecided if it doesn't, while a value that fits leaves the cell empty. With “leave
 * them” the column isn't made at all. The guidance finds the line by this label, so the
 * placeholder in the answer box has to print the same text.
 */
const FIX_LINE = { ko: '고친다면 그 방법', en: 'If fixing, how' };

/**
 * The AI holds back here: it shows a park's value only once the student has named that park,
 * because pointing out a row would make the discovery for them. Tagging uses the promise line
 * alone, so the rows that bother the student don't influence the tags. Corrections go beside the
 * written value and never over it. The last step adds one link line to def-area and forbids
 * sorting again, since a new order would remove the evidence that the notebook page refers to.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 작업 표를 한 줄씩 읽어 함정을 찾고, `면적` 칸에 어떤 값만 적을지 약속을 정합니다.',
    'In this mission the student reads the working table row by row, finds the trap and promises what may be written in the `면적` (area) column.',
  ],
  BLANK,
  [
    '어느 줄이 이상한지, 무엇을 약속할지, 값을 고칠지는 학생이 정합니다. 먼저 짚어 주지 않습니다. 무엇이 이상하냐고 물으면 "어느 공원의 줄을 보고 있나요?"라고 되묻습니다. 학생이 이름을 댄 공원만 `data/seoul-parks.csv`의 값과 셈 기계가 읽은 수를 그대로 보여 줍니다.',
    'Which rows are odd, what to promise and whether to fix a value are for the student to decide. Never point anything out first. Asked what is odd, ask back "Which park’s row are you looking at?" Show the value of `data/seoul-parks.csv` and the number that the machine read only for a park that the student names.',
  ],
  BLANK,
  [
    '함정 수첩 2쪽을 만들어 달라고 하면 def-end 바로 위에 `id="def-trap2"` 구역을 만들고 ①, ②, ③만 넣은 다음 ④를 합니다.',
    'Asked for page 2 of the trap notebook, make the section `id="def-trap2"` directly above def-end with ①, ② and ③ only, then do ④:',
  ],
  ['① 제목 "함정 수첩 2쪽"', '① the heading "Trap notebook, page 2"'],
  [
    '② `area.md` 전체를 한 글자도 바꾸지 않고 인용한 글',
    '② the whole of `area.md`, quoted without changing a character',
  ],
  [
    `③ 제목이 "약속 점검표"인 표: 공원 17줄을 CSV의 순서대로, "공원명", "면적 (원래 값)", "표시" 칸으로. \`area.md\`의 "${PROMISE_LINE.ko}" 줄 하나에만 대고 "맞음", "규칙 밖", "못 정함"을 붙입니다. 원래 값은 CSV의 글자 그대로 둡니다.`,
    `③ a table titled "Promise check table": the 17 parks in CSV order with the columns "공원명 (park)", "면적 (as written)" and "tag". Hold each value against the line "${PROMISE_LINE.en}" of \`area.md\` alone and tag it "fits", "breaks it" or "undecided". The values as written stay letter for letter.`,
  ],
  [
    `"${FIX_LINE.ko}" 줄에 방법이 있으면 표의 맨 뒤에 "고친 값" 칸을 더합니다. 그 방법으로 고칠 수 있는 값만 고쳐 적고, 방법이 말하지 않는 줄은 "못 정함", "맞음"인 줄은 빈 칸으로 둡니다. 방법이 없으면 이 칸을 만들지 않습니다.`,
    `When the line "${FIX_LINE.en}" gives a method, add a last column "fixed value". Fix only what the method can fix, write "undecided" where it says nothing, and leave the cell empty where the tag is "fits". Without a method there is no such column.`,
  ],
  [
    '④ def-area의 제목 바로 밑에 "함정 2 찾음 →"과 "#def-trap2"로 가는 링크 "함정 수첩 2쪽"을 한 줄로 넣습니다. def-area의 다른 곳은 건드리지 않고, 줄을 다시 세우지 않습니다.',
    '④ directly under the heading of def-area goes the line "Trap 2 found →" with a link to "#def-trap2" that reads "Trap notebook, page 2". Touch nothing else inside def-area and do not line the parks up again.',
  ],
  BLANK,
  [
    '약속이 좋은지, 표시가 많은지 적은지 평하지 않습니다. `area.md`가 비어 있으면 아무것도 만들지 않고 먼저 답 칸을 채워 달라고 합니다. 원래 값을 고쳐 달라고 하면 "원래 값은 그대로 두고, 고친 값을 옆 칸에 적을게요."라고 답하고 그렇게 합니다.',
    'Do not comment on the promise or on how many values break it. When `area.md` is empty, build nothing and ask for the box to be filled in first. Asked to correct the values as written, answer "They stay as they are. I’ll write the fixed values in a column beside them." and do that.',
  ],
);

/**
 * The sample answer in the brief is about sunflower heights, where 1.2 m becomes 120 in a column
 * of cm, so it shows the form without giving away a park row. The brief asks for four lines and
 * the placeholder lists four; change them together. The checks follow the student's steps: answer
 * written, page 2 present, odd areas still as in the file, earlier line-up kept. The third looks
 * for the raw texts in trap2, so a table holding corrected values alone doesn't pass, even if the
 * corrections are right.
 */
export const AREA_RULE: Mission = {
  ...GROWING_PAGE,
  id: 'ds3-4-area-rule',
  hintPolicy: 'guarded',
  title: { ko: '4. 면적 칸의 약속 정하기', en: '4. A promise for the area column' },
  context: definingData('set-a-column-rule', 'seoul-parks'),
  targets: [
    { capabilityId: 'evidence.literacy', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 2, weight: 'secondary', face: 'eval.analysis' },
  ],
  summary: {
    ko: '셈 기계가 세운 순서를 한 줄씩 읽고, 면적 칸의 약속을 정해요.',
    en: 'Read the line-up row by row and set a promise for the 면적 (area) column.',
  },
  brief: text(
    [
      '셈 기계가 세운 순서를 한 줄씩 읽어요. 어디에서 함정에 걸렸을까요?',
      'Read the machine’s line-up row by row. Where did it walk into a trap?',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고, 공원마다 ‘원래 값’과 ‘기계가 읽은 수’를 비교해 봐요.',
      '1. Press **Open my work**. For each park, compare the area as written with what the machine read.',
    ],
    ['   - 두 값이 같은 넓이를 뜻하나요?', '   - Do both mean the same size?'],
    [
      '   - 기계가 약속을 어겼나요, 아니면 약속이 모자랐나요?',
      '   - Did the machine break its promise, or was something missing from the promise?',
    ],
    [
      '2. **수업 보기**를 눌러요. 약속을 하나씩 켜고, 어떤 값이 걸리는지 봐요.',
      '2. Press **Open lesson**. Switch promises on and see which values they catch.',
    ],
    [
      '3. 이 글 끝의 답 칸에 네 줄을 적고 **저장**을 눌러요.',
      '3. Write four lines in the answer box below and press **Save**.',
    ],
    ['   - **마음에 걸리는 줄**: 왜 그런지도', '   - **Rows that bother me**: and why'],
    [
      `   - **${PROMISE_LINE.ko}**: 앞으로 이 칸에는 무엇을 어떻게 적을지`,
      `   - **${PROMISE_LINE.en}**: what may be written in it from now on, and how`,
    ],
    [`   - **${FIX_LINE.ko}**: 고치지 않을 거면 ‘안 고침’`, `   - **${FIX_LINE.en}**: or “leave them”`],
    ['   - **표만 보고는 모르는 것**', '   - **What the table can’t tell you**'],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '5. 함정 수첩 2쪽에서 표시를 봐요. **규칙 밖**은 약속을 어긴 값, **못 정함**은 약속이 말해 주지 않은 값이에요.',
      '5. Look at the tags on page 2 of the notebook. **Breaks it** means a value goes against your promise, **undecided** that your promise doesn’t say.',
    ],
    BLANK,
    [
      '약속을 바꾸고 싶으면 답 칸을 고쳐 저장하고 같은 문장을 다시 보내요. **내 약속으로 17줄을 모두 정할 수 있나요?**',
      'Want to change your promise? Edit your answer, save, and send the sentence again. **Does your promise have an answer for all 17 rows?**',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 마음에 걸리는 줄: 해바라기. 제일 큰데 맨 뒤에 섰다.',
      '> Rows that bother me: the sunflower. It’s the tallest, but it came last.',
    ],
    [
      '> 키 칸의 약속: cm로 잰 수 하나만 적는다.',
      '> The promise for the height column: one number in cm, nothing else.',
    ],
    ['> 고친다면 그 방법: ‘1.2m’는 120으로 적는다.', '> If fixing, how: “1.2 m” becomes 120.'],
    ['> 표만 보고는 모르는 것: 언제 잰 키인지', '> What the table can’t tell you: when they were measured'],
    BLANK,
    ['## 원래 값은 지우지 않아요', '## The original values stay'],
    BLANK,
    [
      '값을 바로 고쳐 버리면 처음에 무엇이 적혀 있었는지 아무도 몰라요. 그래서 표시만 하고, 고친 값은 옆 칸에 따로 적어요.',
      'Overwrite a value, and nobody can tell any more what it said at first. So you only tag it. A fixed value goes in a column of its own.',
    ],
  ),
  guidance: ds3Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'def-column-rules',
  answer: {
    file: FILE,
    label: { ko: '면적 칸의 함정과 약속 (area.md)', en: 'The trap and my promise (area.md)' },
    placeholder: text(
      ['마음에 걸리는 줄:', 'Rows that bother me:'],
      [`${PROMISE_LINE.ko}:`, `${PROMISE_LINE.en}:`],
      [`${FIX_LINE.ko}:`, `${FIX_LINE.en}:`],
      ['표만 보고는 모르는 것:', 'What the table can’t tell you:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '약속을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your promise in the answer box, then ask here',
    },
    chips: [PIN],
  },
  checks: [
    isAnswered({
      id: 'ds3-4-area-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '면적 칸의 약속을 적었나요?', en: 'The promise for the area column is written' },
      whatToWrite: {
        ko: '답 칸에 마음에 걸리는 줄과 면적 칸의 약속을 적고 저장을 눌러요.',
        en: 'In the answer box, write which rows bother you and what you promise for the column. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds3-4-trap2-pinned',
      capabilityId: 'evaluation',
      pattern: PAGE.has('trap2'),
      name: { ko: '함정 수첩 2쪽이 페이지에 있나요?', en: 'Page 2 of the trap notebook is on the page' },
      whenFailed: {
        ko: `아직 2쪽이 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `There’s no page 2 yet. Once your answer is saved, send “${PIN.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-4-marked-not-fixed',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll('trap2', ODD_AREAS, TABLE_CHARS),
      name: {
        ko: '약속 점검표에 면적의 원래 값이 그대로 있나요?',
        en: 'The promise check table has the areas as they’re written in the file',
      },
      whenFailed: {
        ko: '약속 점검표의 원래 값이 없거나 바뀌었어요. AI에게 원래 값은 파일에 적힌 글자 그대로 두고 표시만 해 달라고 해요.',
        en: 'The areas as written are missing from the promise check table, or they’ve changed. Ask the AI to copy them exactly as in the file and only tag them.',
      },
    },
    isKept({
      id: 'ds3-4-area-kept',
      capabilityId: 'workflow.prompt',
      section: 'area',
      name: { ko: '셈 기계가 세운 순서가 그대로 있나요?', en: 'The machine’s line-up is still there' },
    }),
  ],
};
