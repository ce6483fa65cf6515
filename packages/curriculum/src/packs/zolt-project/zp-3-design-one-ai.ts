import { isAnswered } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, studioGuidance } from './shared';

/** Missions 4 and 7 add to this file. */
export const DESIGN_FILE = 'solution.md';
const SHOW_CARD = {
  ko: 'solution.md를 읽고 AI 카드를 페이지에 넣어 줘',
  en: 'Read solution.md and put the AI card on the page',
};

export const DESIGN_ONE_AI: Mission = {
  ...GROWING_PAGE,
  id: 'zp-3-design-one-ai',
  hintPolicy: 'guarded',
  title: {
    ko: '3. 사람의 몫부터 정하고, AI 한 대 설계하기',
    en: '3. Decide what stays human, then design one AI',
  },
  context: zoltProject('design-one-ai'),
  targets: [
    { capabilityId: 'model.foundation', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.decision', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '사람이 판단할 것을 먼저 정하고, 그걸 돕는 AI를 설계해요.',
    en: 'Decide what a person has to judge, then design an AI that helps with it.',
  },
  brief: text(
    [
      '확인할 질문이 생겼어요. 그 답을 알면 누가 무엇을 더 잘 판단할 수 있을까요?',
      'You have a question to check. Who could make a better decision if they knew the answer?',
    ],
    BLANK,
    [
      '1. **수업 보기**를 누르고 스위치를 하나씩 바꿔 봐요. AI가 받는 것은 그대로인데 무엇이 달라지나요?',
      '1. Press **Open lesson** and flip the switches one by one. The AI takes in the same things each time. What changes?',
    ],
    [
      '2. 이 글 끝의 답 칸에 다섯 줄을 ①부터 차례로 적고 **저장**을 눌러요. AI보다 사람이 먼저예요.',
      '2. Write five lines in the answer box below, in order from ①, and press **Save**. The person comes before the AI.',
    ],
    ['   - **① 사람이 더 잘 판단해야 하는 것**', '   - **① What a person needs to judge better**'],
    [
      '   - **② 그중 사람이 혼자 하기 어려운 것**: 여기를 AI가 도와요.',
      '   - **② The part of it that’s hard to do alone**: this is where the AI comes in',
    ],
    [
      '   - **③ AI의 역할과 받는 것**: 역할은 하나, 꼭 필요하면 돕는 역할 하나 더',
      '   - **③ The AI’s role and what it takes in**: one role, and one more to support it if you must',
    ],
    [
      '   - **④ 규칙**: 무엇을 먼저 보여 줄지, 무엇을 위험하다고 볼지 내가 정해요.',
      '   - **④ The rule**: what it shows first, what counts as dangerous. You decide.',
    ],
    ['   - **⑤ 알려 주는 결과**', '   - **⑤ What it gives back**'],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(SHOW_CARD),
    BLANK,
    ['4. **결과물 열기**를 누르고 카드를 읽어 봐요.', '4. Press **Open my work** and read the card.'],
    ['   ☐ 마지막에 정하는 건 AI가 아니라 사람이에요.', '   ☐ A person makes the final call, not the AI.'],
    ['   ☐ ④의 규칙은 내가 정했어요.', '   ☐ You decided on rule ④ yourself.'],
    ['   ☐ ④의 규칙은 ①의 판단을 도와요.', '   ☐ Rule ④ helps with the judgement in ①.'],
    [
      '   ☐ ⑤를 받은 사람은 ①을 더 잘 판단할 수 있어요.',
      '   ☐ Whoever gets ⑤ can judge ① better than before.',
    ],
    BLANK,
    ['### AI가 맡을 수 있는 역할', '### Roles an AI can take'],
    BLANK,
    [
      '예측하기, 추천하기, 분류하기, 찾아내기, 요약하기, 안내하기, 비교하기, 판단 돕기',
      'predict, recommend, classify, detect, summarise, guide, compare, support a decision',
    ],
    BLANK,
    ['### 이렇게 써요', '### What it can look like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> ① 오늘 아침 어느 길로 걸어갈지', '> ① Which way to walk this morning'],
    [
      '> ② 길마다 사고가 얼마나 있었는지 기억해서 비교하기',
      '> ② Remembering the accidents on each street and comparing them',
    ],
    [
      '> ③ 비교하기. 길 이름과 그 길의 사고 기록을 받는다.',
      '> ③ Compare. It takes in street names and their accident records.',
    ],
    [
      '> ④ 걷던 사람이 다친 사고가 많은 길을 먼저 보여 준다.',
      '> ④ Streets where more people on foot were hurt come first.',
    ],
    [
      '> ⑤ 길마다 조심할 점 한 줄. 어느 길로 갈지는 내가 고른다.',
      '> ⑤ One line for each street on what to watch for. I choose the way.',
    ],
  ),
  guidance: studioGuidance(
    3,
    text(
      [
        '이 미션에서 학생은 사람이 판단할 것을 먼저 정하고, 그 판단을 돕는 AI 하나를 설계합니다.',
        'In this mission the student first settles what a person has to judge, then designs one AI that helps with it.',
      ],
      BLANK,
      [
        '`solution.md`의 다섯 줄: ① 사람이 더 잘 판단해야 하는 것, ② 그중 혼자 하기 어려운 것, ③ AI의 역할과 받는 것, ④ 규칙, ⑤ 알려 주는 결과.',
        'The five lines of `solution.md`: ① what a person needs to judge better, ② the part of it that is hard to do alone, ③ the AI’s role and what it takes in, ④ the rule, ⑤ what it gives back.',
      ],
      [
        '①을 저장하기 전에는 역할, 받는 것, 알려 주는 결과를 권하지 않습니다. 부탁하면 사람이 무엇을 더 잘 판단해야 하는지 되묻습니다. ①과 ②가 있으면 그 두 줄을 다듬는 일은 도울 수 있습니다. ③, ④, ⑤는 쓰지 않습니다. 규칙을 물으면 보기를 늘어놓지 않고, 무엇이 먼저 보이면 좋겠는지 묻습니다.',
        'Until ① is saved, propose no role, input or output; asked for one, ask back what a person needs to judge better. Once ① and ② are there, you may help to tidy those two lines. Never write ③, ④ or ⑤. Asked about the rule, list no options and ask what the student would want shown first.',
      ],
      BLANK,
      [
        '카드를 넣어 달라고 하면 `solution.md`를 읽고 `id="ai-card"`인 구역을 "question" 밑에 더합니다. 칸은 네 개입니다: 역할, 받는 것, 규칙, 알려 주는 결과. 줄이 없거나 비어 있는 칸은 채우지 않고 빈칸으로 보여 줍니다. 다섯 줄이 안 되는데 번호도 없으면, 어느 줄이 무엇인지 먼저 한 번 묻습니다.',
        'Asked for the card, read `solution.md` and add a section with `id="ai-card"` below "question". It has four fields: role, input, rule, output. A field whose line is missing or blank stays visibly blank. With fewer than five lines and no numbers, first ask once which line is which.',
      ],
    ),
  ),
  lesson: 'ai-io',
  answer: {
    file: DESIGN_FILE,
    label: { ko: '내 AI 설계 (solution.md)', en: 'My AI’s design (solution.md)' },
    placeholder: text(
      ['① 사람이 더 잘 판단해야 하는 것:', '① What a person needs to judge better:'],
      ['② 그중 사람이 혼자 하기 어려운 것:', '② The part of it that’s hard to do alone:'],
      ['③ AI의 역할과 받는 것:', '③ The AI’s role and what it takes in:'],
      ['④ 규칙:', '④ The rule:'],
      ['⑤ 알려 주는 결과:', '⑤ What it gives back:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '설계를 저장한 다음, 여기서 카드를 부탁해요',
      en: 'Save your design first, then ask for the card here',
    },
    chips: [
      SHOW_CARD,
      {
        ko: 'solution.md에 적힌 것만으로 이 AI가 하는 일을 설명해 줘',
        en: 'Explain what this AI does, going only by solution.md',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-3-design-not-empty',
      capabilityId: 'model.foundation',
      file: DESIGN_FILE,
      name: { ko: 'AI 설계를 적었나요?', en: 'Your AI’s design is written' },
      whatToWrite: {
        ko: '답 칸에 ①부터 다섯 줄을 적고 저장을 눌러요.',
        en: 'Write your five lines in the answer box, beginning with ①, and press Save.',
      },
    }),
    hasSection('ai-card', {
      id: 'zp-3-ai-card-on-page',
      capabilityId: 'evidence.decision',
      name: { ko: '페이지에 AI 카드가 있나요?', en: 'The AI card is on the page' },
      whenFailed: {
        ko: `AI 카드가 아직 페이지에 없어요. 설계를 저장했으면 채팅에 “${SHOW_CARD.ko}”를 보내요.`,
        en: `The AI card isn’t on the page yet. Once your design is saved, send “${SHOW_CARD.en}” in the chat.`,
      },
    }),
  ],
};
