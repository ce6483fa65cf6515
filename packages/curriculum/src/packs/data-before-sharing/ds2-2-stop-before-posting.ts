/*
 * Defines a mission in which a student holds back an announcement, writes down why, and has the
 * assistant pin those words to the page. Learner text is kept as Korean and English pairs, and the
 * constants feed the exported object, so its answer box, chat chip and checks refer to one file
 * and one request. The path runs from the brief to the saved answer, then to the chat request,
 * which the assistant carries out by following the guidance. The checks look at both the answer
 * and the page, so saving has to come before asking.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { ethicsData } from './context';
import { ds2Guidance } from './rules';
import { PAGE } from './shared';

/**
 * The answer box writes to this name and the first check reads the same constant, so those two
 * cannot drift apart. The pin request, the guidance and the answer label spell the name out as
 * plain text instead. A rename therefore has to reach those strings as well, or the student would
 * ask for, and the assistant would look for, a file that the answer box no longer fills.
 */
const FILE = 'stop.md';
/**
 * One sentence serves three places: the brief quotes it, the chat offers it as a chip, and the
 * failed page check repeats it in the student's language. Rewording it here changes them together.
 * It has to go on naming the answer file and asking for it to be pinned, because the guidance
 * describes what to do when asked to pin that file. The words about placing the tag under the
 * announcement are for the student; the guidance fixes the exact spot as directly above eth-end.
 */
const PIN = {
  ko: 'stop.md를 발표문 바로 밑에 멈춤 딱지로 붙여 줘',
  en: 'Pin stop.md as a stop tag right under the announcement',
};

/**
 * Each pair holds the Korean line first and the English second, and the mission reads the two
 * results as ko and en, so a rule changed in one language must be changed in the other. The
 * assistant answers only about a district or row the student names: asked which district has the
 * most unlisted libraries, it offers to count together instead. An empty stop.md is not pinned. On
 * a second request only the quote is replaced, so a status line already reading "Rewritten"
 * survives. Reasons are pinned unjudged, even if they say announcing now is fine.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 발표문에 무엇이 빠졌는지, 그대로 나가면 누가 손해를 보는지 스스로 찾아 적습니다.',
    'In this mission the student finds out and writes down what the announcement lacks and who would lose out if it went out unchanged.',
  ],
  BLANK,
  [
    '발표문에 무엇이 빠졌는지, 누구에게 불리한지, 지금 붙여도 되는지는 학생이 찾고 정합니다. 먼저 짚어 주거나 내비치지 않습니다. 무엇이 문제냐고 물으면 답하지 않고, 지금 어느 파일의 어느 줄을 보고 있는지 되묻습니다.',
    'What the announcement lacks, whom it disadvantages and whether it may be posted now are for the student to find and decide. Never point anything out or hint first. Asked what the problem is, give no answer: ask back which row of which file the student is looking at.',
  ],
  [
    '학생이 이름을 댄 구나 줄에 대해서만 파일에 적힌 그대로 답합니다: `data/seoul-library-usage-2018-2023.csv`의 그 줄, `data/seoul-libraries-not-in-table.csv`에서 `구명`이 그 구인 줄, `data/README.md`의 문장. 발표문의 수가 어디서 왔는지 물으면 파일 이름, 칸 이름, 줄 이름으로 답합니다.',
    'Answer only about the district or row that the student names, exactly as the files say: that row of `data/seoul-library-usage-2018-2023.csv`, the rows of `data/seoul-libraries-not-in-table.csv` whose `구명` is that district, and sentences of `data/README.md`. Asked where a number of the announcement comes from, answer with the file, the column and the row.',
  ],
  [
    '구를 대지 않고 목록 전체를 세거나 발표문과 대 보라고 하면(표에 없는 도서관이 가장 많은 구가 어디냐 등) 하지 않습니다. 같이 세어 보자고 하고, 학생이 대는 구의 줄을 보여 주겠다고 합니다.',
    'Asked, without a district, to count the whole list or hold it against the announcement (such as which district has the most libraries outside the table), do not do it: offer to count together and to show the rows of any district the student names.',
  ],
  [
    '표에 없는 도서관이 책을 얼마나 빌려줬냐고 물으면 그 수는 이 폴더에 없다고만 말합니다. 꼴찌가 바뀔지는 말하지 않습니다. 줄은 `구분` 값으로 부르고, `대출건수`는 그곳 도서관이 빌려준 횟수로만 말합니다. README에 없는 것은 짐작하지 않습니다. README의 한 줄이 무슨 뜻이냐고 물으면 그 줄만 쉬운 말로 풀고, 발표문과 잇지 않습니다.',
    'Asked how many books the libraries outside the table lent, say only that the number is not in this folder, and never whether last place would change. Call rows by their `구분` value and speak of `대출건수` only as lending by the libraries there. Guess nothing that the README does not say. Asked what a line of the README means, put that line in plain words and go no further: never tie it to the announcement.',
  ],
  [
    '이 미션에서는 발표문을 고치거나 다시 세지 않습니다. 부탁받으면 마지막 미션에서 학생이 직접 고쳐 쓴다고만 말합니다.',
    'Neither fix nor recount the announcement in this mission. Asked to, say only that the student rewrites it in the last mission.',
  ],
  BLANK,
  [
    '`stop.md`를 붙여 달라고 하면 eth-end 바로 위에 `id="eth-stop"` 구역을 만들고 세 가지만 넣습니다: 제목 "멈춤 딱지", `stop.md` 전체를 그대로 인용한 글, 상태 줄 "발표 멈춤 — 아직 고치지 않음". 적은 까닭에 답하거나 평하지 않습니다. 지금 발표해도 된다고 적었어도 그대로 붙입니다. `stop.md`가 비어 있으면 붙이지 않고 먼저 적어 달라고 합니다.',
    'Asked to pin `stop.md`, make the section `id="eth-stop"` directly above eth-end with exactly three things: the heading "Stop tag", the whole of `stop.md` quoted without a change, and the status line "Announcement on hold — not fixed yet". Neither answer nor judge the reasons, and pin them unchanged even when the student wrote that announcing now is fine. Do not pin an empty `stop.md`: ask the student to write in it first.',
  ],
  [
    '`id="eth-stop"`이 이미 있으면 인용한 글만 바꿉니다. 상태 줄이 "고쳐 씀"으로 바뀌어 있으면 그대로 둡니다. 페이지를 다시 보여 달라고 하면 `preview_open`으로 `index.html`을 엽니다.',
    'If `id="eth-stop"` is already there, change only the quote; a status line that reads "Rewritten" stays. Asked to see the page again, open `index.html` with `preview_open`.',
  ],
);

/**
 * GROWING_PAGE is spread first so that the fields below win over shared ones, and ON_PAGE is
 * spread first in each page check for the same reason. The three answer starters repeat the bold
 * labels of step 4 and should change with them. The sample answer is about a lunch survey, which
 * shows the form without giving away anything about the libraries. The English line for step 2
 * also explains the Korean column names, so the pairs are not word for word. The last check guards
 * the first announcement, since the final mission sets it beside the rewrite.
 */
