/*
 * Defines a mission in which the student sends one ready-made sentence and the AI builds two page
 * sections: the park table, and the same parks sorted by a literal reading of their areas. The
 * sentence and the sorting promise are each written once as a Korean and English pair, then reused
 * in the student's brief, the AI's guidance or the messages for failed checks. The guidance says
 * which section ids and cell texts the page must have, and the checks look for them there, so the
 * two have to change together. The resulting order stays uncorrected, because the next mission has
 * the student examine it.
 */
import { ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { definingData } from './context';
import { ds3Guidance } from './rules';
import { FIRST_AND_LAST_PARK, ODD_AREAS, PAGE, TABLE_CHARS } from './shared';

/**
 * The brief quotes this sentence, the prompt offers it as a chip and two failure messages repeat
 * it, so one edit here reaches all four places. It asks for the table and the line-up at once,
 * which is why a missing parks section and a missing area section both send the student back to
 * the same words. It mentions no section ids or columns. Those come from the guidance, so a
 * reworded sentence must still ask plainly for both parts.
 */
const LINE_UP = {
  ko: '공원 표를 페이지에 올리고, 셈 기계의 약속대로 넓은 공원부터 줄 세워 줘',
  en: 'Put the park table on the page and line the parks up the way the machine’s promise says, biggest first',
};
/**
 * A cell without digits reads 0 instead of being skipped, so its park still gets a place, behind
 * those with larger numbers, and the line-up keeps its 17 rows. The brief and the guidance both
 * insert this text, and the guidance wants it word for word on the page, so the student judges the
 * result by the same rule the AI followed. It has to be declared before GUIDANCE, whose template
 * strings read it while the module loads.
 */
const PROMISE = {
  ko: '면적 칸에서 숫자 0~9만 남기고 이어서 한 수로 읽는다. 숫자가 없으면 0으로 읽는다. 읽은 수가 큰 공원부터 줄 세운다.',
  en: 'In each 면적 (area) cell, keep only the digits 0–9 and read them as one number. If there are none, read 0. Line the parks up from the largest number down.',
};

/**
 * The two sample values fix how literal the reading is. In the first, 24300 and 1200 are joined to
 * 243001200; in the second, dropping the point turns the two decimals into ordinary digits, so
 * 41750.00 becomes 4175000, a hundred times too large. The first park therefore stands ahead of
 * the second, although 24,300 is less than 41,750. The sign ㎡ is a single symbol and adds no
 * digit, whereas m2 would add a 2. Equal numbers keep the CSV order, so the line-up has just one
 * correct result.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 줄 세우기를 맡기고, 셈 기계가 칸의 글자를 어떻게 수로 읽는지 봅니다.',
    'In this mission the student has parks lined up and sees how the machine reads the text of a column as numbers.',
  ],
  BLANK,
  [
    '되묻지 않고 한 번에 답합니다. `data/seoul-parks.csv`만 읽습니다. 값을 감싼 큰따옴표는 값이 아닙니다. 셈 기계의 두 번째 약속만 따릅니다.',
    'Ask nothing back: answer in one go. Read only `data/seoul-parks.csv`. The double quotes around each value are not part of it. Follow the machine’s second promise alone:',
  ],
  [`"${PROMISE.ko}"`, `"${PROMISE.en}"`],
  [
    '쉼표, 점, 글자, 기호를 모두 버리고 남은 숫자를 적힌 차례대로 잇습니다. `24,300㎡ (연못 1,200㎡ 포함)`은 243,001,200, `41,750.00㎡`는 4,175,000으로 읽습니다. 뜻을 헤아려 고쳐 읽지 않습니다.',
    'Drop every comma, point, letter and symbol and join the digits that are left in the order in which they stand: `24,300㎡ (연못 1,200㎡ 포함)` reads 243,001,200 and `41,750.00㎡` reads 4,175,000. Never read a value by what it means.',
  ],
  BLANK,
  [
    'def-end 바로 위에 구역 두 개를 이 순서로 만듭니다.',
    'Make two sections directly above def-end, in this order:',
  ],
  [
    '① `id="def-parks"`: 제목 "공원 표", CSV 17줄과 여섯 칸을 모두 파일의 순서대로 글자 그대로 옮긴 표, 출처 한 줄 "연습용으로 지어낸 데이터. 원래 데이터: 서울특별시가 공개하는 공원 목록". 링크는 걸지 않습니다.',
    '① `id="def-parks"`: the heading "Park table"; a table of all 17 rows and six columns of the CSV in file order, letter for letter, each column name with an English gloss in brackets; the source line "Made-up practice data, standing in for: the Seoul Metropolitan Government’s public list of parks", without a link',
  ],
  [
    '② `id="def-area"`: 제목 "셈 기계 2판 · 넓은 공원부터", 위의 약속을 글자 그대로 적은 상자, 작업 표. 작업 표의 칸은 "차례", "공원명", "면적 (원래 값)", "기계가 읽은 수"이고, 읽은 수가 큰 공원부터 17줄을 모두 넣습니다. 수가 같으면 CSV의 순서를 따릅니다.',
    '② `id="def-area"`: the heading "Counting machine, round 2 · biggest first"; a box with the promise above, word for word; the working table with the columns "place", "공원명 (park)", "면적 (as written)", "in English" and "as the machine read it", all 17 rows, the largest number read first. "in English" translates the Korean words of the value and corrects nothing. Equal numbers keep the order of the CSV.',
  ],
  BLANK,
  [
    '끝나면 CSV를 다시 읽고 확인합니다: 두 표가 17줄씩인가, `면적`의 글자가 두 표에서 모두 CSV와 같은가, 읽은 수가 약속대로인가. 다르면 고칩니다.',
    'When finished, read the CSV again and confirm: both tables have 17 rows, the text of `면적` equals the CSV in both, and each number is read as the promise says. Fix any difference.',
  ],
  [
    '순서가 맞는지, 왜 이런 순서인지 물으면 판단하지 않고 "다음 미션에서 한 줄씩 읽어 봐요."라고만 답합니다.',
    'Asked whether the order is right or why it came out this way, give no judgement. Answer only "The next mission reads it row by row."',
  ],
);

/**
 * GROWING_PAGE is spread first so that the fields below it win, and ON_PAGE does the same inside
 * each check. The checks run from coarse to fine: a section exists, then it holds certain texts.
 * The odd areas are looked for in both sections, since a tidied value in either would hide what
 * the next mission asks the student to find. The check for completeness names just the first and
 * last park; the rows between rest on the guidance, which has the AI count 17 rows again.
 */
export const LINE_UP_AREAS: Mission = {
  ...GROWING_PAGE,
  id: 'ds3-3-line-up-areas',
  hintPolicy: 'open',
  title: { ko: '3. 넓은 공원부터 줄 세우기', en: '3. Line parks up by size' },
  context: definingData('line-up-by-literal-machine', 'seoul-parks'),
  targets: [
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '공원 표를 올리고, 셈 기계에게 넓은 순서로 줄 세워 달라고 해요.',
    en: 'Put up a table of parks and have the machine line them up by size.',
  },
  brief: text(
    [
      '어느 공원이 제일 넓을까요? 이번에는 셈 기계에게 줄을 세워 달라고 해요.',
      'Which park is the biggest? This time, have the counting machine line them up.',
    ],
    BLANK,
    ['셈 기계의 두 번째 약속이에요.', 'This is the machine’s second promise.'],
    BLANK,
    [`> ${PROMISE.ko}`, `> ${PROMISE.en}`],
    BLANK,
    ['1. 채팅에 이 문장을 보내요.', '1. Send this in the chat.'],
    BLANK,
    quoted(LINE_UP),
    BLANK,
    [
      '2. **결과물 열기**를 눌러요. 공원 표가 먼저 나오고, 그 아래에 셈 기계가 세운 순서가 있어요.',
      '2. Press **Open my work**. First comes the park table, and below it the machine’s line-up.',
    ],
    ['   - 어느 공원이 맨 앞에 섰나요? 맨 뒤는요?', '   - Which park is at the front? Which is at the end?'],
    ['   - 셈 기계는 약속을 지켰나요?', '   - Did the machine keep its promise?'],
    BLANK,
    [
      '아직 고치지 않아요. 다음 미션에서 한 줄씩 읽어요. **제일 넓은 공원에서 운동회를 한다면, 맨 앞의 공원으로 갈 건가요?**',
      'Don’t fix anything yet. You’ll read it row by row in the next mission. **If sports day needs the biggest park, would you go to the one at the front?**',
    ],
    BLANK,
    ['## 어떤 데이터예요?', '## What data is this?'],
    BLANK,
    [
      '`data` 폴더의 `seoul-parks.csv`예요. 공원 17곳이 한 줄에 한 곳씩 있어요. 공원의 이름도 값도 연습용으로 지어냈어요.',
      'It’s `seoul-parks.csv` in the `data` folder: 17 parks, one per row. Their names and values are made up for practice.',
    ],
  ),
  guidance: ds3Guidance(GUIDANCE.ko, GUIDANCE.en),
  prompt: {
    placeholder: { ko: '미션의 문장을 그대로 보내 봐요', en: 'Send the mission’s sentence as it is' },
    chips: [LINE_UP],
  },
  checks: [
    {
      ...ON_PAGE,
      id: 'ds3-3-parks-made',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.has('parks'),
      name: { ko: '공원 표가 페이지에 있나요?', en: 'The park table is on the page' },
      whenFailed: {
        ko: `아직 공원 표가 없어요. 채팅에 “${LINE_UP.ko}”를 보내요.`,
        en: `There’s no park table yet. Send “${LINE_UP.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-3-all-parks',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll('parks', FIRST_AND_LAST_PARK, TABLE_CHARS),
      name: {
        ko: '파일의 첫 공원과 마지막 공원이 공원 표에 있나요?',
        en: 'The park table has the file’s first and last park',
      },
      whenFailed: {
        ko: '공원 표에 빠진 줄이 있어요. AI에게 공원 파일의 17줄을 한 줄도 빼지 말고 넣어 달라고 해요.',
        en: 'Some rows are missing from the park table. Ask the AI to put in all 17 rows of the park file.',
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-3-raw-kept',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll('parks', ODD_AREAS, TABLE_CHARS),
      name: {
        ko: '공원 표의 면적이 파일에 적힌 글자 그대로인가요?',
        en: 'The areas in the park table are written exactly as in the file',
      },
      whenFailed: {
        ko: '공원 표의 면적이 파일과 달라요. AI에게 면적 칸을 파일에 적힌 글자 그대로 옮겨 달라고 해요.',
        en: 'The areas in the park table differ from the file. Ask the AI to copy the 면적 column exactly as it’s written there.',
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-3-area-made',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.has('area'),
      name: { ko: '셈 기계가 세운 순서가 페이지에 있나요?', en: 'The machine’s line-up is on the page' },
      whenFailed: {
        ko: `아직 셈 기계가 세운 순서가 없어요. 채팅에 “${LINE_UP.ko}”를 보내요.`,
        en: `The parks aren’t lined up yet. Send “${LINE_UP.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-3-area-raw-kept',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll('area', ODD_AREAS, TABLE_CHARS),
      name: {
        ko: '셈 기계가 세운 순서에도 면적의 원래 값이 그대로 있나요?',
        en: 'The line-up shows each area as it’s written in the file',
      },
      whenFailed: {
        ko: '셈 기계가 세운 순서에 면적의 원래 값이 없거나 바뀌었어요. AI에게 원래 값 칸을 파일에 적힌 글자 그대로 넣어 달라고 해요.',
        en: 'The areas as written are missing from the line-up, or they’ve changed. Ask the AI for a column with the 면적 values exactly as in the file.',
      },
    },
  ],
};
