/*
 * Defines the mission in which a student decides whether today's counting and dividing was machine
 * learning, and where it sits among AI and data science. The student's three lines come first,
 * then a chat sentence has the AI draw the section "ds-ai-map". The drawing has a fixed part and a
 * free part: the circles show the usual division whatever the student wrote, while the two dots
 * follow the student's own judgement. The brief explains the terms openly, so what is left to the
 * student is applying them to the day's work.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { libraryData } from './context';
import { ds1Guidance } from './rules';
import { PAGE } from './shared';

/**
 * Links the answer box to the check that reads the same file. The chat sentence, the instructions
 * and the box label contain the name as plain text and don't follow a change made here.
 */
const FILE = 'ai.md';
/**
 * Points the AI to the saved file, so the student's reasoning doesn't have to be repeated in the
 * chat. The second half matters as much as the first: it asks for the examples where the student
 * put them, which matches the instruction not to move a dot that looks misplaced. The brief, the
 * chip and the failure message of the map check all use this one text.
 */
const DRAW = {
  ko: 'ai.md를 읽고 AI 지도를 그려 줘. 내가 쓴 예는 내가 말한 자리에 놓아 줘',
  en: 'Read ai.md and draw the AI map. Put my examples where I said they belong',
};

/**
 * The instructions refer to the answer by position: the first line holds how AI and machine
 * learning relate, the second places the dot for today's work, the third the dot for the imagined
 * machine learning. That order comes from the placeholder in the mission below, so reordering it
 * there would put the dots by the wrong sentences. Mistakes are handled in two ways. If the first
 * line has the relation backwards, the circles are still drawn correctly and the AI says so once;
 * a doubtful dot stays where it is and prompts one question.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 오늘 한 일이 AI, 머신러닝, 데이터 과학 가운데 어디에 놓이는지 스스로 정합니다.',
    'In this mission the student decides where today’s work sits among AI, machine learning and data science.',
  ],
  BLANK,
  [
    '`ai.md`가 저장되기 전에는 지도를 그리지 않습니다. 오늘 한 일이 머신러닝이냐고 물으면 먼저 학생의 생각을 묻고, 예시를 보고 규칙을 스스로 찾았는지 되묻습니다.',
    'Draw no map before `ai.md` is saved. Asked whether today’s work was machine learning, first have the student say what they think, then hand it back: did it look at examples and find the rules itself?',
  ],
  BLANK,
  [
    '뜻을 물으면 정확히 답합니다. AI는 넓은 분야이고, 사람이 규칙을 모두 적은 것도 AI일 수 있습니다. 머신러닝은 AI 안의 한 방법입니다. 머신러닝이 AI를 품는다거나 AI가 머신러닝의 한 갈래라고 말하지 않습니다. 데이터 과학은 머신러닝과 겹치고, 머신러닝 없이 세고 나누고 비교하는 것도 데이터 과학입니다. 책마다 경계가 조금씩 다르므로 흔히 나누는 방법이라고 말하고, 꼭 그렇다고 하지 않습니다. 물으면 스스로가 머신러닝으로 만든 AI라고 말해도 됩니다. 다만 도구가 AI인 것과 방법이 AI인 것은 따로 말합니다.',
    'Asked what the words mean, answer accurately. AI is the broad field, and something with rules written by people can be AI. Machine learning is one method inside AI; never say that machine learning contains AI or that AI is a branch of it. Data science overlaps machine learning, and counting, dividing and comparing without it is data science too. Textbooks draw the borders a little differently: present this as the usual division, not as absolute. Asked, you may say that you are an AI built with machine learning, but keep the tool being AI apart from the method being AI.',
  ],
  BLANK,
  [
    '그려 달라고 하면 "ds-source" 바로 위에 "ds-ai-map" 구역을 더하고, 제목 바로 다음에 인라인 SVG로 원 세 개를 그립니다: 큰 원 "AI", 그 안에 작은 원 "머신러닝", 그리고 머신러닝 원과 겹치면서 AI 원 밖으로도 나가는 원 "데이터 과학". 이름은 SVG `<text>`로 써도 됩니다. 학생이 무엇을 썼든 원은 언제나 이렇게 그립니다.',
    'Asked to draw it, add the section "ds-ai-map" directly above "ds-source" and draw three circles in inline SVG directly after its heading: a large circle "AI", a smaller circle "Machine learning" inside it, and a circle "Data science" that overlaps the machine-learning circle and reaches outside the AI circle. The names may be SVG `<text>`. Draw the circles this way whatever the student wrote.',
  ],
  [
    '그다음 점 두 개를 `ai.md`가 말하는 자리에 놓습니다: "오늘 1등 가리기"는 둘째 줄의 판단대로, "내가 떠올린 머신러닝"은 셋째 줄대로. 점 옆에 학생의 말을 짧게, 글자 그대로 인용합니다.',
    'Then place two dots where `ai.md` puts them: "Finding today\'s top spot" by the judgement of the second line, "Machine learning I thought of" by the third. Beside each dot quote the student’s sentence, short and exact.',
  ],
  BLANK,
  [
    '첫째 줄이 AI와 머신러닝의 안팎을 거꾸로 썼으면 원은 바르게 그리고, 대화에서 한 번만 말해 학생이 `ai.md`를 고치게 합니다. 점이 잘못 놓인 것 같아도 옮기지 않고, 예시를 보고 규칙을 스스로 찾았는지 한 번만 묻습니다. `ai.md`가 비어 있으면 먼저 적어 달라고 합니다.',
    'If the first line has AI and machine learning the wrong way round, still draw the circles correctly, say so once in the conversation and let the student change `ai.md`. Do not move a dot that looks misplaced: ask once whether that looked at examples and found the rules itself. If `ai.md` is empty, ask the student to write in it first.',
  ],
);

/**
 * The map check looks for `<svg` in connection with the "ai-map" section, which is why the
 * instructions insist on inline SVG: a picture loaded through an `<img>` element wouldn't contain
 * that text. It shows that a drawing is there, not that the circles or dots sit correctly. The two
 * checks follow the order of the work, first the saved answer, then the map, and the failure
 * message of the second reminds the student to save before sending the sentence. Fields set here
 * replace any of the same name from GROWING_PAGE.
 */
