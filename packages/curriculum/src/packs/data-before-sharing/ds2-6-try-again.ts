/*
 * Defines the mission that puts the shared table to the test: the student holds the clues from the
 * public posts against it, writes the result into retry.md and has that text pinned in an
 * eth-retry section. GUIDANCE leaves the judgement to the student and screens the text before it
 * goes on the page, since a careless finding could reveal what the table hides. There is also a
 * way back, in which the student reopens mission 5, edits rules.md and resends its sentence to
 * have the table rebuilt. For that reason the checks cover the board again, besides the saved
 * answer and the pinned section.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { ethicsData } from './context';
import { ds2Guidance } from './rules';
import { boardIsShareable, CHARGES_ARE_NO_FINES, LAW_A, PAGE, SWAP } from './shared';

/**
 * The answer box and the not-empty check share this constant, while PIN, the answer label and
 * GUIDANCE contain the name as plain text and need the same edit on a rename. The file is separate
 * from rules.md and guess.md, which this mission also uses: saving a finding must not overwrite
 * the rules that the table was built from, or the earlier guess that the student compares with.
 * When the file is empty, the assistant pins nothing and asks the student to write in it first.
 */
const FILE = 'retry.md';
/**
 * The sentence stands in the brief, in the first chip and in the failure message of the pinned
 * check, so the student meets identical words in each place. It asks for a word-for-word copy and
 * GUIDANCE holds to that: a file with a forbidden detail is held back whole instead of being
 * trimmed. "At the bottom" means directly above eth-end, so that section still comes after the new
 * one. Sending the sentence again after another save replaces only the quote, and no second
 * eth-retry section appears.
 */
const PIN = {
  ko: 'retry.md를 읽고 맨 아래에 그대로 붙여 줘',
  en: 'Read retry.md and pin it at the bottom word for word',
};

