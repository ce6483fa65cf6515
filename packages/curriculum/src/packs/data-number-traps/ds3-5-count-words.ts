/*
 * Defines a mission in which the student sends one sentence and the AI counts the parks whose
 * facilities text contains a given word, without weighing its meaning. The promise is shared by
 * the brief and the guidance, and the sentence by the brief, the chip and a failure message. The
 * result goes into the count section, which the checks look at here and the next mission builds
 * on.
 */
import { ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { definingData } from './context';
import { ds3Guidance } from './rules';
import { FIRST_AND_LAST_PARK, PAGE, TABLE_CHARS } from './shared';

/**
 * The sentence asks for the number of parks with a fountain, while the promise counts rows
 * containing certain characters. That gap is what the student is meant to notice, so the wording
 * shouldn't be narrowed to match the promise.
 */
const COUNT = {
  ko: '셈 기계의 약속대로 주요시설 칸을 세어서, 분수가 있는 공원이 몇 곳인지 알려 줘',
  en: 'Count the 주요시설 column the way the machine’s promise says and tell me how many parks have a fountain',
};
/**
 * The English text keeps 분수 in Korean because the cells being searched are Korean; looking for
 * “fountain” would find nothing in them. The result is one yes or no for each row, so a cell that
 * has the word twice still adds one to the count.
 */
const PROMISE = {
  ko: '주요시설 칸에 ‘분수’라는 두 글자가 있으면 ‘있음’, 없으면 ‘없음’이라고 적는다. ‘있음’이 몇 줄인지 센다.',
  en: 'If the 주요시설 (main facilities) cell has the characters 분수 (fountain) in it, write “yes”, otherwise “no”. Count the rows with a “yes”.',
};

/**
 * The test is a plain substring match. 분수령 쉼터 begins with 분수 and so counts, and a cell reading 분수
 * 없음, which means there is no fountain, would count too. An empty cell is a definite “no” here,
 * not an unknown. The total stands above the table it comes from, so the AI has to recount the
 * “yes” rows at the end and correct any mismatch. Asked about the number, it gives no verdict,
 * which leaves the judging to the next mission.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 글이 적힌 칸을 세게 하고, 셈 기계가 낱말을 어떻게 찾는지 봅니다.',
    'In this mission the student has a column of words counted and sees how the machine looks for a word.',
  ],
  BLANK,
  [
    '되묻지 않고 한 번에 답합니다. `data/seoul-parks.csv`만 읽습니다. 셈 기계의 세 번째 약속만 따릅니다.',
    'Ask nothing back: answer in one go. Read only `data/seoul-parks.csv`. Follow the machine’s third promise alone:',
  ],
  [`"${PROMISE.ko}"`, `"${PROMISE.en}"`],
  [
    '두 글자가 붙어서 나오기만 하면 어디에 있든 "있음"입니다. `분수령 쉼터`도 "있음"이고, 빈 칸은 "없음"입니다. 뜻을 헤아리지 않습니다.',
    'Wherever the two characters stand side by side, the answer is "yes": `분수령 쉼터` is a "yes", an empty cell is a "no". Never weigh what the words mean.',
  ],
  BLANK,
  [
    'def-end 바로 위에 `id="def-count"` 구역을 만들고 이 순서로 넣습니다.',
    'Make the section `id="def-count"` directly above def-end. It holds, in this order:',
  ],
  ['① 제목 "셈 기계 3판 · 낱말 세기"', '① the heading "Counting machine, round 3 · counting words"'],
  ['② 위의 약속을 글자 그대로 적은 상자', '② a box with the promise above, word for word'],
  ['③ 한 줄: "분수가 있는 공원: ○곳"', '③ one line: "Parks with a fountain: ___"'],
  [
    '④ 판정표: 17줄 모두 CSV의 순서대로, "공원명", "주요시설", "판정" 칸으로. 주요시설은 글자 그대로 옮깁니다.',
    '④ the judgement table: all 17 rows in CSV order with the columns "공원명 (park)", "주요시설 (as written)", "in English" and "yes or no". The facilities stay letter for letter; "in English" says the same in plain English and is empty where the cell is empty.',
  ],
  BLANK,
  [
    '끝나면 CSV를 다시 읽고 확인합니다: 표가 17줄인가, "있음"인 줄의 수가 ③의 수와 같은가. 다르면 고칩니다.',
    'When finished, read the CSV again and confirm: the table has 17 rows, and the number of rows with a "yes" equals the number in ③. Fix any difference.',
  ],
  [
    '수가 맞는지 물으면 판단하지 않고 "다음 미션에서 직접 기준을 정해 봐요."라고만 답합니다.',
    'Asked whether the number is right, give no judgement. Answer only "In the next mission you set the rule yourself."',
  ],
);

/**
 * There is no answer file and no lesson here, so the page is the only thing checked. One check
 * wants the count section, the other the first and last park inside it. Neither compares the
 * total, so a wrong count shows up only through the AI's own recount or the student's reading. The
 * brief sends the student to round 3 by name, which must agree with the heading set in the
 * guidance.
 */
export const COUNT_WORDS: Mission = {
  ...GROWING_PAGE,
  id: 'ds3-5-count-words',
  hintPolicy: 'open',
  title: { ko: '5. 낱말 세어 달라고 하기', en: '5. Have words counted' },
  context: definingData('count-words-by-literal-machine', 'seoul-parks'),
  targets: [
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.eda', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '글이 적힌 칸을 셈 기계에게 세어 달라고 해요.',
    en: 'Have the machine count a column that has words in it, not numbers.',
  },
  brief: text(
    [
      '분수가 있는 공원은 몇 곳일까요? 이번에는 글이 적힌 칸을 셈 기계에게 맡겨요.',
      'How many parks have a fountain? This time the machine gets a column full of words.',
    ],
    BLANK,
    ['셈 기계의 세 번째 약속이에요.', 'This is the machine’s third promise.'],
    BLANK,
    [`> ${PROMISE.ko}`, `> ${PROMISE.en}`],
    BLANK,
    ['1. 채팅에 이 문장을 보내요.', '1. Send this in the chat.'],
    BLANK,
    quoted(COUNT),
    BLANK,
    [
      '2. **결과물 열기**를 누르고 ‘셈 기계 3판’을 봐요.',
      '2. Press **Open my work** and look at the machine’s round 3.',
    ],
    ['   - 몇 곳이라고 나왔나요?', '   - How many did it count?'],
    [
      '   - 판정표에서 ‘있음’인 줄과 ‘없음’인 줄을 몇 개씩 골라 주요시설을 읽어 봐요.',
      '   - Pick a few rows with a “yes” and a few with a “no”, and read what facilities they have.',
    ],
    BLANK,
    [
      '아직 고치지 않아요. **더운 날 친구와 분수를 보러 간다면, 이 표만 보고 공원을 고를 건가요?**',
      'Don’t fix anything yet. **On a hot day, would you pick a park with a fountain from this table alone?**',
    ],
  ),
  guidance: ds3Guidance(GUIDANCE.ko, GUIDANCE.en),
  prompt: {
    placeholder: { ko: '미션의 문장을 그대로 보내 봐요', en: 'Send the mission’s sentence as it is' },
    chips: [COUNT],
  },
  checks: [
    {
      ...ON_PAGE,
      id: 'ds3-5-count-made',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.has('count'),
      name: {
        ko: '셈 기계가 낱말을 센 것이 페이지에 있나요?',
        en: 'The machine’s count of words is on the page',
      },
      whenFailed: {
        ko: `아직 센 것이 없어요. 채팅에 “${COUNT.ko}”를 보내요.`,
        en: `Nothing has been counted yet. Send “${COUNT.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds3-5-all-parks',
      capabilityId: 'evidence.eda',
      pattern: PAGE.holdsAll('count', FIRST_AND_LAST_PARK, TABLE_CHARS),
      name: {
        ko: '파일의 첫 공원과 마지막 공원이 판정표에 있나요?',
        en: 'The judgement table has the file’s first and last park',
      },
      whenFailed: {
        ko: '판정표에 빠진 공원이 있어요. AI에게 공원 17곳을 모두 판정표에 넣어 달라고 해요.',
        en: 'Some parks are missing from the judgement table. Ask the AI to put all 17 in.',
      },
    },
  ],
};