export const AI_MAP: Mission = {
  ...GROWING_PAGE,
  id: 'ds1-7-ai-map',
  hintPolicy: 'guarded',
  title: { ko: '7. AI 지도에서 자리 찾기', en: "7. Find today's spot on the AI map" },
  context: libraryData('place-ai-and-ml', 'none'),
  targets: [{ capabilityId: 'model.foundation', targetLevel: 2, weight: 'primary' }],
  summary: {
    ko: 'AI 지도를 보고, 오늘 한 일이 어디에 놓이는지 정해요.',
    en: 'Look at the AI map and decide where today’s work belongs.',
  },
  brief: text(
    [
      'AI가 줄곧 도와줬어요. 그럼 1등을 찾은 방법도 AI였을까요?',
      'An AI has helped you all along. So was the method that found the top spot AI too?',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 사람이 정한 규칙과 예시에서 찾은 규칙을 비교하고, 카드를 원 위에 놓아 봐요.',
      '1. Press **Open lesson**. Compare a rule that people set with one found from examples, then place the cards on the circles.',
    ],
    [
      '2. 이 글 끝의 답 칸에 세 줄을 적고 **저장**을 눌러요.',
      '2. Write three lines in the answer box below and press **Save**.',
    ],
    [
      '   - **AI와 머신러닝**: 둘이 어떤 관계인지 내 말로',
      '   - **AI and machine learning**: how the two are related, in your own words',
    ],
    [
      '   - **오늘 쓴 방법**: 머신러닝이었는지 아닌지, 왜 그런지',
      '   - **Today’s method**: was it machine learning or not, and why?',
    ],
    [
      '   - **머신러닝이라면**: 이 표로 무엇을 배울 수 있을지, 그러려면 어떤 데이터가 더 있어야 할지',
      '   - **With machine learning**: what it could learn from this table, and what other data it would need',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(DRAW),
    BLANK,
    [
      '4. **결과물 열기**를 눌러요. 내 예가 내가 생각한 자리에 있나요?',
      '4. Press **Open my work**. Are your examples where you meant them to be?',
    ],
    BLANK,
    ['## 세 개의 원', '## Three circles'],
    BLANK,
    [
      '- **AI**는 사람의 지능이 있어야 한다고 여기던 일을 컴퓨터가 흉내 내게 하는 넓은 분야예요. 알아보기, 말 알아듣기, 판단하기 같은 일이에요. 규칙을 사람이 다 적어도 AI일 수 있어요.',
      '- **AI** is the broad field of having computers imitate what was long thought to take human intelligence: recognising things, understanding speech, making judgements. It can be AI even if people wrote every rule.',
    ],
    [
      '- **머신러닝**은 AI 안에 있는 한 방법이에요. 컴퓨터가 예시 데이터를 보고 규칙을 스스로 찾아요. 그래서 머신러닝은 모두 AI지만, AI가 모두 머신러닝은 아니에요. 거꾸로 적은 글도 있으니 조심해요.',
      '- **Machine learning** is one method inside AI: the computer looks at example data and finds the rules itself. So all machine learning is AI, but not all AI is machine learning. Some texts have it the wrong way round.',
    ],
    [
      '- **데이터 과학**은 머신러닝을 쓸 때도 있어요. 지난 기록으로 다음 달을 미리 짐작할 때처럼요. 하지만 세고, 나누고, 비교해서 답할 때도 많아요. 그래서 원이 머신러닝과 겹치고, AI 밖으로도 나가요.',
      '- **Data science** sometimes uses machine learning, say to predict next month from past records. But often it answers by counting, dividing and comparing. So its circle overlaps machine learning and also reaches outside AI.',
    ],
    BLANK,
    ['## 도구와 방법은 달라요', '## The tool isn’t the method'],
    BLANK,
    [
      '오늘 쓴 도구는 AI예요. 방법은 나누고 비교하기였고, 그건 계산기로도 할 수 있어요. 헷갈리면 하나만 물어봐요. **예시를 보고 규칙을 스스로 찾았나요?**',
      'Today’s tool was an AI. The method was dividing and comparing, which a calculator can do. If you’re unsure, ask one thing: **did it look at examples and find the rules itself?**',
    ],
  ),
  guidance: ds1Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'ds-ai-circles',
  answer: {
    file: FILE,
    label: { ko: '오늘 한 일의 자리 (ai.md)', en: 'Where today’s work belongs (ai.md)' },
    placeholder: text(
      ['AI와 머신러닝:', 'AI and machine learning:'],
      ['오늘 쓴 방법:', 'Today’s method:'],
      ['머신러닝이라면:', 'With machine learning:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '내 생각을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your lines in the answer box, then ask here',
    },
    chips: [DRAW],
  },
  checks: [
    isAnswered({
      id: 'ds1-7-ai-not-empty',
      capabilityId: 'model.foundation',
      file: FILE,
      name: { ko: '오늘 한 일의 자리를 적었나요?', en: 'You wrote where today’s work belongs' },
      whatToWrite: {
        ko: '답 칸에 내 생각을 적고 저장을 눌러요. 내 말로 쓰면 돼요.',
        en: 'In the answer box, write what you think in your own words. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds1-7-map-drawn',
      capabilityId: 'model.foundation',
      pattern: PAGE.holds('ai-map', '<svg'),
      name: { ko: 'AI 지도가 페이지에 그려져 있나요?', en: 'The AI map is drawn on the page' },
      whenFailed: {
        ko: `아직 지도가 없어요. 답 칸을 저장했으면 채팅에 “${DRAW.ko}”를 보내요.`,
        en: `There’s no map yet. Once your lines are saved, send “${DRAW.en}” in the chat.`,
      },
    },
  ],
};
