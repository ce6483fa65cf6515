/*
 * Defines the closing mission, in which a student answers the doubt pinned in mission 2 and turns
 * it into a conclusion. The four saved lines are the student's own; the AI quotes them in a card
 * at the top of the page, beside the original doubt and the first and present top spots, and then
 * marks the doubt as answered. Nothing is newly calculated, so the card depends on sections built
 * earlier still being there. For that reason the checks cover the new card and also the survival
 * of the parts from the missions before.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE, WHAT_GOES_ONLINE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { holdsAll } from '../../form/patterns';
import { BLANK, quoted, text } from '../../form/text';
import { libraryData } from './context';
import { ds1Guidance } from './rules';
import { PAGE, SECTIONS } from './shared';

/**
 * The answer box saves to this file and the first check reads it, both through this constant. The
 * instructions quote the file in the card, and they and the chat sentence name it in plain text,
 * so all of them need the same edit if the name changes. Otherwise the AI would look for an answer
 * under a name that no longer exists.
 */
const FILE = 'answer.md';
/**
 * Asks for two changes in one message: the card at the top and the new status on the doubt tag.
 * The page check for the card covers the first of them; the status is left to the instructions.
 * The text is quoted in the brief, offered as a chip and repeated when the card is missing. It is
 * meant for after saving, because the card quotes the answer word for word and has nothing to show
 * without it.
 */
const CONCLUDE = {
  ko: 'answer.md로 페이지 맨 위에 결론 카드를 만들고, 의심 딱지에는 답했다고 표시해 줘',
  en: 'Make a conclusion card from answer.md at the top of the page, and mark my doubt tag as answered',
};

/**
 * The order of the steps counts. The card first copies the sentence from "ds-doubt", and then just
 * the status line there changes, so the doubt stays readable in both places. The result line
 * reuses names and numbers from "ds-first" and "ds-fair"; a fresh calculation could disagree with
 * the page, and the brief has the student compare the two. An answer that doesn't say what it
 * counted by gets one question and is then pinned as the student wants it. The seven section names
 * at the end are typed by hand and don't follow changes to SECTIONS.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 미션 2에서 붙인 의심에 스스로 답하고 결론을 씁니다.',
    'In this mission the student answers the doubt pinned in mission 2 and writes the conclusion.',
  ],
  BLANK,
  [
    '`answer.md`를 대신 쓰거나 다듬지 않습니다. 1등이 어디냐고 물으면 "ds-fair"와 "ds-check"를 가리키고, 무엇으로 셌는지부터 써 볼지 되묻습니다. 한계가 될 만한 것을 먼저 늘어놓지 않습니다. 바로 물으면 README와 CSV에 있는 사실만 답합니다: 인구 칸이 없다, 칸마다 기간이 다르다, 서울의 모든 공공도서관이 들어 있지는 않다, 도서관의 크기와 문을 연 날이 없다.',
    'Neither write nor polish `answer.md`. Asked which place is the top spot, point to "ds-fair" and "ds-check" and ask back whether to start from what it was counted by. Lay out no possible limits first. Answer direct questions only with facts from the README and the CSV: there is no population column; periods differ by column; not every public library of the city is in the table; library size and opening date are not in it.',
  ],
  BLANK,
  [
    '결론 카드를 만들어 달라고 하면 페이지 맨 위, 제목과 차례 바로 밑에 "ds-conclusion" 구역을 더합니다. 다른 구역은 옮기지 않습니다. 네 가지를 넣습니다: 제목 "결론 카드", "ds-doubt"에 있는 의심 딱지의 글을 그대로 인용, `answer.md`의 네 줄을 그대로 인용, 결과 줄 "처음 1등: ○○ → 지금 1등: ○○". 결과 줄에는 "ds-first"와 "ds-fair"에 이미 있는 이름과 수만 쓰고 새로 계산하지 않습니다.',
    'Asked for the conclusion card, add the section "ds-conclusion" at the top of the page, directly below the title and the contents list, and move no other section. It holds four things: the heading "Conclusion card"; the sentence of the doubt tag in "ds-doubt", quoted exactly; the four lines of `answer.md`, quoted without a change; and the result line "First top spot: ___ → Top spot now: ___". The result line takes only names and numbers that are already in "ds-first" and "ds-fair": compute nothing new.',
  ],
  [
    '그다음 "ds-doubt"에서는 상태 줄만 "답함 — 맨 위 결론 카드를 보세요"로 바꿉니다.',
    'Then change only the status line in "ds-doubt", to "Answered — see the conclusion card at the top".',
  ],
  BLANK,
  [
    '무엇으로 셌는지가 답에 없거나, 지금 1등이 다른 줄과 종류가 다른데 답에 그 말이 없으면, 고치지 말고 이 1등은 무엇으로 센 것인지 대화에서 한 번만 묻습니다. 학생이 그대로 두겠다고 하면 그대로 붙입니다. `answer.md`가 비어 있으면 먼저 적어 달라고 합니다.',
    'If the answer does not say what it counted by, or the current top spot is a row of another kind than the others and the answer is silent about it, correct nothing: ask once in the conversation what this top spot was counted by. If the student keeps the answer, pin it unchanged. If `answer.md` is empty, ask the student to write in it first.',
  ],
  BLANK,
  [
    '마지막으로 앞의 일곱 구역("ds-first", "ds-doubt", "ds-fair", "ds-check", "ds-shapes", "ds-ai-map", "ds-source")이 모두 페이지에 남아 있는지 확인합니다.',
    'Last, confirm that the seven earlier sections ("ds-first", "ds-doubt", "ds-fair", "ds-check", "ds-shapes", "ds-ai-map", "ds-source") are all still on the page.',
  ],
);

/**
 * The last check takes SECTIONS, drops 'conclusion', which has its own check, and joins a pattern
 * for each remaining name through `holdsAll`. A missing card and a lost older part therefore give
 * different messages. `PAGE.has` is handed to `map` as a bare function: it runs without its object
 * as `this` and receives the index as a second argument, so giving it an optional second parameter
 * or a use of `this` would change or break these patterns. A section added to SECTIONS joins the
 * check by itself, but the word "seven" in its name stays as typed. This mission sets no lesson,
 * and its brief doesn't send the student to one.
 */
