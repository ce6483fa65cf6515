/*
 * Defines the mission in which a student sees one library record as a table, as JSON and as plain
 * sentences, and decides which form is which. Control goes back and forth: a first chat sentence
 * has the AI add the section "ds-shapes", the student saves names in the answer file, and a second
 * sentence has the AI copy them under the boxes. The AI's instructions, the student's brief and
 * the page checks are separate texts that rely on the same wording, so a change to one calls for a
 * look at the other two.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { libraryData } from './context';
import { ds1Guidance } from './rules';
import { PAGE } from './shared';

/**
 * Shared by the answer box and the check that it was filled in, so those two can't drift apart.
 * The instructions, the chat sentence and the box label spell the name out by hand, and a rename
 * has to reach them as well.
 */
const FILE = 'shapes.md';
/**
 * Appears in the brief, as a chip and in the failure message of the JSON check, so the wording is
 * the same in all three. ○○ is a gap for the name of the chosen row, such as 종로구; sent unfilled,
 * it makes the AI ask which row is meant. The mixed order matters because with a fixed one a
 * letter could be named without looking at the content.
 */
const SHOW = {
  ko: '표에서 ○○ 줄을 세 가지 모양으로 보여 줘. 제목은 모양 A, B, C로만 하고 순서는 섞어 줘',
  en: 'Show the ○○ row in three shapes. Call them only Shape A, B and C, in mixed order',
};
/**
 * Sent after the answer is saved. It has no gap to fill in, so the chip works as it stands. If the
 * file is still empty, the instructions have the AI ask for the student's words and pin nothing
 * made up.
 */
const LABEL = {
  ko: 'shapes.md에 적은 이름표를 세 모양 밑에 그대로 붙여 줘',
  en: 'Put my labels from shapes.md under the three shapes, word for word',
};
/**
 * Heading of the fourth answer line. The instructions, the brief and the placeholder all take it
 * from here, so what the AI writes before the quoted line equals what the student saw in the box.
 * The page checks don't look for it.
 */
const AROUND_ME = { ko: '내 주변의 비정형 데이터', en: 'Unstructured data around me' };
/** A quotation mark around a JSON key, plain or escaped for HTML. */
const QUOTE = '(?:"|&quot;|&#34;)';

