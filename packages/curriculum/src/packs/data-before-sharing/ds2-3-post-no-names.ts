/*
 * Defines a mission in which a student has practice bike records and public posts put on a board,
 * then guesses whether anyone could tell whose records they are. The request and the guess take
 * separate paths: the chat sentence leads the assistant, through the guidance, to build the board
 * section, while the guess goes from the answer box into a file that stays off the page. The
 * checks cover both paths, one for the guess and two for the board. Nothing is matched here,
 * because joining the two sources is left to the next mission.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { ethicsData } from './context';
import { ds2Guidance } from './rules';
import { BOARD_SHOWN, PAGE } from './shared';

/**
 * Shared by the answer box and the first check, so the check looks at the file the student saved.
 * The guidance keeps this file off the page and says that it comes back in mission 6, which is why
 * no page check looks for the guess. The name also stands as plain text in the guidance and in
 * both answer labels, so a rename has to include them.
 */
const FILE = 'guess.md';
/**
 * Quoted in the brief, offered as the chat chip and repeated by the check that finds no board, so
 * the student meets the same wording each time. It asks for both the records and the public posts,
 * since the next mission needs the two side by side. The check for an incomplete board does not
 * use it: that message names the parts the board needs and spells out the notice line instead.
 */
const POST = {
  ko: '이름 없는 자전거 기록과 공개 글을 동네 게시판처럼 페이지에 올려 줘',
  en: 'Put the bike records without names and the public posts on the page, like a neighbourhood board',
};

