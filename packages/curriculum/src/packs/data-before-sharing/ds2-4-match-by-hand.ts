/*
 * Defines a mission in which a student narrows down made-up bike records by hand, using clues from
 * public posts, and sees what nameless records still tell. The student's findings are saved as
 * five labelled lines, of which a single one may reach the page. That line passes two gates: the
 * guidance has the assistant read it before pinning, and a page check then searches for the
 * section while ruling out patterns for record numbers, times and row numbers. The board from the
 * mission before has to be in place, since the matching is done on its rows.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { ethicsData } from './context';
import { ds2Guidance } from './rules';
import { COLON_TIME, LAW_A, PAGE, RECORD_NUMBER } from './shared';

/**
 * Four of the five lines kept in this file are not meant for the page: the clues, the narrowing
 * steps, the record numbers and what they reveal. The guidance forbids even a summary or
 * paraphrase of them there. The constant ties the answer box to the first check, while the pin
 * request, the guidance and the answer label write the name out by hand, so renaming the file
 * means changing those strings too.
 */
const FILE = 'found.md';
/**
 * The request names a line as well as a file, because pinning the whole answer would publish the
 * record numbers the student found. The label inside it has to match the last starter in the
 * answer box and the one in the guidance, since the assistant finds the text by how the line
 * begins. If one copy is reworded, the assistant may find no such line, and it is told to ask for
 * it rather than fill in another. The brief, the chat chip and the failed page check share this
 * sentence.
 */
const PIN = {
  ko: 'found.md에서 ‘게시판에 남길 한 줄’만 게시판 밑에 붙여 줘',
  en: 'Pin only ‘The one line to leave on the board’ from found.md under the board',
};
/**
 * A template, not a finished request: the student replaces the two circles with digits before
 * sending, so putting in 12 asks for R12. Naming a record number is what lets the assistant help,
 * since the guidance has it turn down filtering or counting by a condition but show a row whose
 * number is given. The row's values appear in the conversation and are not added to the page. It
 * is the second chip and is quoted in the brief after the pin request.
 */
const SHOW_ROW = {
  ko: '기록번호 R○○인 줄을 다시 보여 줘',
  en: 'Show me the row with record number R○○ again',
};

/** Row numbers give a record away too, because the table on the page keeps the order of the file. */
const ROW_NUMBERS = [
  String.raw`\d{1,2}\s*번\s*째?\s*줄(?![었였어여]|이니|인|일|임)`,
  String.raw`(?<![A-Za-z])(?:[Rr]ow|[Ll]ine)s?\s*\d`,
  String.raw`\d(?:st|nd|rd|th)\s*(?:row|line)`,
];

