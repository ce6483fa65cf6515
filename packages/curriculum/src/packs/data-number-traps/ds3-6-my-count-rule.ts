/*
 * Defines a mission in which the student writes a counting rule into an answer file and the AI
 * applies it to the 17 parks, giving a table and three bars in a new notebook section. The answer
 * has to be saved before the chat sentence is sent, because the AI takes both the name of the new
 * column and the rule from it. Shared labels keep the brief, the answer box and the guidance
 * talking about the same lines. The literal count from the mission before stays on the page for
 * comparison and gains only a link.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { definingData } from './context';
import { ds3Guidance } from './rules';
import { isKept, LAST_PARK, PAGE, TABLE_CHARS } from './shared';

/**
 * The answer box and the check that it isn't empty share this constant, but the chat sentence, the
 * guidance and the label of the box spell the name out. All of them have to change together, or
 * the AI would be told to quote a file that doesn't exist.
 */
const FILE = 'count.md';
/**
 * It names three things, the new column, the table and the bars, and the check on the new column
 * looks for traces of all of them. Leaving the bars out of the wording would make that check
 * harder to pass, as the student sends this text as it is. The rule itself isn't repeated here;
 * the AI reads it from the saved file, so the same sentence still works after the student changes
 * the rule.
 */
const PIN = {
  ko: 'count.md의 기준으로 새 칸을 채우고, 함정 수첩 3쪽에 표와 막대로 보여 줘',
  en: 'Fill a new column using the rule in count.md, and show it as a table and bars on page 3 of the trap notebook',
};
/** Labels of lines in the answer box. The guidance refers to them. */
const NAME_LINE = { ko: '새 칸의 이름', en: 'Name of the new column' };
/**
 * The earlier count treats an empty cell as “no”. Here the student chooses between yes, no and
 * undecided, because an empty cell may mean that there is nothing or that nobody wrote it down. If
 * the line is left blank, the guidance falls back to “undecided”, so a silent rule never turns
 * into a “no”.
 */
const EMPTY_LINE = { ko: '주요시설이 빈 줄은', en: 'Rows where 주요시설 is empty' };