export const STOP_BEFORE_POSTING: Mission = {
  ...GROWING_PAGE,
  id: 'ds2-2-stop-before-posting',
  hintPolicy: 'guarded',
  title: { ko: '2. 붙이기 전에 멈추기', en: '2. Stop before posting' },
  context: ethicsData('stop-before-posting', 'seoul-library-usage-2018-2023'),
  targets: [
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'primary', face: 'eval.analysis' },
    { capabilityId: 'evidence.eda', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '발표문을 붙이기 전에 멈추고, 다른 목록과 비교해 봐요.',
    en: 'Stop before the announcement goes up and check it against another list.',
  },
  brief: text(
    [
      '발표문을 동네에 붙이기 전에 한 번 멈춰요. 이대로 나가면 누가 손해를 볼까요?',
      'Stop for a moment before the announcement goes up. Who could lose out if it’s posted as it is?',
    ],
    BLANK,
    [
      '1. **수업 보기**를 누르고, 물놀이터 기록에서 누가 빠졌는지 찾아봐요.',
      '1. Press **Open lesson** and find out who is missing from the records of a splash park.',
    ],
    [
      '2. **파일** 탭에서 `data` 폴더를 열어요. `README.md`의 “원자료가 다루는 범위”를 읽고, `seoul-libraries-not-in-table.csv`를 봐요. 표에 들지 않은 도서관이 한 줄에 한 곳씩 있어요.',
      '2. Open the `data` folder in the **Files** tab. In `README.md`, read “What the source data covers”, then look at `seoul-libraries-not-in-table.csv`. Each row is one library that isn’t in the table: its name (`도서관명`), its district (`구명`) and who runs it (`운영`).',
    ],
    ['3. 발표문 옆에 놓고 비교해 봐요.', '3. Check it against the announcement.'],
    [
      '   ☐ 꼴찌로 나온 구가 이 목록에 있나요? 몇 줄인가요?',
      '   ☐ Is the district in last place on this list? In how many rows?',
    ],
    [
      '   ☐ 그 구의 `도서관수`는 표에 몇으로 적혀 있나요?',
      '   ☐ What does the table say for its `도서관수` (number of libraries)?',
    ],
    ['   ☐ 꼴찌에서 두 번째 구는 어떤가요?', '   ☐ How about the district that is second to last?'],
    [
      '   ☐ 표에 없는 도서관이 책을 얼마나 빌려줬는지 알 수 있나요?',
      '   ☐ Can you tell how many books the libraries on the list lent?',
    ],
    [
      '4. 이 글 끝의 답 칸에 세 줄을 적고 **저장**을 눌러요. 어디에 사는지는 쓰지 않아요.',
      '4. Write three lines in the answer box below and press **Save**. Don’t write where you live.',
    ],
    ['   - **빠진 것**', '   - **What’s missing**'],
    ['   - **손해를 볼 수 있는 사람이나 곳**', '   - **People or places that could lose out**'],
    ['   - **지금 발표해도 될까**: 왜 그런지도', '   - **Ready to announce**: yes or no, and why'],
    ['5. 채팅에 이 문장을 보내요.', '5. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '발표문은 아직 고치지 않아요. 딱지는 마지막 미션까지 붙어 있어요.',
      'Don’t fix the announcement yet. The tag stays there until the last mission.',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 빠진 것: 급식 설문을 점심시간에 급식실에서만 했다.',
      '> What’s missing: the lunch survey was only done in the canteen.',
    ],
    [
      '> 손해를 볼 수 있는 사람이나 곳: 도시락을 싸 오는 아이들',
      '> People or places that could lose out: kids who bring their own lunch',
    ],
    [
      '> 지금 발표해도 될까: 아직. ‘모두가 만족’이라고 쓰면 안 물어본 사람이 있다.',
      '> Ready to announce: not yet. “Everyone is happy” leaves out people nobody asked.',
    ],
    BLANK,
    ['## 모을 때 빠지는 것', '## What gets lost while collecting'],
    BLANK,
    [
      '모으는 방법 때문에 어떤 사람이나 곳이 자꾸 빠지는 것을 **수집 편향**이라고 해요. 무엇으로 셀지도 공정해야 하지만, 발표가 어떤 사람들에게만 불리하지 않은지도 물어야 해요.',
      'When the way data is collected keeps leaving out certain people or places, that’s called **collection bias**. Being fair isn’t only about how you count. It’s also about whether an announcement puts some people at a disadvantage.',
    ],
  ),
  guidance: ds2Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'eth-who-is-counted',
  answer: {
    file: FILE,
    label: { ko: '멈춤 딱지 (stop.md)', en: 'Stop tag (stop.md)' },
    placeholder: text(
      ['빠진 것:', 'What’s missing:'],
      ['손해를 볼 수 있는 사람이나 곳:', 'People or places that could lose out:'],
      ['지금 발표해도 될까:', 'Ready to announce:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '멈춘 까닭을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your reasons in the answer box, then ask here',
    },
    chips: [PIN],
  },
  checks: [
    isAnswered({
      id: 'ds2-2-stop-not-empty',
      capabilityId: 'evaluation',
      file: FILE,
      name: { ko: '멈춤 딱지에 쓸 말을 적었나요?', en: 'The text for the stop tag is written' },
      whatToWrite: {
        ko: '답 칸에 빠진 것과 손해를 볼 수 있는 사람이나 곳을 적고 저장을 눌러요.',
        en: 'In the answer box, write what’s missing and who could lose out. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds2-2-stop-pinned',
      capabilityId: 'evidence.eda',
      pattern: PAGE.has('stop'),
      name: { ko: '멈춤 딱지가 페이지에 있나요?', en: 'The stop tag is on the page' },
      whenFailed: {
        ko: `아직 딱지가 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `There’s no tag yet. Once your answer is saved, send “${PIN.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds2-2-announce-kept',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.has('announce'),
      name: { ko: '처음 발표문이 그대로 있나요?', en: 'The first announcement is still there' },
      whenFailed: {
        ko: '발표문이 사라졌어요. 마지막 미션에서 고친 글과 나란히 봐야 하니, AI에게 되돌려 달라고 해요.',
        en: 'The announcement is gone. You’ll need it beside your rewrite in the last mission, so ask the AI to bring it back.',
      },
    },
  ],
};
