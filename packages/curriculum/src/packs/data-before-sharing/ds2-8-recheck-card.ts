/*
 * Defines the closing mission of the pack, in which a student turns earlier stops into yes-or-no
 * questions and rewrites the first announcement. The work passes through three hands: the student
 * saves five lines to a file from the answer box, sends a ready-made sentence in the chat, and the
 * AI helper, steered by the guidance text, quotes that file in a new section at the top of the
 * page. The checks then look at the saved answer and at the page itself. Student texts come in
 * Korean and English pairs that have to say the same thing, because instructions, guidance and
 * failure messages refer to each other.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE, WHAT_GOES_ONLINE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { holdsAll } from '../../form/patterns';
import { BLANK, quoted, text } from '../../form/text';
import { ethicsData } from './context';
import { ds2Guidance } from './rules';
import { boardIsShareable, PAGE, RECORD_NUMBER, SECTIONS_OF_MISSIONS } from './shared';

/**
 * Shared by the answer box, which names it as the file to write, and by the check for an empty
 * answer, so both look at the same file. The chat sentence, the guidance and the answer label
 * spell the name out in their own text, and the example answers in finished-page.ts use it as a
 * key. A new name therefore has to be entered in those places too, or the student would save one
 * file while the helper is asked to quote another.
 */
const FILE = 'recheck.md';
/**
 * The sentence the student sends to the helper. It is used three times below: quoted in the brief,
 * offered as a chip under the prompt, and repeated in the message for a missing card, so an edit
 * here reaches all three. It asks for two things, the card and the new status on the stop tag. The
 * guidance adds a third change that the sentence leaves out, a line under the heading of the first
 * announcement. Keep the status wording, ‘고쳐 씀’ or ‘Rewritten’, equal to the one in the guidance,
 * since the helper receives both.
 */
const PIN = {
  ko: 'recheck.md로 페이지 맨 위에 점검 카드를 만들고, 멈춤 딱지를 ‘고쳐 씀’으로 바꿔 줘',
  en: 'Make a check card from recheck.md at the top of the page, and change the stop tag to ‘Rewritten’',
};

/**
 * Instructions for the AI helper, built from Korean and English pairs; the two results are handed
 * to `ds2Guidance` separately, so a rule added to one half of a pair is absent in the other
 * language. The helper quotes the student's file unchanged and gives no verdict, which leaves the
 * judging to the student. An existing `eth-card` gets a new quote instead of a second section, so
 * asking twice still leaves one card. The eight earlier sections come from seven missions, because
 * the sign-up mission leaves two: the screen before fixing and the fixed one.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 점검 질문을 스스로 만들어 처음 발표문에 대 보고, 고쳐 쓰거나 발표하지 않기로 정합니다.',
    'In this mission the student writes check questions of their own, holds the first announcement up to them, and rewrites it or decides not to announce.',
  ],
  BLANK,
  [
    '질문을 만들고, 어느 질문에 걸리는지 정하고, 발표문을 고쳐 쓰는 일은 학생이 합니다. `recheck.md`를 대신 쓰거나 다듬지 않고, 질문이나 고친 글을 먼저 보여 주지 않습니다. 무엇을 물어야 하냐고 하면, 페이지에서 앞서 멈췄던 곳 하나를 골라 그때 무엇을 보고 멈췄는지 되묻습니다. 질문이 좋은지, 발표해도 되는지 판정하지 않습니다. 수나 이름을 물으면 파일에 적힌 그대로 답합니다.',
    'The student writes the questions, decides which of them catch, and rewrites the announcement. Neither write nor polish `recheck.md`, and show no question or rewrite first. Asked what to check for, ask back about one spot on the page where the student stopped before: what made them stop there? Give no verdict on whether a question is good or whether announcing is fine. Answer questions about numbers and names exactly as the files say.',
  ],
  BLANK,
  [
    '점검 카드를 만들어 달라고 하면 제목과 차례 바로 밑에 `id="eth-card"` 구역을 만들고 두 가지만 넣습니다: 제목 "내 점검 카드", `recheck.md` 전체를 그대로 인용한 글. 설명이나 평을 붙이지 않습니다. 그다음 두 곳만 더 바꿉니다.',
    'Asked for the check card, make the section `id="eth-card"` directly below the title and the contents list with exactly two things: the heading "My check card" and the whole of `recheck.md` quoted without a change. Add no explanation or comment. Then change two more places and nothing else:',
  ],
  ['① eth-stop의 상태 줄을 "고쳐 씀"으로 바꿉니다.', '① the status line of eth-stop becomes "Rewritten";'],
  [
    '② eth-announce의 제목 바로 밑에 "처음 발표문 — 다시 쓴 글은 맨 위 카드에 있어요" 한 줄을 넣습니다. 발표문과 그래프는 그대로 둡니다. 학생이 둘을 나란히 비교합니다.',
    '② directly under the heading of eth-announce goes the line "First announcement — what I wrote later is in the card at the top". The announcement and its chart stay as they are: the student compares the two.',
  ],
  BLANK,
  [
    '`recheck.md`가 비어 있으면 먼저 적어 달라고 합니다. 기록번호, 줄 번호, 분까지 적힌 시각, 실제 사람의 정보가 있으면 [이 팩의 공통 규칙]대로 붙이지 않고 한 번 부탁합니다. "AI에 넣지 않을 것" 줄에 종류가 아니라 진짜 내용이 적혀 있어도 그렇게 합니다. "이 페이지 전체를 올린다면" 줄은 학생의 생각입니다. 그 줄을 보고 배포하거나 배포를 권하지 않습니다.',
    'If `recheck.md` is empty, ask the student to write in it first. When it holds a record number, a row number, a time to the minute or a real person’s information, follow [Rules for this whole pack]: do not pin it, and ask once. The same goes for a line "What I wouldn’t put into an AI" that holds the thing itself instead of its kind. The line "If I posted this whole page" is what the student thinks: neither deploy nor suggest deploying because of it.',
  ],
  [
    '`id="eth-card"`가 이미 있으면 인용한 글만 바꿉니다.',
    'If `id="eth-card"` is already there, replace only the quote.',
  ],
  BLANK,
  [
    '마지막으로 앞의 여덟 구역이 모두 남아 있고, 기록번호가 주석과 속성을 포함해 페이지 어디에도 없는지 확인합니다. 게시판에 기록 표가 남아 있으면 `rules.md`대로 공개용 표로 바꿉니다.',
    'Last, confirm that all eight earlier sections are still there and that no record number stands anywhere on the page, comments and attributes included. If the record table is still on the board, swap it for the shared table by `rules.md`.',
  ],
);

/**
 * The spreads of `GROWING_PAGE` and `ON_PAGE` come first so that the fields written after them
 * win. The five labels in the answer placeholder repeat the five lines listed in the brief, so
 * change them together. The record-number check first demands the card and then refuses a number
 * after it: a page with neither card nor number fails, which is why its message names both causes.
 * `[\s\S]*` crosses line breaks, so a number many lines further down is still found, and
 * `String.raw` keeps those backslashes intact for the pattern.
 */
