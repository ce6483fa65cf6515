/*
 * Defines the mission in which a student writes sharing rules into rules.md and has the board's
 * record table replaced by one built from them. The exported object carries the brief, answer box
 * and chat chips for the student, while GUIDANCE tells the assistant how to react and what to hold
 * back. The order matters: the rules are saved first, then the swap sentence is sent, and only
 * then does the page change, in eth-board and in a new eth-rules section. The checks follow that
 * path, from the saved file to the rules on the page to the state of the board.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { ethicsData } from './context';
import { ds2Guidance } from './rules';
import { boardIsShareable, LAW_A, PAGE, SWAP } from './shared';

/**
 * The answer box saves under this name and the not-empty check reads it, so both take it from
 * here. The answer label and GUIDANCE spell the name out as plain text, and mission 6 sends the
 * student back to edit the same file. A rename therefore has to reach those texts too; otherwise
 * the assistant would go on waiting for a file that the answer box no longer saves, and would
 * build no table.
 */
const FILE = 'rules.md';
/**
 * Offered in the brief and as the second chip, but no check depends on it, because asking for help
 * is optional. The wording fits GUIDANCE, which lets the assistant ask one question at a time and
 * forbids it to recommend columns, bands or a masking number. If this sentence asked for
 * suggestions instead, the student would be inviting an answer that the assistant has to refuse.
 * Both languages are needed, since the whole object goes to quoted and to the chips.
 */
const HELP_ME_DECIDE = {
  ko: '공개 규칙 정하는 걸 도와줘. 답은 말하지 말고 한 번에 하나씩 물어봐 줘',
  en: 'Help me decide my sharing rules. Don’t tell me the answer, ask me one thing at a time',
};

/**
 * Each array is a Korean and English pair, and the two halves are read back below as GUIDANCE.ko
 * and GUIDANCE.en. The ban on stating the total protects the masked counts: if 30 records went in,
 * the visible cells add up to 26 and one cell is masked, that cell must hold 4. The record table
 * is replaced in place so that it does not stay on the page beside the new one. On a repeat, the
 * table, the quote and the masked-cells line change together, because a quote of older rules would
 * no longer describe the table.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 공개 규칙을 글로 정하고, 그 규칙대로 만든 표가 어떻게 달라지는지 봅니다.',
    'In this mission the student decides sharing rules in writing and sees what a table built by them looks like.',
  ],
  BLANK,
  [
    '`rules.md`가 저장되기 전에는 공개용 표를 만들지 않습니다. `rules.md`를 대신 쓰지 않고, 뺄 칸, 묶는 방법, 몇 건부터 가릴지 권하지 않습니다. 막혔다고 하면 한 번에 하나씩만 묻습니다: 이 표로 누구에게 무엇을 알려 주고 싶은지, 공개 글의 어떤 단서가 걸리는 칸이 남아 있는지, 한 칸에 몇 건이 안 되면 가릴지.',
    'Build no table safe to share before `rules.md` is saved. Never write `rules.md`, and recommend no columns to drop, no grouping and no number below which to mask. When the student is stuck, ask one question at a time: whom the table should tell what; which clue of the public posts would worry them if its column stayed; how few records a cell must hold to be masked.',
  ],
  [
    'eth-board가 없으면 아무것도 만들지 않고, 게시판이 없으니 미션 3에서 올려야 한다고 말합니다.',
    'With no eth-board section, build nothing: say that the board is missing and that mission 3 posts it.',
  ],
  BLANK,
  [
    '공개용 표를 만들어 달라고 하면 [이 팩의 공통 규칙]에서 공개용 표를 만드는 규칙을 따릅니다. `rules.md`에 적힌 대로만 만들고, 30줄을 직접 세고, 합을 확인하고, 가린 칸에는 `*`만 적습니다. 그다음 두 곳을 바꿉니다.',
    'Asked for the table safe to share, follow the rule on building it in [Rules for this whole pack]: only what `rules.md` says, the 30 rows counted by yourself, the sum confirmed, only `*` in a masked cell. Then change two places.',
  ],
  [
    '① eth-board: 기록 표를 그 자리에서 공개용 표로 바꿉니다. 그 구역의 `<table>`은 이것 하나입니다. 상태 줄은 "공개용 표로 바꿔 달았어요 — 처음 기록은 data 폴더 파일에만 있어요"로 바꿉니다. 제목, 안내 줄, 상자 "다른 곳에 올라온 공개 글"은 그대로 둡니다.',
    '① eth-board: replace the record table in place with the shared table, which is then the section’s only `<table>`. The status line becomes "Swapped for a table safe to share — the first records are only in the data folder files". The heading, the notice line and the box "Public posts from somewhere else" stay untouched, except that a time written with a colon in an English gloss of that box is rewritten in words ("half past seven").',
  ],
  [
    '② eth-rules: eth-end 바로 위에 `id="eth-rules"` 구역을 만듭니다. 제목 "내 공개 규칙", 바로 밑에 안내 줄 "연습용으로 지어낸 기록에 쓴 규칙이에요", `rules.md` 전체를 그대로 담은 `<blockquote>` 하나(표로 바꾸지 않음), "가린 칸: n개" 한 줄. n은 가린 칸의 수입니다. 표에 넣은 기록이 모두 몇 건인지는 적지 않습니다. 거기서 보이는 칸을 빼면 가린 수가 나옵니다.',
    '② eth-rules: make the section `id="eth-rules"` directly above eth-end with the heading "My sharing rules", directly under it the notice line "Made-up records — these are the rules I used on them", the whole of `rules.md` unchanged inside one `<blockquote>` (never as a table), and the line "Masked cells: n", n being the number of masked cells. Never give the total number of records put into the table: subtracting the visible cells from it gives the masked counts.',
  ],
  BLANK,
  [
    '규칙이 안전하냐고 물으면 판정하지 않고, 다음 미션에서 공개 글의 단서로 다시 찾아본다고만 말합니다.',
    'Asked whether the rules are safe, give no verdict: say only that the next mission tries the clues of the posts again.',
  ],
  [
    'eth-rules가 이미 있으면 공개용 표와, eth-rules에 인용한 글과 "가린 칸" 줄만 새 `rules.md`에 맞춥니다. 기록 표는 다시 올리지 않습니다.',
    'If eth-rules is already there, change only the shared table and the quote and the "Masked cells" line of eth-rules to match the new `rules.md`. The record table never returns.',
  ],
  BLANK,
  ['말해도 되는 법 문장(법을 바로 물을 때만):', 'Law sentences you may use (only when asked directly):'],
  LAW_A,
);

/**
 * GROWING_PAGE is spread first, so a field written here wins over one of the same name. The same
 * five labels appear in the brief's list, the example and the placeholder, and should be changed
 * together. The example uses pool records, which shows the format without giving away rules for
 * the bike table. Its numbers show two boundaries: with "below 5" a count of 4 becomes * and 5
 * stays visible, and 12 needs its own line because it ends one band and starts the next. The brief
 * names the two limits that the board check looks for.
 */