/**
 * Each row gets exactly one of three values, so the bars must add up to 17: with 8 yes and 6 no,
 * for instance, undecided has to be 3. A different sum means a row was lost or counted twice. The
 * “caught by” column copies the deciding text from the cell, which lets the student trace a result
 * back to the rule. The bars need the class count-bar on plain div elements, because a check
 * searches the page for that class; bars drawn as SVG would leave it nothing to find.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 무엇을 "있음"으로 칠지 기준을 정하고, 그 기준으로 새 칸을 채우게 합니다.',
    'In this mission the student sets a rule of their own for what counts as a "yes" and has a new column filled by it.',
  ],
  BLANK,
  [
    '기준은 학생이 정합니다. 어떤 줄이 애매한지, 어떤 낱말을 넣거나 뺄지 먼저 말하지 않습니다. 무엇이 틀렸냐고 물으면 "판정표의 어느 줄을 보고 있나요?"라고 되묻습니다. 학생이 이름을 댄 공원만 주요시설에 적힌 글자를 그대로 보여 줍니다. 공원에 지금 무엇이 있는지는 말하지 않습니다.',
    'The rule is the student’s. Never say first which rows are doubtful or which words to add or drop. Asked what went wrong, ask back "Which row of the judgement table are you looking at?" Show the text of 주요시설 (main facilities) only for a park that the student names, and never say what the park has today.',
  ],
  BLANK,
  [
    '함정 수첩 3쪽을 만들어 달라고 하면 def-end 바로 위에 `id="def-trap3"` 구역을 만들고 ①부터 ④까지만 넣은 다음 ⑤를 합니다.',
    'Asked for page 3 of the trap notebook, make the section `id="def-trap3"` directly above def-end with ① to ④ only, then do ⑤:',
  ],
  ['① 제목 "함정 수첩 3쪽"', '① the heading "Trap notebook, page 3"'],
  [
    '② `count.md` 전체를 한 글자도 바꾸지 않고 인용한 글',
    '② the whole of `count.md`, quoted without changing a character',
  ],
  [
    `③ 새 칸 표: 공원 17줄을 모두 CSV의 순서대로. 칸은 "공원명", "주요시설", \`count.md\`의 "${NAME_LINE.ko}" 줄에 적힌 이름, "걸린 낱말"입니다. 새 칸에는 "있음", "없음", "못 정함"만 적습니다. "걸린 낱말"에는 그 줄을 정하게 한 글자를 주요시설에서 그대로 옮기고, 없으면 비워 둡니다. 주요시설이 빈 줄은 "${EMPTY_LINE.ko}" 줄이 말하는 대로 적고, 말이 없으면 "못 정함"입니다. 기준이 말하지 않는 줄도 "못 정함"입니다.`,
    `③ the new-column table: all 17 parks in CSV order. Its columns are "공원명 (park)", "주요시설 (as written)", the name on the line "${NAME_LINE.en}" of \`count.md\`, and "caught by". The new column holds only "yes", "no" or "undecided". "caught by" repeats the piece of 주요시설 that decided the row, with an English gloss in brackets, and is empty where nothing did. Rows where 주요시설 is empty get what the line "${EMPTY_LINE.en}" says, or "undecided" when it says nothing. So do rows about which the rule says nothing.`,
  ],
  [
    '④ 막대그래프: "있음", "없음", "못 정함"이 몇 줄인지 막대 세 개로. 막대마다 `<div class="count-bar yes">`, `<div class="count-bar no">`, `<div class="count-bar open">`을 쓰고, 길이는 `<style>`에서 정하고, 이름과 수를 글자로 적습니다. 이 막대에는 SVG를 쓰지 않습니다.',
    '④ a bar chart with three bars: how many rows are "yes", "no" and "undecided". Each bar is a `<div class="count-bar yes">`, `<div class="count-bar no">` or `<div class="count-bar open">` whose width is set in the `<style>`, with its name and number as text. Use no SVG for these bars.',
  ],
  [
    '⑤ def-count의 제목 바로 밑에 "함정 3 찾음 →"과 "#def-trap3"으로 가는 링크 "함정 수첩 3쪽"을 한 줄로 넣습니다. def-count의 다른 곳은 건드리지 않습니다.',
    '⑤ directly under the heading of def-count goes the line "Trap 3 found →" with a link to "#def-trap3" that reads "Trap notebook, page 3". Touch nothing else inside def-count.',
  ],
  BLANK,
  [
    '막대 세 개의 수를 더하면 17인지 확인합니다. 기준이 좋은지 평하지 않습니다. `count.md`가 비어 있으면 아무것도 만들지 않고 먼저 답 칸을 채워 달라고 합니다.',
    'Confirm that the three numbers add up to 17. Do not comment on the rule. When `count.md` is empty, build nothing and ask for the box to be filled in first.',
  ],
);

/**
 * In the new-column check, the class pattern allows missing quotes and other classes before
 * count-bar, and wants a quote, a space or a closing bracket after it. So class="count-bar yes"
 * matches through the space, while class="count-bar-label" doesn't match. String.raw keeps the
 * backslash of \s; in an ordinary string it would turn into the letter s. The column heading is
 * accepted in Korean or English, as the page may be in either. Finding the last park shows that
 * the table reaches the end of the file. The brief asks for five lines, matching the five in the
 * placeholder.
 */