/**
 * Pairs of Korean and English, Korean first. Two rules here hold up the page checks. The JSON has
 * to be literal text without `<span>` elements, because the pattern expects a quotation mark right
 * after the brace and any whitespace. The words "My label" have to stay off the page until the
 * labels are pinned, because they are what the last check searches for: used early, say in a
 * caption, they could let it pass before the student has named a shape.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 같은 기록의 세 가지 모양을 보고 스스로 이름을 붙입니다.',
    'In this mission the student looks at one record in three shapes and names the shapes.',
  ],
  BLANK,
  [
    '`shapes.md`가 저장되기 전에는 A, B, C를 갈래 이름(정형, 반정형, 비정형, 표 형태 등)과 짝지어 말하지 않습니다. 페이지에서도 대화에서도 그렇습니다. 낱말 뜻을 물으면 답해도 됩니다: 정형은 칸이 정해진 표, 반정형은 정해진 칸은 없지만 값마다 이름표가 있는 것, 비정형은 정해진 틀이 없는 글, 사진, 소리. 어느 글자가 어느 것인지는 말하지 않습니다.',
    'Until `shapes.md` is saved, pair A, B and C with no category name (structured, semi-structured, unstructured, tabular and the like), neither on the page nor in the conversation. Asked what the words mean, you may answer: structured is a table with set columns; semi-structured has no set columns but a name tag on every value; unstructured is writing, photos or sound with no set form. Never say which letter is which.',
  ],
  BLANK,
  [
    '세 가지 모양을 보여 달라고 하면: 줄을 고르지 않았거나 "○○"를 그대로 보냈으면 어느 줄인지 묻고, 대신 고르지 않습니다. `구분`에 없는 이름이면 없다고 말하고 다시 고르게 합니다. 띄어쓰기나 로마자 표기만 다르고 딱 한 줄과 맞으면 그 줄입니다.',
    'Asked for the three shapes: if the student chose no row or sent "○○" unchanged, ask which row and do not choose one. If no `구분` value has that name, say so and let the student pick again. A name that matches exactly one row apart from spacing or romanisation is that row (Jongno-gu is 종로구).',
  ],
  [
    '그 줄을 CSV에서 직접 읽고 "ds-check" 아래에 "ds-shapes" 구역을 만듭니다. 상자 세 개를 넣고 제목은 "모양 A", "모양 B", "모양 C"뿐입니다. 무엇이 어느 글자에 들어갈지는 섞습니다.',
    'Read the row directly from the CSV and make the section "ds-shapes" below "ds-check" with three boxes, titled only "Shape A", "Shape B" and "Shape C". Mix which content goes under which letter:',
  ],
  ['- 머리글과 그 한 줄이 든 `<table>`', '- a `<table>` with the header and that one row'],
  [
    '- `<pre>` 안에 글자 그대로 적은 JSON. 키는 CSV 머리글 그대로, 수에는 쉼표 없이. 스크립트로 만들지 않고 색을 입히는 `<span>`도 쓰지 않습니다.',
    '- JSON as plain text in a `<pre>`: keys exactly as in the CSV header, numbers without commas, not produced by a script and without colouring `<span>` elements',
  ],
  ['- 같은 값을 모두 담은 보통 문장 한두 개', '- one or two plain sentences that carry all the same values'],
  [
    '이때는 "내 이름표"라는 말을 페이지 어디에도 쓰지 않습니다.',
    'In this step the words "My label" stand nowhere on the page.',
  ],
  BLANK,
  [
    `이름표를 붙여 달라고 하면 \`shapes.md\`를 읽고, 상자마다 바로 밑에 한 줄씩 붙입니다: "내 이름표: " 다음에 그 모양에 대해 학생이 쓴 말 그대로. 넷째 줄은 구역 맨 끝에 "${AROUND_ME.ko}: " 다음에 그대로 적습니다. \`shapes.md\`가 비어 있으면 먼저 적어 달라고 합니다.`,
    `Asked to add the labels, read \`shapes.md\` and put one line right under each box: "My label: ", letter for letter, then the student’s words for that shape, unchanged. The fourth line goes at the end of the section after "${AROUND_ME.en}: ". If \`shapes.md\` is empty, ask the student to write in it first.`,
  ],
  [
    '이름이 틀려 보여도 고치지 않습니다. 수업의 "컴퓨터에게 대출 값을 찾으라고 하기"를 다시 해 보자고 대화에서 한 번만 권합니다. 학생이 `shapes.md`를 고치면 적힌 대로 다시 붙입니다.',
    'Do not correct a label that looks wrong. Offer once in the conversation to retry the lesson’s part "Ask the computer for the loans". If the student changes `shapes.md`, pin it again as written.',
  ],
);

/**
 * GROWING_PAGE is spread first, so the fields below win over any of the same name; ON_PAGE works
 * likewise inside the checks. The JSON pattern tests just the first key after a brace. For `{
 * "구분": "종로구"` it takes the brace, the space, the quotation mark, two key characters, the closing
 * mark and the colon. Keys of 1 to 40 characters fit, and `&` is barred from them so that an
 * escaped quotation mark can end the key. The label pattern accepts Korean or English, whichever
 * language the page is in.
 */