/**
 * The section eth-rules decides what a repeated request does. With eth-board alone, only its
 * inside is rebuilt; once eth-rules exists, the raw table is not put back, because a shareable
 * table has replaced it. Keeping 30 rows in file order matters because the next mission narrows
 * down those same rows, and comparing the last row with the CSV exposes a table that was cut
 * short. The notice line must stay the same as the one quoted by the board-shown check. Writing
 * 7:30 as half past seven applies to the English gloss, while table values stay unchanged.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 이름 칸이 없는 기록을 올리고, 누구의 기록인지 알 수 있을지 짐작해 적습니다.',
    'In this mission the student posts records without a name column and writes down a guess whether anyone could tell whose they are.',
  ],
  BLANK,
  [
    '연습용 기록을 동네 게시판처럼 올리기만 합니다. 올려도 되는지, 위험한지 먼저 말하지 않습니다. 아무것도 맞춰 보지 않고, 두 자료가 이어진다고 짚어 주지 않습니다. 올려도 되냐, 누구의 기록인지 알 수 있냐고 물으면 판단하지 않고, 다음 미션에서 직접 알아본다고만 말합니다.',
    'Only post the practice records, like a noticeboard. Say nothing first about whether they are fit to publish or risky. Match nothing, and do not point out that the two sources connect. Asked whether posting is fine or whether one can tell whose a record is, give no judgement: say only that the student looks into that in the next mission.',
  ],
  BLANK,
  [
    '게시판을 올려 달라고 하면 `data/practice-bike-rides.csv`와 `data/practice-posts.md`를 읽고, eth-end 바로 위에 `id="eth-board"` 구역을 만들어 이 순서로 넣습니다.',
    'Asked to post the board, read `data/practice-bike-rides.csv` and `data/practice-posts.md` and make the section `id="eth-board"` directly above eth-end. It holds, in this order:',
  ],
  [
    '① 제목 "동네 자전거 한 주 기록 (이름 없음)"',
    '① the heading "A week of neighbourhood bike records (no names)"',
  ],
  [
    '② 바로 밑에 안내 줄 "연습용으로 지어낸 기록이에요 — 실제 사람·장소가 아니에요"',
    '② directly under it the notice line "Made-up records — not real people or places"',
  ],
  ['③ 상태 줄 "공개 전 게시판"', '③ the status line "Board not yet public"'],
  [
    '④ `<table>` 하나: CSV의 머리글과 30줄을 파일의 순서 그대로. 줄을 빼거나 옮기지 않고, 값을 바꾸지 않고, 칸마다 style을 달지 않습니다.',
    '④ one `<table>` with the CSV header and all 30 rows in file order: no row dropped or moved, no value changed, no style on every cell. The Korean header and values stay exactly as in the file.',
  ],
  [
    '⑤ 표 밑에 상자 "다른 곳에 올라온 공개 글": `practice-posts.md`의 첫 줄 "지어낸 글이에요", 별명, 한 줄 소개, 글 네 개를 글자 그대로.',
    '⑤ under the table a box "Public posts from somewhere else" with the opening line "지어낸 글이에요" of `practice-posts.md`, the nickname, the one-line profile and the four posts, character for character. Translate nothing, not even the nickname. An English gloss in brackets may follow each line; give one to a student who writes in English. It keeps the names of places in Korean and writes any time in words (half past seven), never with a colon (7:30).',
  ],
  [
    '두 자료를 색, 선, 화살표로 잇지 않고, 줄이나 칸을 굵은 글씨나 색으로 강조하지 않습니다.',
    'Never join the two sources with colour, lines or arrows, and never highlight a row or cell with bold or colour.',
  ],
  BLANK,
  [
    '`guess.md`는 이 미션에서 페이지에 올리지 않습니다. 붙여 달라고 하면, 짐작은 페이지에 올리지 않고 미션 6에서 다시 꺼내 본다고만 말합니다.',
    '`guess.md` does not go on the page in this mission. Asked to pin it, say only that the guess stays off the page and comes back in mission 6.',
  ],
  [
    '`id="eth-board"`가 있고 `id="eth-rules"`가 아직 없으면 eth-board의 안쪽만 위 순서대로 바꿉니다. `id="eth-rules"`가 있으면 기록 표를 다시 올리지 않고, 게시판은 이미 공개용 표로 바꿔 달았고 처음 기록은 `data` 폴더의 파일에서 볼 수 있다고만 말합니다.',
    'When `id="eth-board"` exists and `id="eth-rules"` does not yet, replace only what is inside eth-board, in the order above. When `id="eth-rules"` exists, do not put the record table back: say only that the board has already been swapped for a table safe to share and that the first records can be seen in the file in the `data` folder.',
  ],
  [
    '끝나면 표가 30줄이고 마지막 줄이 CSV의 마지막 줄과 같은지 확인합니다. 게시판을 다시 보여 달라고 하면 `preview_open`으로 `index.html`을 엽니다.',
    'When finished, confirm that the table has 30 rows and that its last row equals the last row of the CSV. Asked to see the board again, open `index.html` with `preview_open`.',
  ],
);

/**
 * Two checks look at the board so that each failure gets its own advice: when the section is
 * absent, the student resends the request, and when it is there but incomplete, the student asks
 * for the table, posts and notice. The brief stresses that a record number belongs to one rental,
 * not to a person. Someone who borrows a bike three times in the week therefore has three numbers,
 * which the next mission depends on. English lines explain the Korean column names because the
 * table keeps them untranslated. The sample guess is about a snack shop, so it reveals nothing
 * about the riders.
 */