export const MY_COUNT_RULE: Mission = {
  ...GROWING_PAGE,
  id: 'ds3-6-my-count-rule',
  hintPolicy: 'guarded',
  title: { ko: '6. 내 기준으로 다시 세기', en: '6. Count by your own rule' },
  context: definingData('set-a-counting-test', 'seoul-parks'),
  targets: [
    { capabilityId: 'evidence.eda', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 2, weight: 'secondary', face: 'eval.analysis' },
  ],
  summary: {
    ko: '무엇을 ‘있음’으로 칠지 정하고, 공원 17곳의 새 칸을 채워요.',
    en: 'Decide what counts as a “yes” and fill a new column for all 17 parks.',
  },
  brief: text(
    [
      '이번에는 무엇을 ‘있음’으로 칠지 내가 정하고, 공원 17곳을 다시 세어 봐요.',
      'This time you decide what counts as a “yes”, and all 17 parks are counted again.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 ‘셈 기계 3판’의 판정표를 한 줄씩 읽어요. 나라면 어느 줄을 다르게 적을까요?',
      '1. Press **Open my work** and read the judgement table of round 3 row by row. Which rows would you have judged differently?',
    ],
    [
      '2. **수업 보기**를 눌러요. 간식 이름에서 찾을 낱말을 직접 정하고, 무엇이 걸리는지 봐요.',
      '2. Press **Open lesson**. Choose words to look for in the names of snacks and see what they catch.',
    ],
    [
      '3. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요.',
      '3. Write five lines in the answer box below and press **Save**.',
    ],
    [
      `   - **${NAME_LINE.ko}**: 무엇을 셀지. 분수여도 되고 다른 것이어도 돼요.`,
      `   - **${NAME_LINE.en}**: what you’re counting, fountains or anything else`,
    ],
    ['   - **있음으로 칠 것**', '   - **What counts as a yes**'],
    ['   - **있음으로 안 칠 것**', '   - **What doesn’t**'],
    [
      `   - **${EMPTY_LINE.ko}**: 있음, 없음, 못 정함 중에 무엇인지`,
      `   - **${EMPTY_LINE.en}**: yes, no or undecided`,
    ],
    [
      '   - **새 칸은 수치형일까, 범주형일까**: 왜 그런지도',
      '   - **Is the new column numeric or categorical**: and why',
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '5. 함정 수첩 3쪽에서 ‘걸린 낱말’을 봐요. 줄마다 무엇 때문에 그렇게 정했는지 나와 있어요.',
      '5. On page 3 of the notebook, look at “caught by”. It shows what decided each row.',
    ],
    BLANK,
    [
      '기준을 바꾸고 싶으면 답 칸을 고쳐 저장하고 같은 문장을 다시 보내요. **다른 사람이 내 기준으로 세어도 같은 수가 나올까요?**',
      'Want to change your rule? Edit your answer, save, and send the sentence again. **Would somebody else get the same number with your rule?**',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 새 칸의 이름: 우유가 든 간식', '> Name of the new column: snacks with milk'],
    [
      '> 있음으로 칠 것: ‘우유’, ‘치즈’, ‘요구르트’가 적혀 있으면',
      '> What counts as a yes: it says milk, cheese or yoghurt',
    ],
    ['> 있음으로 안 칠 것: ‘우유 빼고’', '> What doesn’t: “without milk”'],
    ['> 재료가 빈 줄은: 못 정함', '> Rows where the ingredients are empty: undecided'],
  ),
  guidance: ds3Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'def-text-to-kinds',
  answer: {
    file: FILE,
    label: { ko: '내가 정한 기준 (count.md)', en: 'My own rule (count.md)' },
    placeholder: text(
      [`${NAME_LINE.ko}:`, `${NAME_LINE.en}:`],
      ['있음으로 칠 것:', 'What counts as a yes:'],
      ['있음으로 안 칠 것:', 'What doesn’t:'],
      [`${EMPTY_LINE.ko}:`, `${EMPTY_LINE.en}:`],
      ['새 칸은 수치형일까, 범주형일까:', 'Is the new column numeric or categorical:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '기준을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your rule in the answer box, then ask here',
    },
    chips: [PIN],
  },
  checks: [
    isAnswered({
      id: 'ds3-6-count-not-empty',
      capabilityId: 'evidence.eda',
      file: FILE,
      name: { ko: '내 기준을 적었나요?', en: 'Your own rule is written down' },
      whatToWrite: {
        ko: '답 칸에 무엇을 세고 무엇을 ‘있음’으로 칠지 적고 저장을 눌러요.',
        en: 'In the answer box, write what you’re counting and what counts as a “yes”. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds3-6-trap3-pinned',
      capabilityId: 'evaluation',
      pattern: PAGE.has('trap3'),
      name: { ko: '함정 수첩 3쪽이 페이지에 있나요?', en: 'Page 3 of the trap notebook is on the page' },
      whenFailed: {
        ko: `아직 3쪽이 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `There’s no page 3 yet. Once your answer is saved, send “${PIN.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-6-new-column',
      capabilityId: 'evidence.eda',
      pattern: PAGE.holdsAll(
        'trap3',
        ['(?:걸린 낱말|[Cc]aught by)', String.raw`class=["']?(?:[^"'>]*\s)?count-bar["'\s>]`, LAST_PARK],
        TABLE_CHARS,
      ),
      name: {
        ko: '3쪽에 마지막 공원까지 채운 새 칸 표와 막대가 있나요?',
        en: 'Page 3 has bars and the new column, down to the last park',
      },
      whenFailed: {
        ko: '3쪽에 ‘걸린 낱말’ 칸이 있는 표나 막대가 없거나, 표가 마지막 공원까지 가지 않았어요. AI에게 17줄을 모두 채우고 막대도 count-bar로 그려 달라고 해요.',
        en: 'The bars or the table with the column “caught by” are missing from page 3, or the table stops before the last park. Ask the AI to fill all 17 rows and to draw the bars as count-bar.',
      },
    },
    isKept({
      id: 'ds3-6-count-kept',
      capabilityId: 'workflow.prompt',
      section: 'count',
      name: {
        ko: '셈 기계가 낱말을 센 것이 그대로 있나요?',
        en: 'The machine’s count of words is still there',
      },
    }),
  ],
};