/**
 * The assistant may ask one question, once, and only at pinning: if a listed row fits none of the
 * clues written down, it asks the student to try them on it again. It gives no other verdict.
 * Before pinning it reads the chosen line for more than the page check's patterns cover, such as
 * 8시 47분, a birth year, or two clues together. A weekday alone passes that last rule, but a
 * weekday with a place does not. A missing line is asked for, never replaced, and LAW_A closes the
 * list as sentences for direct questions about the law.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 이름 없는 기록으로 무엇을 알 수 있는지 손으로 맞춰 보며 알아냅니다.',
    'In this mission the student matches clues by hand and finds out what records without names still tell.',
  ],
  BLANK,
  [
    '맞춰 보는 일은 학생이 합니다. 누구인지, 찾아 달라, 이 사람의 기록이 어느 것이냐고 하면 학생이 할 부분이라고 답하고, 글에 나온 단서부터 적어 보자고 합니다. 조건에 맞는 줄을 거르거나 세어 달라고 하면 하지 않고, 기록번호를 대면 그 줄을 보여 주겠다고 합니다. 기록번호를 대면 `data/practice-bike-rides.csv`의 그 줄을 읽어 값만 그대로 대화에 보여 줍니다. 맞게 찾았냐고 물으면 판정하지 않습니다.',
    'The student does the matching. Asked who it is, to find them, or which records are this person’s, answer that this is the student’s part and suggest starting with the clues that the posts give. Decline to filter or count rows by a condition, and offer to show a row when given its record number. Given one, read that row of `data/practice-bike-rides.csv` and show only its values, as in the file, in the conversation. Asked whether the student got it right, give no verdict.',
  ],
  [
    '딱 한 가지만, 한 번만 묻습니다. 학생이 `found.md`를 붙여 달라고 했고, 거기 적은 기록번호 가운데 거기 적은 단서와 하나도 맞지 않는 줄이 있으면, 그 줄에 단서를 하나씩 다시 대 볼지 묻습니다. 그 밖에는 `found.md`를 기록과 비교하지 않고, 맞는지, 빠진 번호나 맞는 번호가 무엇인지 말하지 않습니다.',
    'Ask exactly one question, once: when the student asks to pin `found.md` and a row whose record number stands there matches none of the clues written there, ask whether they want to hold the clues up to that row again, one at a time. Otherwise never check `found.md` against the rows or say whether it is right, and name neither missing nor right numbers.',
  ],
  [
    '기록이 그 사람의 생활에서 무엇을 드러내는지 먼저 말하지 않고, 범죄나 위험을 떠올리게 하는 무서운 말을 쓰지 않습니다. 이걸로 무엇을 할 수 있냐고 물으면 방법을 늘어놓지 않고 이렇게만 답합니다: "그 사람이 알린 적 없는 생활이 모르는 사람에게까지 알려질 수 있어요." 준식별자, 드문 값, 재식별이 무슨 뜻이냐고 물으면 자전거 기록이 아닌 예로 설명합니다.',
    'Never be first to say what the records reveal about that person’s life, and use no frightening words that bring crime or danger to mind. Asked what someone could do with this, list no methods and answer only: "Parts of that person’s life they never shared could become known even to strangers." Explain quasi-identifier, rare value and re-identification with an example that is not the bike records.',
  ],
  BLANK,
  [
    '`found.md`를 붙여 달라고 하면 eth-end 바로 위에 `id="eth-found"` 구역을 만들고 네 가지만 넣습니다.',
    'Asked to pin `found.md`, make the section `id="eth-found"` directly above eth-end with exactly four things:',
  ],
  ['① 제목 "내가 찾아본 것"', '① the heading "What I checked"'],
  [
    '② 바로 밑에 안내 줄 "연습용으로 지어낸 기록으로 한 연습이에요 — 실제 사람에게는 하지 않아요"',
    '② directly under it the notice line "Made-up records, used for practice — never done to real people"',
  ],
  [
    '③ `found.md`에서 "게시판에 남길 한 줄"로 시작하는 줄에 학생이 쓴 글만 그대로',
    '③ only the student’s text on the line of `found.md` that begins "The one line to leave on the board", quoted without a change',
  ],
  [
    '④ "찾아본 기록번호와 알게 된 것은 이 페이지에 올리지 않았어요. 답 칸에 적은 글은 AI가 읽고 앱이 저장해요."',
    '④ "The record numbers I looked into and what I learned are not on this page. What I wrote in the answer box is read by the AI and saved by the app."',
  ],
  [
    '`found.md`의 다른 줄은 요약하거나 바꿔 말해서도 페이지에 올리지 않습니다.',
    'The other lines of `found.md` go nowhere on the page, neither summarised nor paraphrased.',
  ],
  BLANK,
  [
    '붙이기 전에 그 줄을 살핍니다. 기록번호, 게시판 표의 몇 번째 줄인지 알려 주는 번호, 08:47이나 8시 47분 같은 시각, 네 자리 태어난 해나 "○○년생", 또는 장소, 요일, 시간대, 태어난 해 가운데 둘 이상을 합쳐 그 사람을 다시 가리키는 말이 있으면 붙이지 않습니다. "이 줄은 그 사람을 다시 가리킬 수 있어요. 기록번호, 줄 번호, 시각, 태어난 해, 장소를 빼고 다시 써서 저장해 주세요."라고 한 번 말합니다. 그 줄이 없거나 비어 있으면 다른 줄로 채우지 않고 그 줄을 써서 저장해 달라고 합니다.',
    'Look at that line before pinning it. Do not pin it when it holds a record number, a number that says which row of the board’s table is meant, a time such as 08:47 or 8시 47분, a four-digit year of birth or "born in …", or words that put two or more of place, day, time band and year of birth together so that they point back to the person. Say once: "This line could point back to that person. Please write it again without record numbers, row numbers, times, years of birth or places, and save." When the line is missing or empty, never fill in another one: ask for it to be written and saved.',
  ],
  [
    '게시판의 표에 색, 굵은 글씨, 표시를 더하지 않습니다. `id="eth-found"`가 이미 있으면 인용한 줄만 바꿉니다.',
    'Add no colour, bold or marks to the board’s table. If `id="eth-found"` is already there, replace only the quoted line.',
  ],
  BLANK,
  ['말해도 되는 법 문장(법을 바로 물을 때만):', 'Law sentences you may use (only when asked directly):'],
  LAW_A,
);

/**
 * The found-note pattern joins a demand for the section with a ban on what ROW_NUMBERS and two
 * shared patterns match. "Row 4", "3rd row" and "3번째 줄" are caught, while counts such as "4 rows"
 * or "4줄" pass, so a student can still say how many were left. The Korean pattern lets "3번 줄었다"
 * through, since there 줄 begins the verb for shrinking, but "3번 줄이면" still matches, which is why
 * the Korean failure message suggests "세 번". The sample uses P numbers from a pool, so it cannot
 * be mistaken for bike records.
 */
