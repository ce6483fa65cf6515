/*
 * Defines the mission in which a student reads the data's README and records where the table comes
 * from, what was changed and what it can't tell. The student's three lines go into the answer file
 * first; one chat sentence then has the AI combine them with facts from the README in the section
 * "ds-source". Responsibility is split: the README supplies the facts, the student supplies the
 * judgement, and the AI may point out a conflict but not settle it. The page check looks for the
 * two facts that the chat sentence asks for by name.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { libraryData } from './context';
import { ds1Guidance } from './rules';
import { DATASET, PAGE } from './shared';

/**
 * Used for the answer box and for the check that something was written in it. The name is also
 * typed out in the chat sentence, the instructions and the box label, so changing it here alone
 * would send the AI to a file that the student's answer isn't in.
 */
const FILE = 'history.md';
/**
 * Names the dataset number and the KOGL type outright because the page check fails without them.
 * The same sentence is quoted in the brief, offered as a chip and repeated in the failure message,
 * so a student whose history lacks one of the two can send it again as it is. It belongs after
 * saving: with an empty file the AI asks for the three lines first.
 */
const WRITE_HISTORY = {
  ko: 'history.md를 넣어서 페이지 맨 아래에 데이터 이력서를 만들어 줘. 데이터 번호와 공공누리 유형도 적어 줘',
  en: 'Add the data’s history at the bottom, with my history.md, the dataset number and the KOGL type',
};
/** Matches if the piece comes soon after the start of the section about the data's history. */
const mentions = (piece: string) => String.raw`(?=(?:(?!${PAGE.has('source')})[\s\S]){0,3000}?${piece})`;

/**
 * Two details here are tied to code elsewhere. The number OA-22644 has to reach the page exactly
 * as written, since the check searches for that text, and the licence has to be named in one of
 * the forms the check knows. The section's place matters to later work too: it stays at the very
 * bottom, and the AI map mission inserts its own section directly above it. DATASET is inserted in
 * both languages, so the title has one source; the English line asks for a translation beside it.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 `data/README.md`를 직접 읽고 데이터의 이력서를 씁니다.',
    'In this mission the student reads `data/README.md` and writes the data’s history.',
  ],
  BLANK,
  [
    '`data/README.md`를 요약해 주지 않습니다. 학생이 짚은 줄은 쉬운 말로 풀어 주고 거기서 멈춥니다. 공공누리 제1유형이 무엇이냐고 물으면 이렇게만 답합니다: "출처를 밝히면 누구나 자유롭게 쓸 수 있는 공공 저작물이라는 표시예요."',
    'Do not summarise `data/README.md`. Put a line that the student points at into plain words and stop there. Asked what KOGL Type 1 is, answer only: "It marks a public work that anyone may use freely as long as the source is named."',
  ],
  BLANK,
  [
    '이력서를 만들어 달라고 하면 `data/README.md`와 `history.md`를 읽고 페이지 맨 아래에 "ds-source" 구역을 더합니다. 이 구역은 계속 맨 아래에 있고, 뒤 미션의 구역은 그 위에 들어갑니다. 제목은 "이 데이터의 이력서"이고, README에 있는 것만 이 순서로 넣습니다.',
    'Asked for the history, read `data/README.md` and `history.md` and add the section "ds-source" at the very bottom of the page. It stays there: sections of later missions go above it. Its heading is "This data\'s history", and it holds only what the README says, in this order:',
  ],
  [
    '- 연습용으로 지어낸 데이터라는 것과, 어떤 데이터를 대신하는지',
    '- that this is practice data, made up, and which dataset it stands for',
  ],
  [
    `- 낸 곳(서울특별시, 서울 열린데이터광장), 이름 ${DATASET}, 번호 OA-22644. 링크는 걸지 않습니다.`,
    `- the publisher (Seoul Metropolitan Government, Seoul Open Data Plaza), the title ${DATASET} with its translation, the number OA-22644; no link`,
  ],
  [
    '- 이용 조건: 공공누리 제1유형(출처 표시)',
    '- the licence: KOGL Type 1 (공공누리 제1유형), with attribution',
  ],
  ['- 칸마다의 기간: README에 적힌 말 그대로', '- the period of each column, in the README’s own wording'],
  ['- 원래 데이터에서 바꾼 것', '- what was changed from the dataset'],
  ['- `history.md`의 세 줄: 그대로 인용', '- the three lines of `history.md`, quoted without a change'],
  BLANK,
  [
    '학생이 쓰지 않은 한계를 더하지 않습니다. `history.md`가 README와 다르면 몰래 고치지 말고, 대화에서 README의 그 줄을 짚어 학생이 답 칸을 고치게 합니다. `history.md`가 비어 있으면 먼저 적어 달라고 합니다.',
    'Add no limit that the student did not write. If `history.md` says something other than the README, do not correct it quietly: point to the README’s line in the conversation and let the student change the answer box. If `history.md` is empty, ask the student to write in it first.',
  ],
);

/**
 * The source check joins the start of the section with two lookaheads from `mentions`. A lookahead
 * consumes nothing, so both searches begin at the same point and the facts may come in either
 * order: KOGL 200 characters on and OA-22644 at 500 passes, and so does the reverse. Each piece
 * must begin within 3000 characters and before another match of the section start; a number that
 * first appears 3500 characters on fails. The licence counts in Korean, as KOGL or spelled out
 * with "Licence" or "License". The type number isn't tested.
 */
