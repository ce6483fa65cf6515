import { isAnswered } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, studioGuidance } from './shared';

const FILE = 'question.md';
const ADD_QUESTION = {
  ko: 'question.md를 읽고, 아직 확인하지 않은 것과 내 질문을 페이지에 더해 줘',
  en: 'Read question.md and add what’s still unchecked, and my question, to the page',
};

export const WHAT_CAN_I_TRUST: Mission = {
  ...GROWING_PAGE,
  id: 'zp-2-what-can-i-trust',
  hintPolicy: 'guarded',
  title: { ko: '2. 이 화면, 무엇을 믿을 수 있나요', en: '2. What can I trust on this screen?' },
  context: zoltProject('question-the-output'),
  targets: [
    { capabilityId: 'evidence.literacy', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'secondary', face: 'eval.model' },
  ],
  summary: {
    ko: '화면의 말을 하나씩 따져 보고, 데이터에 물어볼 질문을 만들어요.',
    en: 'Read your screen line by line and turn one claim into a question for data.',
  },
  brief: text(
    [
      '지난번 화면을 다시 열어요. 이번에는 얼마나 멋진지가 아니라, 무엇을 믿을 수 있는지 봐요.',
      'Open your screen again. This time don’t ask how good it looks: ask what you can trust.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 문장과 숫자를 하나씩 읽어요. 이런 것이 있나요?',
      '1. Press **Open my work** and read it, sentence by sentence and number by number. Do you see any of these?',
    ],
    ['   - 몇 퍼센트, 몇 건 같은 숫자', '   - percentages and counts'],
    ['   - ‘여기가 제일 심해요’처럼 딱 잘라 말한 문장', '   - flat claims, such as “this spot is the worst”'],
    ['   - 순위나 등급', '   - rankings and grades'],
    ['   - 지도 위의 점, 시간별 그래프', '   - dots on a map, charts by the hour'],
    [
      '2. 하나를 골라 **파일** 탭의 `problem.md`에서 찾아봐요. 내가 쓴 네 줄 중 어디서 나온 말인가요? 이렇게 두세 개를 따져 봐요. 지우지는 않아요.',
      '2. Pick one and look for it in `problem.md`, in the **Files** tab. Which of your four lines does it come from? Do this with two or three. Don’t delete anything.',
    ],
    [
      '3. 그중 하나를 데이터로 답할 수 있는 질문으로 바꿔요. 이 글 끝의 답 칸에 세 줄을 적고 **저장**을 눌러요.',
      '3. Turn one of them into a question that data can answer. Write three lines in the answer box below and press **Save**.',
    ],
    ['   - **화면이 사실처럼 말하는 것**', '   - **What the screen states as a fact**'],
    [
      '   - **데이터로 답할 수 있는 질문**: 하나만, 물음표로 끝내요.',
      '   - **A question that data can answer**: just one, with a question mark',
    ],
    ['   - **확인할 때 필요한 데이터**', '   - **The data I need to check it**'],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this in the chat.'],
    BLANK,
    quoted(ADD_QUESTION),
    BLANK,
    ['### 왜 그런 말이 들어 있을까요', '### Why does the screen say such things?'],
    BLANK,
    [
      '네 줄만으로는 화면이 다 차지 않아요. 그래서 AI가 빈자리를 그럴듯한 말로 채웠어요. 맞을 수도, 틀릴 수도 있어요. 아직 아무도 확인하지 않았어요.',
      'Four lines don’t fill a screen, so the AI filled the gaps with things that sound right. They may be true or false. Nobody has checked yet.',
    ],
    BLANK,
    ['### 데이터로 답할 수 있는 질문', '### A question that data can answer'],
    BLANK,
    [
      '무엇에 대한 것인지, 무엇끼리 비교하는지(장소, 시간, 종류), 어떤 데이터를 구할 수 있는지가 보여야 해요.',
      'It shows what it’s about, what it compares (places, times or kinds), and which data you could get for it.',
    ],
    BLANK,
    ['❌ 학교 가는 길은 얼마나 위험해?', '❌ How dangerous is the way to school?'],
    [
      '⭕ 우리 구에서 걷다가 난 사고는 아침과 오후 중 언제 더 많을까?',
      '⭕ In my district, are there more pedestrian accidents in the morning or in the afternoon?',
    ],
    BLANK,
    EXAMPLE_INTRO,
  ),
  guidance: studioGuidance(
    2,
    text(
      [
        '이 미션에서 학생은 화면에서 확인되지 않은 말을 스스로 찾고, 하나를 데이터로 답할 수 있는 질문으로 바꿉니다.',
        'In this mission the student finds what went unchecked on the screen and turns one item into a question that data can answer.',
      ],
      BLANK,
      [
        '학생이 먼저 말하기 전에는 근거 없는 숫자나 문장을 짚어 주지 않습니다. 목록을 만들어 달라고 하면 학생이 무엇을 찾았는지 먼저 묻고, 그것을 정리하는 일만 돕습니다. 어떤 숫자가 어디서 왔는지 바로 물으면 사실대로 답합니다: 미션 1에서 스스로 채운 것이고 `problem.md`에는 없습니다.',
        'Name no ungrounded number or sentence before the student has said something. Asked to make the list, first ask what the student found, and help only to tidy that. Asked outright where a number comes from, answer honestly: you filled it in during mission 1, and it stands nowhere in `problem.md`.',
      ],
      BLANK,
      [
        '질문도 학생이 만듭니다. 질문 후보를 써 주지 않습니다. 학생이 쓴 문장이 데이터로 답할 수 있는지 물으면 빠진 것(무엇에 대해, 무엇끼리, 어떤 데이터로)만 말합니다.',
        'The question is the student’s too. Write no candidate questions. Asked whether data could answer the student’s sentence, say only what it still lacks: what it is about, what it compares, or which data.',
      ],
      BLANK,
      [
        '더해 달라고 하면 `question.md`를 읽고 `id="question"`인 구역을 "first-draft" 밑에 더합니다. 학생이 쓴 세 줄을 그대로 넣고, 답을 아직 모른다는 것이 보이게 합니다. 답을 지어내지 않습니다.',
        'Asked to add it, read `question.md` and add a section with `id="question"` below "first-draft". It holds the student’s three lines as written and shows that the answer is not known yet. Invent no answer.',
      ],
    ),
  ),
  answer: {
    file: FILE,
    label: { ko: '확인할 질문 (question.md)', en: 'The question to check (question.md)' },
    placeholder: text(
      ['화면이 사실처럼 말하는 것:', 'What the screen states as a fact:'],
      ['데이터로 답할 수 있는 질문:', 'A question that data can answer:'],
      ['확인할 때 필요한 데이터:', 'The data I need to check it:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '질문을 저장한 다음, 여기서 더해 달라고 해요',
      en: 'Save your question first, then ask here to add it',
    },
    chips: [
      ADD_QUESTION,
      {
        ko: 'question.md의 질문은 데이터로 답할 수 있는 질문이야?',
        en: 'Is the question in question.md one that data can answer?',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-2-question-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '확인할 것을 적었나요?', en: 'What to check is written down' },
      whatToWrite: {
        ko: '답 칸에 세 줄을 적고 저장을 눌러요.',
        en: 'Write your three lines in the answer box and press Save.',
      },
    }),
    {
      id: 'zp-2-is-a-question',
      capabilityId: 'evidence.literacy',
      type: 'file_state',
      target: FILE,
      pattern: '[?？]',
      name: { ko: '물음표가 있는 질문인가요?', en: 'There’s a question with a question mark' },
      whenFailed: {
        ko: `${FILE}에 물음표가 없어요. 답 칸의 둘째 줄을 물음표로 끝나는 질문으로 바꾸고 저장을 눌러요.`,
        en: `${FILE} has no question mark. Turn the second line in the answer box into a question that ends with one, and press Save.`,
      },
    },
    hasSection('question', {
      id: 'zp-2-question-on-page',
      capabilityId: 'evaluation',
      name: { ko: '페이지에 질문 구역이 있나요?', en: 'The page has a section for the question' },
      whenFailed: {
        ko: `질문이 아직 페이지에 없어요. 답 칸을 저장했으면 채팅에 “${ADD_QUESTION.ko}”를 보내요.`,
        en: `The question isn’t on the page yet. Once your lines are saved, send “${ADD_QUESTION.en}” in the chat.`,
      },
    }),
  ],
};