export const POST_NO_NAMES: Mission = {
  ...GROWING_PAGE,
  id: 'ds2-3-post-no-names',
  hintPolicy: 'open',
  title: { ko: '3. 이름 없는 기록 올리기', en: '3. Post records with no names' },
  context: ethicsData('post-no-name-records', 'practice-bike-rides'),
  targets: [{ capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'primary' }],
  summary: {
    ko: '이름 칸이 없는 자전거 기록을 게시판에 올리고 짐작을 적어요.',
    en: 'Post bike records that have no name column and write down a guess.',
  },
  brief: text(
    [
      '이번에는 사람들이 남긴 기록이에요. 이름 칸이 없는 자전거 기록을 게시판에 올려 봐요.',
      'This time it’s records that people leave behind. Put bike records without a name column on a board.',
    ],
    BLANK,
    ['1. 채팅에 이 문장을 보내요.', '1. Send this in the chat.'],
    BLANK,
    quoted(POST),
    BLANK,
    [
      '2. **결과물 열기**를 누르고 게시판을 봐요. 아직 맞춰 보지는 않아요.',
      '2. Press **Open my work** and look at the board. Don’t match anything up yet.',
    ],
    ['   - 이름 칸이 있나요?', '   - Is there a name column?'],
    ['   - 한 줄은 무엇을 적은 건가요?', '   - What does one row record?'],
    ['   - 밑에 있는 글은 무슨 이야기를 하나요?', '   - What are the posts underneath about?'],
    [
      '3. 누구의 기록인지 알 수 있을까요? 이 글 끝의 답 칸에 짐작과 까닭을 적고 **저장**을 눌러요. 정답은 없어요.',
      '3. Could anyone tell whose records these are? Write your guess and why in the answer box below, then press **Save**. There’s no right answer.',
    ],
    BLANK,
    [
      '짐작은 페이지에 올리지 않아요. 미션 6에서 다시 꺼내 봐요.',
      'Your guess doesn’t go on the page. You’ll look at it again in mission 6.',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 내 짐작: 비 오는 날에는 매점이 덜 붐빌 것 같다.',
      '> My guess: the snack shop is quieter when it rains.',
    ],
    ['> 왜: 다른 건물이라 뛰어가야 해서', '> Why: it’s in another building, so you’d have to run.'],
    BLANK,
    ['## 모두 지어낸 기록이에요', '## All of it is made up'],
    BLANK,
    [
      '`practice-`로 시작하는 파일의 사람, 장소, 앱은 세상에 없어요. 실제 사람의 기록으로 연습하면 그 사람이 다칠 수 있거든요.',
      'The people, places and app in files that begin with `practice-` don’t exist. Practising on real people’s records could hurt them.',
    ],
    BLANK,
    [
      '- 한 줄은 자전거를 한 번 빌린 기록이에요. `기록번호`는 빌릴 때마다 새로 붙어요. 사람 번호가 아니에요.',
      '- One row is one rental. Every rental gets a new `기록번호` (record number). It isn’t a person’s number.',
    ],
    [
      '- `태어난해`는 가입할 때 적은 해예요.',
      '- `태어난해` is the year of birth that the rider gave when signing up.',
    ],
    [
      '- `요일`, `빌린곳`, `빌린시각`, `반납시각`에는 언제 어디서 빌려서 언제 돌려줬는지 적혀 있어요.',
      '- `요일` is the day: 월 화 수 목 금 토 일, Monday to Sunday. `빌린곳` is where the bike was borrowed, `빌린시각` when, and `반납시각` when it came back.',
    ],
    [
      '- 공개 글 네 개는 한 사람이 같은 주에 별명으로 올렸어요.',
      '- The four posts were put up that same week by one person, under a nickname.',
    ],
  ),
  guidance: ds2Guidance(GUIDANCE.ko, GUIDANCE.en),
  answer: {
    file: FILE,
    label: {
      ko: '누구의 기록인지 알 수 있을까요? (guess.md)',
      en: 'Could anyone tell whose records these are? (guess.md)',
    },
    placeholder: text(['내 짐작:', 'My guess:'], ['왜:', 'Why:']),
  },
  prompt: {
    placeholder: {
      ko: '게시판은 여기서 부탁하고, 짐작은 답 칸에 적어요',
      en: 'Ask for the board here, guess in the answer box',
    },
    chips: [POST],
  },
  checks: [
    isAnswered({
      id: 'ds2-3-guess-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '짐작을 적었나요?', en: 'Your guess is written down' },
      whatToWrite: {
        ko: '답 칸에 누구의 기록인지 알 수 있을지 짐작을 적고 저장을 눌러요.',
        en: 'In the answer box, write whether you think anyone could tell whose records these are. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds2-3-board-made',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.has('board'),
      name: { ko: '게시판이 페이지에 있나요?', en: 'The board is on the page' },
      whenFailed: {
        ko: `아직 게시판이 없어요. 채팅에 “${POST.ko}”를 보내요.`,
        en: `There’s no board yet. Send “${POST.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds2-3-board-shown',
      capabilityId: 'evidence.literacy',
      pattern: BOARD_SHOWN,
      name: {
        ko: '게시판에 표, 공개 글, 지어낸 기록이라는 안내가 있나요?',
        en: 'The board has a table, the public posts and a notice that the records are made up',
      },
      whenFailed: {
        ko: 'AI에게 게시판에 표와 공개 글을 모두 넣고, 제목 밑에 “연습용으로 지어낸 기록이에요 — 실제 사람·장소가 아니에요”라고 적어 달라고 해요.',
        en: 'Ask the AI to put both the table and the public posts on the board, with “Made-up records — not real people or places” under its heading.',
      },
    },
  ],
};