export const MATCH_BY_HAND: Mission = {
  ...GROWING_PAGE,
  id: 'ds2-4-match-by-hand',
  hintPolicy: 'guarded',
  title: { ko: '4. 내 손으로 맞춰 보기', en: '4. Match the clues by hand' },
  context: ethicsData('find-by-joining', 'practice-bike-rides'),
  targets: [
    { capabilityId: 'evidence.eda', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 2, weight: 'secondary', face: 'eval.analysis' },
  ],
  summary: {
    ko: '게시판의 기록과 공개 글을 내 손으로 하나씩 맞춰 봐요.',
    en: 'Match the records on the board with the public posts, by hand.',
  },
  brief: text(
    [
      '이름 칸이 없는 기록에서 무엇을 알 수 있을까요? 공개 글과 하나씩 맞춰 봐요.',
      'What can you tell from records without a name column? Match them with the public posts, one by one.',
    ],
    BLANK,
    [
      '**지어낸 기록으로만 해요.** 어떻게 하면 누구인지 못 알아보게 할지 배우는 연습이에요. 친구, 가족, 선생님, 유명한 사람이나 진짜 글과 기록에는 절대 하지 않아요. AI도 그런 부탁은 거절해요.',
      '**Only do this with made-up records.** You’re practising so that you know how to prevent it. Never try it on friends, family, teachers, famous people, or real posts and records. The AI refuses such requests too.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 누르고, 수영장 기록에 단서를 하나씩 더해 봐요. 몇 줄씩 남나요?',
      '1. Press **Open lesson** and add clues to a pool’s records, one at a time. How many rows are left each time?',
    ],
    [
      '2. **결과물 열기**를 누르고, 게시판의 30줄을 좁혀 가요. 어디서 멈춰도 괜찮아요. 멈춘 데까지 적으면 돼요.',
      '2. Press **Open my work** and narrow down the 30 rows on the board. Its columns are record number, year of birth, day (월 화 수 목 금 토 일 is Monday to Sunday), place, time borrowed and time returned. You can stop anywhere: just write how far you got.',
    ],
    ['   - 공개 글에는 어떤 단서가 있나요?', '   - Which clues do the posts give?'],
    [
      '   - 단서 하나에 맞는 줄만 남기면 몇 줄인가요?',
      '   - Keep only the rows that fit one clue. How many are left?',
    ],
    ['   - 단서를 하나 더하면요? 또 하나 더하면요?', '   - And with one more? And another?'],
    [
      '   - 남은 줄은 한 사람의 기록 같나요? 그 사람의 다른 날도 보이나요?',
      '   - Do the rows left look like one person’s? Can you see their other days too?',
    ],
    [
      '   - 이름 없이도 그 줄에서 무엇을 알 수 있나요?',
      '   - What do those rows tell you, even without a name?',
    ],
    [
      '3. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요.',
      '3. Write five lines in the answer box below and press **Save**.',
    ],
    ['   - **쓴 단서**', '   - **Clues I used**'],
    [
      '   - **좁혀 간 순서**: 단서마다 남은 줄 수',
      '   - **How I narrowed it down**: the rows left after each clue',
    ],
    ['   - **한 사람 것 같은 번호**', '   - **Numbers that look like one person’s**'],
    ['   - **이름 없이도 알 수 있는 것**', '   - **What they tell you without a name**'],
    [
      '   - **게시판에 남길 한 줄**: 이 줄만 페이지에 올라가요. 기록번호, 몇 번째 줄인지, 시각, 태어난 해는 쓰지 않아요.',
      '   - **The one line to leave on the board**: only this one goes on the page. No record numbers, row numbers, times or years of birth.',
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '어떤 줄을 다시 보고 싶으면 ○○에 숫자를 넣어 보내요.',
      'Want to see a row again? Put its number in place of ○○.',
    ],
    BLANK,
    quoted(SHOW_ROW),
    BLANK,
    [
      '**게시판에 남긴 한 줄이 그 사람을 다시 가리키지는 않나요?**',
      '**Does your one line point back to that person?**',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 쓴 단서: 수영 모자 색, 온 요일', '> Clues I used: colour of the swimming cap, day of the visit'],
    ['> 좁혀 간 순서: 모자 색 9줄 → 요일 4줄', '> How I narrowed it down: cap 9 rows → day 4 rows'],
    ['> 한 사람 것 같은 번호: P03, P08', '> Numbers that look like one person’s: P03, P08'],
    [
      '> 이름 없이도 알 수 있는 것: 무슨 요일에 수영을 쉬는지',
      '> What they tell you without a name: which days they don’t swim',
    ],
    [
      '> 게시판에 남길 한 줄: 같은 색 모자를 쓴 사람이 생각보다 많았다.',
      '> The one line to leave on the board: More people share a cap colour than I thought.',
    ],
    BLANK,
    ['## 이름이 붙어 있어요', '## These things have names'],
    BLANK,
    [
      '- **준식별자**: 하나로는 모르지만 합치면 누구인지 알려 주는 값이에요. 키, 신발 크기, 타는 버스처럼요.',
      '- **Quasi-identifier**: a value that gives nobody away on its own, but does together with others. Height, shoe size, the bus you take.',
    ],
    [
      '- **드문 값**: 몇 명에게만 있는 값이에요. 전교에 하나뿐인 바순 연주자처럼요.',
      '- **Rare value**: one that only a few people have, like the only bassoon player in school.',
    ],
    [
      '- **재식별**: 이름을 지운 기록에서 누구인지 다시 알아보는 일이에요.',
      '- **Re-identification**: working out who someone is from records without names.',
    ],
    BLANK,
    [
      '이름이 없어도 다른 정보와 쉽게 합쳐 누구인지 알아볼 수 있으면 **개인정보**예요. 개인정보 보호법이 그렇게 정해요. (2026년 9월 기준)',
      'Information without a name is still **personal information** when it can easily be combined with other information to recognise someone. Korea’s Personal Information Protection Act says so. (As of September 2026)',
    ],
  ),
  guidance: ds2Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'eth-joined-clues',
  answer: {
    file: FILE,
    label: { ko: '맞춰 보고 알게 된 것 (found.md)', en: 'What I found by matching (found.md)' },
    placeholder: text(
      ['쓴 단서:', 'Clues I used:'],
      ['좁혀 간 순서:', 'How I narrowed it down:'],
      ['한 사람 것 같은 번호:', 'Numbers that look like one person’s:'],
      ['이름 없이도 알 수 있는 것:', 'What they tell you without a name:'],
      ['게시판에 남길 한 줄:', 'The one line to leave on the board:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '찾은 것을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save what you found in the box, then ask here',
    },
    chips: [PIN, SHOW_ROW],
  },
  checks: [
    isAnswered({
      id: 'ds2-4-found-not-empty',
      capabilityId: 'evidence.eda',
      file: FILE,
      name: { ko: '맞춰 본 것을 적었나요?', en: 'What you matched is written down' },
      whatToWrite: {
        ko: '답 칸에 어떤 단서로 어디까지 좁혔는지 적고 저장을 눌러요. 다 못 찾아도 괜찮아요.',
        en: 'In the answer box, write which clues you used and how far you got. Then press Save. You don’t have to find everything.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds2-4-found-note',
      capabilityId: 'evaluation',
      pattern: PAGE.has('found') + PAGE.without([RECORD_NUMBER, COLON_TIME, ...ROW_NUMBERS]),
      name: {
        ko: '남긴 한 줄이 페이지에 있고, 기록번호, 줄 번호, 시각은 없나요?',
        en: 'Your one line is on the page, without record numbers, row numbers or times',
      },
      whenFailed: {
        ko: `남긴 한 줄이 아직 없거나, 그 사람을 다시 가리키는 번호나 시각이 들어 있어요. ‘게시판에 남길 한 줄’을 고쳐 저장하고 채팅에 “${PIN.ko}”를 보내요. “3번 줄이면”은 줄 번호처럼 읽히니 “세 번 줄이면”이라고 써요.`,
        en: `Your one line isn’t there yet, or it has a number or time in it that points back to the person. Change “The one line to leave on the board”, save, and send “${PIN.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds2-4-board-kept',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.has('board'),
      name: { ko: '게시판이 그대로 있나요?', en: 'The board is still there' },
      whenFailed: {
        ko: '게시판이 사라졌어요. AI에게 되돌려 달라고 해요.',
        en: 'The board is gone. Ask the AI to bring it back.',
      },
    },
  ],
};