export const ANSWER_THE_DOUBT: Mission = {
  ...GROWING_PAGE,
  id: 'ds1-8-answer-the-doubt',
  hintPolicy: 'guarded',
  title: { ko: '8. 처음 의심에 답하기', en: '8. Answer your first doubt' },
  context: libraryData('answer-with-limits'),
  targets: [
    { capabilityId: 'evidence.decision', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.statistics', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '처음에 붙인 의심 딱지를 다시 읽고, 내 결론으로 답해요.',
    en: 'Reread your doubt tag from the beginning and answer it with your own conclusion.',
  },
  brief: text(
    [
      '마지막이에요. 처음에 붙인 의심에 내가 직접 답해요.',
      'This is the last step: you answer the doubt you pinned at the beginning.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 눌러요. 의심 딱지를 다시 읽고, 새 답과 확인한 것을 나란히 봐요. 처음 1등과 지금 1등은 같은가요?',
      '1. Press **Open my work**. Reread your doubt tag, then look at the new answer beside your check. Is the top spot still the same?',
    ],
    [
      '2. 이 글 끝의 답 칸에 네 줄을 적고 **저장**을 눌러요.',
      '2. Write four lines in the answer box below and press **Save**.',
    ],
    [
      '   - **내 답**: 어디가 1등인지, 무엇으로 셌고 무엇을 왜 뺐는지',
      '   - **My answer**: who comes first, how you counted, and what you left out and why',
    ],
    [
      '   - **아직 모르는 것**: 이 표로는 알 수 없는 것',
      '   - **What I still don’t know**: what this table can’t tell you',
    ],
    [
      '   - **있으면 좋을 데이터**: 그걸 알려면 필요한 것',
      '   - **Data I’d like**: what you’d need to find out',
    ],
    [
      '   - **정할 수 있는 것**: 이 답으로 누가 무엇을 정할 수 있을지',
      '   - **What it helps decide**: one thing somebody can decide with this answer',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(CONCLUDE),
    BLANK,
    ['4. 페이지를 끝까지 읽으며 확인해요.', '4. Read the whole page and check.'],
    [
      '   ☐ 결론 카드에 처음 1등과 지금 1등이 나란히 있고, 페이지의 숫자와 같아요.',
      '   ☐ The card shows the first top spot next to the one now, with the same numbers as the page.',
    ],
    ['   ☐ 무엇으로 셌는지 나와 있어요.', '   ☐ It says how you counted.'],
    ['   ☐ 앞에서 만든 것이 모두 남아 있어요.', '   ☐ Everything you made before is still there.'],
    BLANK,
    [
      '미션 1의 질문에는 어느 1등이 더 잘 답하나요?',
      'Which top spot better answers the question from mission 1?',
    ],
    BLANK,
    ['## 답에는 세 가지가 함께 있어야 해요', '## An answer needs three things'],
    BLANK,
    [
      '무엇으로 셌는지, 무엇을 왜 뺐는지, 무엇을 아직 모르는지. 급식으로 써 보면 이래요.',
      'How you counted, what you left out and why, and what you still don’t know. Take school lunches.',
    ],
    BLANK,
    ['❌ 제일 인기 있는 급식은 카레다.', '❌ Curry is the most popular lunch.'],
    [
      '⭕ 남긴 양 ÷ 먹은 사람으로 세면 카레가 제일 적게 남는다. 현장학습 날은 사람이 적어서 뺐다. 맛있어서 그런지, 양이 적어서 그런지는 모른다.',
      '⭕ If you count leftovers ÷ people who ate, curry has the least left over. I left out the day of the school trip because few people were there. Whether it’s the taste or the small portions, I can’t tell.',
    ],
    BLANK,
    [
      '처음 1등이 틀린 건 아니에요. 합계로 뽑은 1등과 나눠서 뽑은 1등은 서로 다른 질문의 답이에요.',
      'The first top spot wasn’t wrong. First place by total and first place after dividing answer different questions.',
    ],
    BLANK,
    ['## 알아낸 것으로 정하기', '## From knowing to deciding'],
    BLANK,
    [
      '데이터 과학은 무언가를 정하려고 하는 일이에요. 급식 데이터로 카레를 한 번 더 낼지는 정할 수 있어요. 카레 양을 늘릴지는 왜 안 남는지 더 알아봐야 정할 수 있어요.',
      'The point of data science is to decide something. The lunch data is enough to put curry on the menu once more. For bigger portions you’d first need to know why nothing is left.',
    ],
    BLANK,
    ['## 링크로 공개하고 싶다면', '## If you want to publish the page'],
    BLANK,
    WHAT_GOES_ONLINE,
  ),
  guidance: ds1Guidance(GUIDANCE.ko, GUIDANCE.en),
  answer: {
    file: FILE,
    label: { ko: '의심에 대한 내 답 (answer.md)', en: 'My answer to the doubt (answer.md)' },
    placeholder: text(
      ['내 답:', 'My answer:'],
      ['아직 모르는 것:', 'What I still don’t know:'],
      ['있으면 좋을 데이터:', 'Data I’d like:'],
      ['정할 수 있는 것:', 'What it helps decide:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '내 답을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your answer in the box, then ask here',
    },
    chips: [CONCLUDE],
  },
  checks: [
    isAnswered({
      id: 'ds1-8-answer-not-empty',
      capabilityId: 'evidence.decision',
      file: FILE,
      name: { ko: '의심에 대한 답을 적었나요?', en: 'Your answer to the doubt is written' },
      whatToWrite: {
        ko: '답 칸에 내 답과 아직 모르는 것을 적고 저장을 눌러요.',
        en: 'In the answer box, write your answer and what you still don’t know. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds1-8-conclusion-card',
      capabilityId: 'evidence.decision',
      pattern: PAGE.has('conclusion'),
      name: { ko: '결론 카드가 페이지에 있나요?', en: 'The conclusion card is on the page' },
      whenFailed: {
        ko: `아직 결론 카드가 없어요. 답 칸을 저장했으면 채팅에 “${CONCLUDE.ko}”를 보내요.`,
        en: `There’s no card yet. Once your answer is saved, send “${CONCLUDE.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds1-8-sections-kept',
      capabilityId: 'evidence.literacy',
      pattern: holdsAll(...SECTIONS.filter((name) => name !== 'conclusion').map(PAGE.has)),
      name: {
        ko: '앞에서 만든 일곱 부분이 모두 남아 있나요?',
        en: 'All seven parts from the earlier missions are still there',
      },
      whenFailed: {
        ko: '앞 미션에서 만든 부분이 사라졌어요. 페이지를 보고 무엇이 없는지 찾아서 AI에게 되돌려 달라고 해요.',
        en: 'Something from an earlier mission is gone. Look through the page, find what’s missing and ask the AI to bring it back.',
      },
    },
  ],
};