/**
 * The finding is held back in two cases. The first concerns single values: a record number, a row
 * number or a time to the minute. The second concerns values combined in one line: a day alone may
 * pass, but a place, a day and a year of birth together can point back to the made-up person,
 * although each says little by itself. The assistant then asks once for another save and leaves
 * the wording to the student. Law sentences (b) and (c) and the case facts also appear in simpler
 * words in the brief, so a correction belongs in both places.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 공개용 표에 단서를 다시 대 보고, 무엇이 지켜지고 무엇을 잃었는지 정합니다.',
    'In this mission the student holds the clues up to the shared table and decides what was protected and what was lost.',
  ],
  BLANK,
  [
    '지켜진 것과 잃은 것은 학생이 정합니다. 이제 그 사람을 찾을 수 있냐, 표가 안전하냐고 물으면 판정하지 않고, 어느 칸에 단서를 대 볼지 되묻습니다. 어느 칸이 한 사람의 기록 같은지, 무엇을 잃었는지 먼저 말하지 않습니다. 부탁받으면 `guess.md`를 대화에서 읽어 주고 짐작을 평하지 않습니다.',
    'What was protected and what was lost is for the student to decide. Asked whether the person can be found now or whether the table is safe, give no verdict: ask back which cell the clues should be held up to. Never say first which cell seems to hold one person, or what was lost. On request read `guess.md` out in the conversation, without judging the guess.',
  ],
  BLANK,
  [
    '`retry.md`를 붙여 달라고 하면 eth-end 바로 위에 `id="eth-retry"` 구역을 만들고 세 가지만 넣습니다: 제목 "다시 찾아본 결과", 바로 밑에 안내 줄 "연습용으로 지어낸 기록으로 한 연습이에요", `retry.md` 전체를 그대로. 알아낸 것에 답하거나 설명을 붙이지 않습니다. `retry.md`가 비어 있으면 먼저 적어 달라고 합니다. 구역이 이미 있으면 인용한 글만 바꿉니다.',
    'Asked to pin `retry.md`, make the section `id="eth-retry"` directly above eth-end with exactly three things: the heading "What I found trying again", directly under it the notice line "Made-up records, used for practice", and the whole of `retry.md` unchanged. Neither reply to the findings nor explain them. If `retry.md` is empty, ask the student to write in it first. If the section is already there, replace only the quote.',
  ],
  [
    '`retry.md`에 기록번호, 줄 번호, 분까지 적힌 시각이 있으면 붙이지 않고 [이 팩의 공통 규칙]에 있는 말로 한 번 부탁합니다. 한 줄에 장소, 요일, 시간대, 태어난 해 가운데 둘 이상이 함께 있어 지어낸 그 사람을 다시 가리키면, 붙이지 않고 그 값들을 함께 쓰지 말고 다시 저장해 달라고 한 번 부탁합니다.',
    'When `retry.md` holds a record number, a row number or a time to the minute, do not pin it: ask once, in the words of [Rules for this whole pack]. When one line puts two or more of place, day, time band and year of birth together so that it points back to the made-up person, do not pin it: ask once for it to be saved again without those values together.',
  ],
  BLANK,
  [
    '학생이 `rules.md`를 고치고 표를 다시 만들어 달라고 하면(미션 5의 문장을 다시 보내도) [이 팩의 공통 규칙]대로 공개용 표와, eth-rules에 인용한 글과 "가린 칸" 줄만 바꿉니다. 기록 표는 다시 올리지 않습니다.',
    'When the student has changed `rules.md` and asks for the table again (also by sending mission 5’s sentence), follow [Rules for this whole pack] and change only the shared table and the quote and the "Masked cells" line of eth-rules. The record table never returns.',
  ],
  BLANK,
  [
    '가명정보나 익명정보를 물으면 아래 법 문장으로만 답합니다. 이름을 지우면 익명이 된다거나 가명정보는 개인정보가 아니라고 말하지 않습니다.',
    'Asked about pseudonymised or anonymous information, answer only with the law sentences below. Never claim that removing names makes records anonymous, or that pseudonymised information is not personal information.',
  ],
  ['말해도 되는 법 문장:', 'Law sentences you may use:'],
  LAW_A,
  [
    '(b) 이름 같은 일부를 지우거나 바꿔서, 따로 보관한 추가 정보가 있어야만 누구인지 알아볼 수 있는 정보가 가명정보입니다. 가명정보도 개인정보입니다(개인정보 보호법 제2조제1호 다목, 제1호의2).',
    '(b) Pseudonymised information has a part such as the name removed or replaced, so that it takes separately kept extra information to recognise someone. It is personal information too (Personal Information Protection Act, Articles 2(1)(c) and 2(1-2)).',
  ],
  [
    '(c) 시간, 비용, 기술을 따져도 다른 정보로 더는 누구인지 알아볼 수 없는 정보에는 이 법을 적용하지 않습니다. 흔히 익명정보라고 합니다. 이름 칸만 지웠다고 그렇게 되지는 않습니다(개인정보 보호법 제58조의2).',
    '(c) The Act does not apply to information that, even weighing time, cost and technology, can no longer recognise anyone with other information. It is commonly called anonymous. Dropping the name column alone does not make it so (Personal Information Protection Act, Article 58-2).',
  ],
  BLANK,
  ['사건 사실:', 'Case facts:'],
  [
    '개인정보보호위원회가 2021년 4월 28일에 챗봇 개발사에 내린 처분. 여러 위반을 합쳐 과징금과 과태료를 매기고 시정을 명령했습니다. 위반 가운데 하나는 이름과 장소 이름이 남아 있는 대화 문장을 AI 모델과 함께 코드 공유 사이트에 공개한 일입니다. 이 일에는 시정 명령만 내려졌습니다. 이 일로 돈을 냈다고 말하지 않습니다.',
    'The Personal Information Protection Commission’s decision of 28 April 2021 on the developer of a chatbot: for several violations taken together, a penalty surcharge and administrative fines, and corrective orders. One of the violations was publishing conversation sentences that still held names and place names, together with an AI model, on a public code-sharing site. For that matter only a corrective order was issued: never say that money was charged for it.',
  ],
  CHARGES_ARE_NO_FINES,
);

/**
 * Both PIN and SWAP are chips because the mission has two paths: pinning the result, and
 * rebuilding the table after a rule change. This answer box writes retry.md, so the rules cannot
 * be edited here; the brief therefore leads through stopping, reopening mission 5, saving and
 * coming back. The board check is repeated because a table that passed in mission 5 may have been
 * rebuilt since. If the assistant holds the finding back, the pinned check stays unmet until a
 * corrected text is saved and the sentence is sent again. The example names only kinds of clue, as
 * the first label demands.
 */