export const WHERE_FROM: Mission = {
  ...GROWING_PAGE,
  id: 'ds1-6-where-from',
  hintPolicy: 'open',
  title: { ko: '6. 이 데이터의 이력서', en: "6. This data's history" },
  context: libraryData('trace-provenance'),
  targets: [
    { capabilityId: 'evidence.literacy', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 2, weight: 'secondary', face: 'eval.analysis' },
  ],
  summary: {
    ko: '이 표가 어디서 와서 무엇을 거쳤는지 읽고 적어요.',
    en: 'Read where this table comes from and write down its history.',
  },
  brief: text(
    [
      '이 표는 어디서 왔고, 누구의 손을 거쳤을까요?',
      'Where does this table come from, and who has worked on it?',
    ],
    BLANK,
    [
      '1. **수업 보기**를 누르고 맨 아래의 ‘데이터가 오는 곳’을 해 봐요.',
      '1. Press **Open lesson** and go to the last part, “Where data comes from”.',
    ],
    [
      '2. 화면 오른쪽의 **파일** 탭에서 `data` 폴더의 `README.md`를 열고 네 가지를 찾아요.',
      '2. In the **Files** tab on the right, open `README.md` in the `data` folder and look for four things.',
    ],
    ['   - 누가 낸 데이터인가요?', '   - Who published the data?'],
    ['   - 언제까지의 기록인가요? 칸마다 달라요.', '   - When do the records end? It depends on the column.'],
    ['   - 원래 데이터에서 무엇을 바꿨나요?', '   - What was changed from the original dataset?'],
    ['   - 이 표에 없는 것은 무엇인가요?', '   - What isn’t in the table?'],
    [
      '3. 이 글 끝의 답 칸에 세 줄을 적고 **저장**을 눌러요.',
      '3. Write three lines in the answer box below and press **Save**.',
    ],
    ['   - **낸 곳과 기간**', '   - **Publisher and period**'],
    ['   - **바뀐 것 하나**', '   - **One thing that was changed**'],
    ['   - **이 데이터로 알 수 없는 것 하나**', '   - **One thing this data can’t tell you**'],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this in the chat.'],
    BLANK,
    quoted(WRITE_HISTORY),
    BLANK,
    ['5. **결과물 열기**를 누르고 확인해요.', '5. Press **Open my work** and check.'],
    [
      '   ☐ 낸 곳, 데이터 이름, 데이터 번호가 있어요.',
      '   ☐ It names the publisher, the dataset and its number.',
    ],
    ['   ☐ 칸마다 기간이 다르다고 나와 있어요.', '   ☐ It says that the period depends on the column.'],
    [
      '   ☐ 이 데이터로 알 수 없는 것이 내가 쓴 그대로 있어요.',
      '   ☐ Your line on what the data can’t tell you is there, word for word.',
    ],
    BLANK,
    ['## 왜 출처를 적나요', '## Why name the source?'],
    BLANK,
    [
      '원래 데이터에는 **공공누리 제1유형** 표시가 있어요. 출처를 밝히면 누구나 쓸 수 있다는 뜻이에요. 언제의 숫자인지 적지 않으면, 읽는 사람은 지금 이야기인지 옛날이야기인지 알 수 없어요. 우리 표는 연습용으로 지어냈으니 그것도 적어야 해요.',
      'The original dataset is marked **KOGL Type 1**: anyone may use it as long as they name the source. Without a date, readers can’t tell whether a number is about now or years ago. And since our table is made up for practice, the page has to say that too.',
    ],
    BLANK,
    ['## 데이터를 얻는 네 가지 길', '## Four ways to get data'],
    BLANK,
    [
      '- **기관이 모아서 낸 기록**: 넓게 볼 수 있어요. 무엇을 셀지는 기관이 정했어요.',
      '- **Records an organisation gathers and publishes**: they cover a lot, but the organisation chose what to count.',
    ],
    [
      '- **기계가 저절로 남기는 기록**: 빠짐없이 쌓여요. 왜 그랬는지는 알 수 없어요.',
      '- **Records machines leave by themselves**: nothing is forgotten, but they don’t say why.',
    ],
    [
      '- **사람에게 묻기**: 까닭과 마음을 알 수 있어요. 대답한 사람의 이야기만 들을 수 있어요.',
      '- **Asking people**: you learn their reasons, but only from those who answer.',
    ],
    [
      '- **직접 세기**: 알고 싶은 것만 딱 셀 수 있어요. 오래, 많이 세기는 힘들어요.',
      '- **Counting it yourself**: you get exactly what you want to know, but it’s hard to do for long, or to count a lot.',
    ],
    BLANK,
    [
      '도서관 표는 어느 쪽에 가까울까요? 한 가지 길로만 왔을까요?',
      'Which one is the library table closest to? Or does it mix more than one of them?',
    ],
  ),
  guidance: ds1Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'ds-what-is-data',
  answer: {
    file: FILE,
    label: { ko: '이 데이터의 이력서 (history.md)', en: 'This data’s history (history.md)' },
    placeholder: text(
      ['낸 곳과 기간:', 'Publisher and period:'],
      ['바뀐 것 하나:', 'One thing that was changed:'],
      ['이 데이터로 알 수 없는 것 하나:', 'One thing this data can’t tell you:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '세 줄을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your lines in the answer box, then ask here',
    },
    chips: [WRITE_HISTORY],
  },
  checks: [
    isAnswered({
      id: 'ds1-6-history-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '이력서에 넣을 말을 적었나요?', en: 'Your lines for the history are written' },
      whatToWrite: {
        ko: 'data 폴더의 README.md를 읽고, 답 칸에 세 줄을 적은 다음 저장을 눌러요.',
        en: 'Read README.md in the data folder, write three lines in the answer box and press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds1-6-source-section',
      capabilityId: 'evidence.literacy',
      pattern: `${PAGE.has('source')}${mentions('OA-22644')}${mentions('(?:공공누리|KOGL|Korea Open Government Licen[cs]e)')}`,
      name: {
        ko: '이력서에 데이터 번호와 공공누리 표시가 있나요?',
        en: 'The history gives the dataset number and the KOGL licence',
      },
      whenFailed: {
        ko: `이력서가 없거나 데이터 번호, 공공누리 유형이 빠졌어요. 채팅에 “${WRITE_HISTORY.ko}”를 보내요.`,
        en: `The history isn’t there, or the dataset number or the KOGL type is missing. Send “${WRITE_HISTORY.en}” in the chat.`,
      },
    },
  ],
};