export const THREE_SHAPES: Mission = {
  ...GROWING_PAGE,
  id: 'ds1-5-three-shapes',
  hintPolicy: 'open',
  title: { ko: '5. 같은 기록, 세 가지 모양', en: '5. One record, three shapes' },
  context: libraryData('data-shapes'),
  targets: [{ capabilityId: 'evidence.literacy', targetLevel: 3, weight: 'primary' }],
  summary: {
    ko: '한 줄의 기록을 세 가지 모양으로 보고 이름표를 붙여요.',
    en: 'Look at one record in three shapes and put a label on each.',
  },
  brief: text(
    [
      '데이터가 모두 깔끔한 표는 아니에요. 같은 기록을 세 가지 모양으로 봐요.',
      'Not all data is a neat table. Look at one record in three shapes.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 누르고 모양 나누기 놀이를 해 봐요.',
      '1. Press **Open lesson** and play the sorting game.',
    ],
    [
      '2. 도서관 표에서 아무 줄이나 하나 골라요. 이 문장의 ○○를 그 줄의 이름으로 바꿔서 채팅에 보내요.',
      '2. Pick any row in the library table. Send this in the chat with the name of your row in place of ○○.',
    ],
    BLANK,
    quoted(SHOW),
    BLANK,
    [
      '3. **결과물 열기**를 눌러요. A, B, C는 각각 어떤 모양인가요? 이 글 끝의 답 칸에 적고 **저장**을 눌러요.',
      '3. Press **Open my work**. Which shape is which? Write it in the answer box below and press **Save**.',
    ],
    [
      '   - **모양 A**, **모양 B**, **모양 C**: 어떤 모양인지, 왜 그렇게 봤는지',
      '   - **Shape A**, **Shape B**, **Shape C**: what each one is, and why you think so',
    ],
    [
      `   - **${AROUND_ME.ko}**: 수업에 안 나온 것으로 하나`,
      `   - **${AROUND_ME.en}**: one thing that wasn’t in the lesson`,
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this sentence in the chat.'],
    BLANK,
    quoted(LABEL),
    BLANK,
    [
      '대출건수를 찾으라고 하면, 컴퓨터는 어느 모양에서 바로 찾을까요?',
      'Which shape would let a computer find the number of loans right away?',
    ],
    BLANK,
    ['## 세 가지 모양', '## The three shapes'],
    BLANK,
    [
      '- **정형**: 칸과 줄이 정해져 있고, 모든 줄에 같은 칸이 있어요.',
      '- **Structured**: set columns and rows, and every row has the same columns.',
    ],
    [
      '- **반정형**: 정해진 칸은 없지만 값마다 이름표가 달려 있어요. JSON이 대표예요.',
      '- **Semi-structured**: no set columns, but every value has a name tag. JSON is the classic example.',
    ],
    [
      '- **비정형**: 글, 사진, 소리처럼 정해진 틀이 없어요.',
      '- **Unstructured**: writing, photos or sound, with no set form.',
    ],
    BLANK,
    [
      '모양은 무엇을 적었는지가 아니라 어떻게 적었는지예요. 표의 한 줄도 값마다 이름표를 달아 적으면 반정형이 돼요.',
      'A shape is about how something is written down, not what it says. Write a table row with a name tag on every value, and it’s semi-structured.',
    ],
  ),
  guidance: ds1Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'ds-data-shapes',
  answer: {
    file: FILE,
    label: { ko: '세 모양의 이름표 (shapes.md)', en: 'Labels for the three shapes (shapes.md)' },
    placeholder: text(
      ['모양 A:', 'Shape A:'],
      ['모양 B:', 'Shape B:'],
      ['모양 C:', 'Shape C:'],
      [`${AROUND_ME.ko}:`, `${AROUND_ME.en}:`],
    ),
  },
  prompt: {
    placeholder: {
      ko: '○○를 고른 줄의 이름으로 바꿔서 보내요',
      en: 'Put your row’s name in place of ○○, then send',
    },
    chips: [SHOW, LABEL],
  },
  checks: [
    isAnswered({
      id: 'ds1-5-shapes-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '세 모양의 이름표를 적었나요?', en: 'The labels for the shapes are written' },
      whatToWrite: {
        ko: '답 칸에 모양 A, B, C가 각각 무엇인지 적고 저장을 눌러요.',
        en: 'In the answer box, write what shapes A, B and C are. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds1-5-json-on-page',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holds('shapes', String.raw`\{\s*${QUOTE}[^"&<\n]{1,40}${QUOTE}\s*:`),
      name: {
        ko: '세 모양 가운데 JSON이 페이지에 있나요?',
        en: 'One of the shapes on the page is JSON',
      },
      whenFailed: {
        ko: `세 모양이 아직 없거나 JSON이 빠졌어요. ○○ 자리에 고른 줄의 이름을 넣어 이렇게 보내요: “${SHOW.ko}”`,
        en: `The three shapes aren’t there yet, or the JSON is missing. Send this with the name of your row in place of ○○: “${SHOW.en}”`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds1-5-labels-pinned',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holds('shapes', String.raw`(?:내\s*이름표|[Mm]y\s+[Ll]abels?)`),
      name: { ko: '내 이름표가 페이지에 붙어 있나요?', en: 'Your labels are on the page' },
      whenFailed: {
        ko: `아직 이름표가 없어요. 답 칸을 저장했으면 채팅에 “${LABEL.ko}”를 보내요.`,
        en: `There are no labels yet. Once they’re saved, send “${LABEL.en}” in the chat.`,
      },
    },
  ],
};