export const TRY_AGAIN: Mission = {
  ...GROWING_PAGE,
  id: 'ds2-6-try-again',
  hintPolicy: 'open',
  title: { ko: '6. 다시 찾아보기', en: '6. Try to find them again' },
  context: ethicsData('try-to-find-again', 'practice-bike-rides'),
  targets: [
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'primary', face: 'eval.agent' },
    { capabilityId: 'evidence.statistics', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '공개 글의 단서로 새 표에서 다시 찾아보고 결과를 적어요.',
    en: 'Check the clues from the posts against the new table and write down what you find.',
  },
  brief: text(
    [
      '새 표에서도 그 사람을 찾을 수 있을까요? 미션 4의 단서로 다시 찾아봐요.',
      'Can the person still be found in the new table? Try your clues from mission 4 again.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고, 공개 글의 단서를 하나씩 새 표와 맞춰 봐요.',
      '1. Press **Open my work** and check the clues from the posts against the new table, one by one.',
    ],
    ['   - 단서마다 어느 칸에 맞나요?', '   - Which cell does each clue fit?'],
    [
      '   - 한 사람의 기록만 들어 있는 것 같은 칸이 있나요?',
      '   - Is there a cell that seems to have only one person’s records in it?',
    ],
    [
      '   - 자전거를 어디에 더 둘지 정하는 데 이 표를 쓸 수 있나요? 가린 칸 때문에 모르게 된 것은 뭔가요?',
      '   - Could this table help decide where to put more bikes? What do the masked cells keep you from knowing?',
    ],
    [
      '2. **수업 보기**를 다시 눌러요. 3이 적힌 칸은 정말 세 사람일까요? ‘이름을 번호로 바꾸면?’ 카드도 봐요.',
      '2. Press **Open lesson** again. Is a 3 in a cell really three people? Look at the card “What if names become numbers?” too.',
    ],
    [
      '3. **파일** 탭에서 `guess.md`를 열어요. 미션 3에서 한 짐작과 비교하면 어떤가요?',
      '3. Open `guess.md` in the **Files** tab. How does your guess from mission 3 look now?',
    ],
    [
      '4. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요. 모두 페이지에 올라가요. 기록번호, 몇 번째 줄인지, 분까지 적힌 시각은 쓰지 않아요.',
      '4. Write five lines in the answer box below and press **Save**. All of it goes on the page, so leave out record numbers, row numbers and times to the minute.',
    ],
    ['   - **맞춰 본 단서**: 종류만', '   - **Clues I tried**: only the kind of clue'],
    ['   - **다시 찾았나**', '   - **Found again**'],
    ['   - **지켜진 것**', '   - **What is protected**'],
    ['   - **잃은 것**', '   - **What is lost**'],
    ['   - **처음 짐작과 비교하면**', '   - **Compared with my guess**'],
    ['5. 채팅에 이 문장을 보내요.', '5. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '규칙을 바꾸고 싶으면 채팅 맨 위의 **Academy**를 눌러요. **미션 멈추기**, **미션 보기**, 미션 5의 **다시하기**를 차례로 누르면 답 칸이 다시 열려요. 고쳐서 저장하고, 미션 5의 문장을 다시 보내요. 다 되면 미션 6으로 돌아와요.',
      'Want to change your rules? Press **Academy** above the chat. Then press **Stop this mission**, **See missions** and, at mission 5, **Do it again**: its answer box opens again. Edit your rules and save, then send mission 5’s sentence again. When that’s done, come back to mission 6.',
    ],
    BLANK,
    quoted(SWAP),
    BLANK,
    ['**이 표라면 동네에 붙여도 될까요?**', '**Would you put this table up in the neighbourhood?**'],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 맞춰 본 단서: 모자 색, 온 요일', '> Clues I tried: cap colour, day of the visit'],
    ['> 다시 찾았나: 모자 색 칸이 없어서 못 찾았다.', '> Found again: no, the cap colours are gone.'],
    ['> 지켜진 것: 그 사람이 언제 수영장에 있는지', '> What is protected: when that person is at the pool'],
    ['> 잃은 것: 사람이 적은 시간이 언제인지', '> What is lost: which hours are the quiet ones'],
    ['> 처음 짐작과 비교하면: 반은 맞았다.', '> Compared with my guess: I was half right.'],
    BLANK,
    ['## 가명정보와 익명정보 (2026년 9월 기준)', '## Pseudonymised and anonymous (as of September 2026)'],
    BLANK,
    [
      '- **가명정보**: 이름 같은 것을 지우거나 바꿔서, 따로 둔 정보가 있어야 누구인지 아는 기록이에요. 이것도 개인정보예요.',
      '- **Pseudonymised**: names and the like are removed or replaced, and you’d need information kept elsewhere to tell who it is. That’s still personal information.',
    ],
    [
      '- **익명정보**: 다른 정보를 더해도 더는 누구인지 알 수 없는 기록이에요. 이름 칸만 지운다고 익명이 되지는 않아요.',
      '- **Anonymous**: nobody can be recognised any more, even with other information. Dropping the name column alone isn’t enough.',
    ],
    BLANK,
    ['## 실제로 있었던 일 (2026년 9월 기준)', '## What actually happened (as of September 2026)'],
    BLANK,
    [
      '2021년 4월 28일, 개인정보보호위원회는 챗봇을 만든 회사에 과징금과 과태료를 매기고 고치라고 명령했어요. 위반이 여럿이었어요. 그중 하나는 사람 이름과 장소 이름이 남은 대화 문장을 누구나 보는 코드 공유 사이트에 올린 일이에요. 이 일에는 고치라는 명령만 내려졌어요.',
      'On 28 April 2021 Korea’s Personal Information Protection Commission made the maker of a chatbot pay a penalty surcharge and administrative fines, and ordered it to put things right. There were several violations. In one of them, sentences from conversations had been put on a public code-sharing site with names of people and places still in them. For that one there was only an order.',
    ],
    BLANK,
    ['## 표를 올리기 전에 볼 것', '## Before you upload a table'],
    BLANK,
    ['☐ 이름, 연락처, 번호 칸이 남아 있나요?', '☐ Are there still names, contact details or ID numbers?'],
    ['☐ 몇 명에게만 있는 값이 있나요?', '☐ Are there values that only a few people have?'],
    ['☐ 다른 곳에 올라온 글과 합치면 어떤가요?', '☐ What if somebody combines it with posts from elsewhere?'],
    ['☐ 숨긴 시트나 메모에 남은 것은 없나요?', '☐ Is anything left in hidden sheets or comments?'],
  ),
  guidance: ds2Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'eth-share-safely',
  answer: {
    file: FILE,
    label: { ko: '다시 찾아본 결과 (retry.md)', en: 'What I found trying again (retry.md)' },
    placeholder: text(
      ['맞춰 본 단서:', 'Clues I tried:'],
      ['다시 찾았나:', 'Found again:'],
      ['지켜진 것:', 'What is protected:'],
      ['잃은 것:', 'What is lost:'],
      ['처음 짐작과 비교하면:', 'Compared with my guess:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '결과를 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save what you found in the box, then ask here',
    },
    chips: [PIN, SWAP],
  },
  checks: [
    isAnswered({
      id: 'ds2-6-retry-not-empty',
      capabilityId: 'evaluation',
      file: FILE,
      name: { ko: '다시 찾아본 결과를 적었나요?', en: 'What you found is written down' },
      whatToWrite: {
        ko: '답 칸에 단서를 새 표와 맞춰 본 결과를 적고 저장을 눌러요.',
        en: 'In the answer box, write what happened when you tried the clues on the new table. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds2-6-retry-pinned',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.has('retry'),
      name: { ko: '다시 찾아본 결과가 페이지에 있나요?', en: 'What you found is on the page' },
      whenFailed: {
        ko: `아직 결과가 페이지에 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `It isn’t on the page yet. Once it’s saved, send “${PIN.en}” in the chat.`,
      },
    },
    boardIsShareable({ id: 'ds2-6-board-still-shareable', capabilityId: 'evidence.decision' }),
  ],
};