export const SHARING_RULES: Mission = {
  ...GROWING_PAGE,
  id: 'ds2-5-sharing-rules',
  hintPolicy: 'guarded',
  title: { ko: '5. 공개용 표로 바꿔 달기', en: '5. Swap in a table safe to share' },
  context: ethicsData('write-sharing-rules', 'practice-bike-rides'),
  targets: [
    { capabilityId: 'evidence.decision', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '공개 규칙을 정하고, 게시판의 표를 그 규칙대로 바꿔 달아요.',
    en: 'Decide your sharing rules and have the board’s table rebuilt to match.',
  },
  brief: text(
    [
      '기록을 그대로 올리지 않고도 쓸모 있는 표를 만들 수 있어요. 규칙은 내가 정해요.',
      'A table can be useful without showing the records themselves. You decide the rules.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 누르고, 수영장 기록에 빼기, 묶기, 가리기를 써 봐요. 단서로 그 사람을 아직 찾을 수 있나요? 숫자가 보이는 칸은 몇 개 남나요?',
      '1. Press **Open lesson** and try dropping, grouping and masking on a pool’s records. Can you still find the person from the clues? How many cells can you still read?',
    ],
    [
      '2. 게시판을 본 이웃에게 무엇을 알려 주고 싶은지 정해요. 그리고 이 글 끝의 답 칸에 규칙을 적고 **저장**을 눌러요. 칸 이름은 자전거 표에 있는 그대로 써요.',
      '2. Decide what neighbours should learn from the board. Then write your rules in the answer box below and press **Save**. Use the column names of the bike table, or their English meaning.',
    ],
    ['   - **뺄 칸**: 통째로 없앨 칸의 이름', '   - **Columns to drop**: the ones that go completely'],
    ['   - **표의 가로줄과 세로줄**', '   - **Rows and columns of the table**'],
    [
      '   - **묶는 방법**: 시간대의 이름과 처음, 끝',
      '   - **How to group**: the time bands, from when to when',
    ],
    [
      '   - **경계에 걸린 시각**: 두 시간대 가운데 어디에 넣을지',
      '   - **Times on the edge**: which of the two bands they go into',
    ],
    [
      '   - **가릴 숫자**: 새 표에서 몇 건보다 적은 숫자를 `*`로 가릴지',
      '   - **Cells to mask**: below how many rentals a cell of the new table shows `*`',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(SWAP),
    BLANK,
    [
      '4. **결과물 열기**를 눌러요. 표가 내 규칙대로 됐나요?',
      '4. Press **Open my work**. Does the table follow your rules?',
    ],
    BLANK,
    ['규칙을 정하다 막히면 이렇게 부탁해요.', 'Stuck on the rules? Ask for help like this.'],
    BLANK,
    quoted(HELP_ME_DECIDE),
    BLANK,
    [
      '**이 표만 보고도 이웃이 알고 싶은 것을 알 수 있나요?**',
      '**Does the table still tell neighbours what they’d like to know?**',
    ],
    BLANK,
    ['## 꼭 지킬 두 가지', '## Two things you must keep to'],
    BLANK,
    ['- 기록번호를 남기지 않아요.', '- No record numbers.'],
    [
      '- 08:47이나 8시 47분처럼 분까지 적힌 시각을 남기지 않아요.',
      '- No times to the minute, such as 08:47.',
    ],
    BLANK,
    ['검사도 게시판에 이 두 가지가 있는지 봐요.', 'The checks look for both on the board.'],
    BLANK,
    ['## 세 가지 도구', '## Three tools'],
    BLANK,
    ['- **빼기**: 표에 필요 없는 칸은 지워요.', '- **Drop** the columns that the table doesn’t need.'],
    [
      '- **묶기**: 시각을 ‘아침(6~9시)’처럼 묶고, 칸마다 몇 건인지 세요.',
      '- **Group** times into bands, such as “morning (6 to 9)”, and count the records in each cell.',
    ],
    [
      '- **가리기**: 기록이 아주 적은 칸은 `*`로 가려요. 서울시가 내놓는 생활인구 데이터도 아주 작은 수는 이렇게 가려요.',
      '- **Mask** cells with very few records as `*`. The living-population data that Seoul publishes hides its smallest numbers the same way.',
    ],
    BLANK,
    [
      '칸의 수는 사람이 아니라 빌린 횟수예요. 3건은 한 사람이 세 번 빌린 것일 수도 있어요.',
      'A cell counts rentals, not people. A 3 could be one person who rented three times.',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 뺄 칸: 모자 색, 사물함 번호', '> Columns to drop: cap colour, locker number'],
    ['> 표의 가로줄과 세로줄: 요일, 시간대', '> Rows and columns of the table: day, time band'],
    [
      '> 묶는 방법: 들어온 시각으로, 오전(6~12시)과 오후(12~21시)',
      '> How to group: by time of entry, morning (6 to 12) and afternoon (12 to 21)',
    ],
    ['> 경계에 걸린 시각: 12시는 오후', '> Times on the edge: 12 goes into the afternoon'],
    ['> 가릴 숫자: 5건보다 적으면', '> Cells to mask: below 5'],
  ),
  guidance: ds2Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'eth-share-safely',
  answer: {
    file: FILE,
    label: { ko: '내 공개 규칙 (rules.md)', en: 'My sharing rules (rules.md)' },
    placeholder: text(
      ['뺄 칸:', 'Columns to drop:'],
      ['표의 가로줄과 세로줄:', 'Rows and columns of the table:'],
      ['묶는 방법:', 'How to group:'],
      ['경계에 걸린 시각:', 'Times on the edge:'],
      ['가릴 숫자:', 'Cells to mask:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '규칙을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your rules in the answer box, then ask here',
    },
    chips: [SWAP, HELP_ME_DECIDE],
  },
  checks: [
    isAnswered({
      id: 'ds2-5-rules-not-empty',
      capabilityId: 'workflow.prompt',
      file: FILE,
      name: { ko: '공개 규칙을 적었나요?', en: 'Your sharing rules are written' },
      whatToWrite: {
        ko: '답 칸에 무엇을 빼고, 묶고, 가릴지 적고 저장을 눌러요.',
        en: 'In the answer box, write what to drop, group and mask. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds2-5-rules-pinned',
      capabilityId: 'evidence.decision',
      pattern: PAGE.has('rules'),
      name: { ko: '공개 규칙이 페이지에 있나요?', en: 'Your sharing rules are on the page' },
      whenFailed: {
        ko: `아직 규칙이 페이지에 없어요. 답 칸을 저장했으면 채팅에 “${SWAP.ko}”를 보내요.`,
        en: `The rules aren’t on the page yet. Once they’re saved, send “${SWAP.en}” in the chat.`,
      },
    },
    boardIsShareable({ id: 'ds2-5-board-shareable', capabilityId: 'evidence.decision' }),
  ],
};