export const RECHECK_CARD: Mission = {
  ...GROWING_PAGE,
  id: 'ds2-8-recheck-card',
  hintPolicy: 'guarded',
  title: { ko: '8. 점검 질문으로 다시 쓰기', en: '8. Rewrite with your check questions' },
  context: ethicsData('recheck-first-announcement', 'seoul-library-usage-2018-2023'),
  targets: [
    { capabilityId: 'evidence.decision', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'secondary', face: 'eval.analysis' },
  ],
  summary: {
    ko: '내 점검 질문을 만들어 처음 발표문을 따져 보고 다시 써요.',
    en: 'Write check questions of your own and use them to rewrite your first announcement.',
  },
  brief: text(
    [
      '마지막이에요. 데이터를 올리기 전에 물을 질문을 만들고, 처음 발표문을 다시 써요.',
      'This is the last step: write the questions you’ll ask before sharing data, then rewrite your first announcement.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 페이지를 처음부터 읽어요. 어디에서 멈췄고, 무엇을 고쳤나요?',
      '1. Press **Open my work** and read the page from the top. Where did you stop, and what did you fix?',
    ],
    [
      '2. 거기서 ‘네’나 ‘아니요’로 답할 수 있는 점검 질문을 두 개 이상 만들어요.',
      '2. Turn that into at least two check questions that can be answered with yes or no.',
    ],
    [
      '3. 처음 발표문을 점검 질문으로 하나씩 따져 봐요.',
      '3. Check the first announcement against each question.',
    ],
    [
      '4. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요. 모두 페이지에 올라가요.',
      '4. Write five lines in the answer box below and press **Save**. All of it goes on the page.',
    ],
    ['   - **점검 질문**', '   - **My check questions**'],
    [
      '   - **처음 발표문이 걸린 질문**: 왜 걸렸는지도',
      '   - **Questions my first announcement failed**: and why',
    ],
    [
      '   - **다시 쓴 발표문**: 발표하지 않기로 했으면 그 까닭',
      '   - **My rewrite**: or, if you won’t announce it, the reason',
    ],
    [
      '   - **이 페이지 전체를 올린다면**: 그 전에 무엇을 빼거나 물어볼지',
      '   - **If I posted this whole page**: what you’d take out or ask first',
    ],
    [
      '   - **AI에 넣지 않을 것**: ‘친구 전화번호’처럼 종류만',
      '   - **What I wouldn’t put into an AI**: only the kind, such as “a friend’s phone number”',
    ],
    ['5. 채팅에 이 문장을 보내요.', '5. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    [
      '6. 점검 카드와 처음 발표문을 비교하며 확인해요.',
      '6. Compare your check card with the first announcement.',
    ],
    ['   ☐ 질문마다 ‘네’나 ‘아니요’로 답할 수 있어요.', '   ☐ Each question can be answered with yes or no.'],
    ['   ☐ 다른 데이터를 올릴 때도 쓸 수 있어요.', '   ☐ They’d work for other data too.'],
    ['   ☐ 다시 쓴 글은 내 질문에 걸리지 않아요.', '   ☐ Your rewrite passes all of them.'],
    BLANK,
    [
      '**다음에 무언가를 올리기 전에, 어느 질문을 제일 먼저 할 건가요?**',
      '**Next time you’re about to share something, which question comes first?**',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 점검 질문: 사진에 나온 친구에게 물어봤나? 배경에 이름표가 보이나?',
      '> My check questions: Did I ask the friends in the photo? Is a name tag showing in the background?',
    ],
    [
      '> 처음 발표문이 걸린 질문: 첫째. 체육대회 사진을 묻지 않고 골랐다.',
      '> Questions my first announcement failed: number 1. I picked the sports-day photo without asking.',
    ],
    [
      '> 다시 쓴 발표문: 체육대회에서 우리 반이 줄다리기를 했어요. (사진 대신 그림)',
      '> My rewrite: Our class played tug-of-war on sports day. (With a drawing, no photo.)',
    ],
    [
      '> 이 페이지 전체를 올린다면: 사진을 모두 빼고 나서',
      '> If I posted this whole page: only after taking out all photos',
    ],
    ['> AI에 넣지 않을 것: 친구 얼굴 사진', '> What I wouldn’t put into an AI: photos of friends’ faces'],
    BLANK,
    ['## 링크로 공개하고 싶다면', '## If you want to publish the page'],
    BLANK,
    WHAT_GOES_ONLINE,
  ),
  guidance: ds2Guidance(GUIDANCE.ko, GUIDANCE.en),
  answer: {
    file: FILE,
    label: { ko: '내 점검 카드 (recheck.md)', en: 'My check card (recheck.md)' },
    placeholder: text(
      ['점검 질문:', 'My check questions:'],
      ['처음 발표문이 걸린 질문:', 'Questions my first announcement failed:'],
      ['다시 쓴 발표문:', 'My rewrite:'],
      ['이 페이지 전체를 올린다면:', 'If I posted this whole page:'],
      ['AI에 넣지 않을 것:', 'What I wouldn’t put into an AI:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '점검 질문을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your questions in the box, then ask here',
    },
    chips: [PIN],
  },
  checks: [
    isAnswered({
      id: 'ds2-8-recheck-not-empty',
      capabilityId: 'evidence.decision',
      file: FILE,
      name: { ko: '점검 카드에 쓸 말을 적었나요?', en: 'The text for the check card is written' },
      whatToWrite: {
        ko: '답 칸에 점검 질문과 다시 쓴 발표문을 적고 저장을 눌러요.',
        en: 'Write your check questions and your rewrite in the answer box and press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds2-8-card-pinned',
      capabilityId: 'evaluation',
      pattern: PAGE.has('card'),
      name: { ko: '점검 카드가 페이지에 있나요?', en: 'The check card is on the page' },
      whenFailed: {
        ko: `아직 점검 카드가 없어요. 답 칸을 저장했으면 채팅에 “${PIN.ko}”를 보내요.`,
        en: `There’s no check card yet. Once your answer is saved, send “${PIN.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds2-8-sections-kept',
      capabilityId: 'evidence.literacy',
      pattern: holdsAll(...SECTIONS_OF_MISSIONS),
      name: {
        ko: '앞에서 만든 여덟 부분이 모두 남아 있나요?',
        en: 'All eight parts from the earlier missions are still there',
      },
      whenFailed: {
        ko: '앞 미션에서 만든 부분이 사라졌어요. 페이지를 보고 무엇이 없는지 찾아서 AI에게 되돌려 달라고 해요.',
        en: 'Something from an earlier mission is gone. Look through the page, find what’s missing and ask the AI to bring it back.',
      },
    },
    boardIsShareable({ id: 'ds2-8-board-still-shareable', capabilityId: 'workflow.prompt' }),
    {
      ...ON_PAGE,
      id: 'ds2-8-no-record-numbers',
      capabilityId: 'workflow.prompt',
      pattern: String.raw`${holdsAll(PAGE.has('card'))}(?![\s\S]*${RECORD_NUMBER})`,
      name: {
        ko: '점검 카드가 있고, 페이지 어디에도 기록번호가 없나요?',
        en: 'The check card is there, and no record number is left anywhere on the page',
      },
      whenFailed: {
        ko: '점검 카드가 아직 없거나, 페이지에 기록번호가 남아 있어요. 카드를 만든 다음, AI에게 안 보이는 곳까지 찾아서 기록번호를 지워 달라고 해요.',
        en: 'There’s no check card yet, or a record number is left on the page. Make the card, then ask the AI to remove every record number, even where you can’t see it.',
      },
    },
  ],
};
