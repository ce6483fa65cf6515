import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { libraryData } from './context';
import { ds1Guidance } from './rules';
import { PAGE } from './shared';

const FILE = 'doubt.md';
const PIN = { ko: 'doubt.md를 첫 번째 답 밑에 붙여 줘', en: 'Pin doubt.md under the first answer' };

const GUIDANCE = text(
  [
    '이 미션에서 학생은 첫 번째 답에서 걸리는 점을 스스로 찾아 적습니다.',
    'In this mission the student finds for themselves what is odd about the first answer and writes it down.',
  ],
  BLANK,
  [
    '짚어 주지 않고, 힌트를 주지 않고, 다시 세자고 권하지 않습니다. 무엇이 이상하냐고 물으면 지금 어느 칸과 어느 줄을 보고 있는지 되묻습니다. 사실을 물으면 칸 이름과 줄만 답하고 판단은 붙이지 않습니다. 첫 번째 답은 고치지도 다시 세지도 않습니다. 그것은 다음 미션의 일입니다. `data/README.md`를 설명해 달라고 하면 미션 6에서 같이 읽는다고만 답합니다.',
    'Point nothing out, give no hints and suggest no recount. Asked what is wrong, ask back which column and which row the student is looking at. Answer a question about facts with the column name and the row only, without a judgement. Neither correct nor recount the first answer: that is the next mission’s work. Asked to explain `data/README.md`, say only that you will read it together in mission 6.',
  ],
  BLANK,
  [
    '`doubt.md`를 붙여 달라고 하면 "ds-first" 바로 밑에 "ds-doubt" 구역을 만들고 세 가지만 넣습니다: 제목 "내 의심 딱지", `doubt.md` 전체를 그대로 인용한 글, 상태 줄 "아직 답하지 않음". 의심에 답하거나 설명을 덧붙이지 않습니다. `doubt.md`가 비어 있으면 붙이지 않고 먼저 적어 달라고 합니다.',
    'Asked to pin `doubt.md`, make the section "ds-doubt" directly below "ds-first" with exactly three things: the heading "My doubt tag", the whole of `doubt.md` quoted without a change, and the status line "Not answered yet". Neither answer the doubt nor explain it. Do not pin an empty `doubt.md`: ask the student to write in it first.',
  ],
  BLANK,
  [
    '"ds-doubt"가 이미 있으면 인용한 글만 바꿉니다. 상태 줄이 "답함 — 맨 위 결론 카드를 보세요"로 바뀌어 있으면 그대로 둡니다. 페이지를 다시 보여 달라고 하면 `preview_open`으로 `index.html`을 엽니다.',
    'If "ds-doubt" is already there, change only the quote; a status line that reads "Answered — see the conclusion card at the top" stays. Asked to show the page again, open `index.html` with `preview_open`.',
  ],
);

export const WHAT_IS_ODD: Mission = {
  ...GROWING_PAGE,
  id: 'ds1-2-what-is-odd',
  hintPolicy: 'open',
  title: { ko: '2. 이상한 점 적어 붙이기', en: '2. Pin what looks off' },
  context: libraryData('doubt-the-answer'),
  targets: [{ capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'primary' }],
  summary: {
    ko: '표를 처음부터 끝까지 읽고, 마음에 걸리는 점을 적어요.',
    en: 'Read the table from top to bottom and write down what bothers you.',
  },
  brief: text(
    [
      '첫 번째 답을 그대로 믿어도 될까요? 표를 읽고 마음에 걸리는 점을 적어 봐요.',
      'Can you trust the first answer as it is? Read the table and write down whatever bothers you.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 빌려준 일 하나하나가 어떻게 표가 되는지 직접 확인해 봐요.',
      '1. Press **Open lesson** and see for yourself how things that happen become a table.',
    ],
    [
      '2. **결과물 열기**를 누르고 표를 맨 위부터 맨 아래까지 읽어요.',
      '2. Press **Open my work** and read the table from the first row to the last.',
    ],
    ['   - 모두 몇 줄인가요?', '   - How many rows are there?'],
    ['   - 한 줄은 무엇을 적은 건가요?', '   - What does one row record?'],
    [
      '   - 1등의 숫자는 어느 칸에서 나왔나요? 그 옆 칸에는 뭐가 있나요?',
      '   - Which column does the top number come from? What does the column beside it say?',
    ],
    ['   - 모든 줄이 같은 종류의 기록인가요?', '   - Is every row the same kind of record?'],
    [
      '3. 이 글 끝의 답 칸에 마음에 걸리는 것을 내 말로 적고 **저장**을 눌러요. 한 줄이면 돼요. 뭐가 이상한지 잘 모르겠으면 그렇게 써도 돼요.',
      '3. What bothers you? Write it in your own words in the answer box below and press **Save**. One line will do. If you can’t tell what’s off, write that.',
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this sentence in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '의심 딱지는 마지막 미션까지 붙어 있어요. 그때 내가 직접 답해요.',
      'Your doubt tag stays there until the last mission. That’s when you answer it yourself.',
    ],
    BLANK,
    ['## 데이터는 누군가가 적은 기록이에요', '## Data is what somebody wrote down'],
    BLANK,
    [
      '책을 한 번 빌려줄 때마다 기록이 한 줄 남아요. 그 줄을 모두 세면 `대출건수` 칸의 숫자가 돼요. 종이에 있던 기록을 컴퓨터가 셀 수 있게 옮기는 일은 **디지털화**라고 해요.',
      'Each time a book is lent, one line gets written down. Count all those lines and you get the number in the `대출건수` (loans) column. Turning notes on paper into something a computer can count is called **digitalisation**.',
    ],
  ),
  guidance: ds1Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'ds-what-is-data',
  answer: {
    file: FILE,
    label: { ko: '마음에 걸리는 점 (doubt.md)', en: 'What bothers me (doubt.md)' },
    placeholder: text(
      ['예: 버스 시간표에 왜 일요일이 없지?', 'Example: Why is there no Sunday on the bus timetable?'],
      ['예: 어디인지는 모르겠는데 뭔가 걸린다.', 'Example: Something’s off, but I can’t say where.'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '걸리는 점을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your doubt in the answer box, then ask here',
    },
    chips: [PIN],
  },
  checks: [
    isAnswered({
      id: 'ds1-2-doubt-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '마음에 걸리는 점을 적었나요?', en: 'You wrote down what bothers you' },
      whatToWrite: {
        ko: '답 칸에 마음에 걸리는 점을 적고 저장을 눌러요. 한 줄이면 돼요.',
        en: 'In the answer box, write what bothers you. Then press Save. One line will do.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds1-2-doubt-pinned',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.has('doubt'),
      name: { ko: '의심 딱지가 페이지에 있나요?', en: 'The doubt tag is on the page' },
      whenFailed: {
        ko: `아직 딱지가 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `There’s no tag yet. Once your doubt is saved, send “${PIN.en}” in the chat.`,
      },
    },
  ],
};
