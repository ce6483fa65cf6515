import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import {
  ASK_BACK,
  ASKING,
  CHECKING,
  isNotEmpty,
  isSaved,
  KEEP_THE_GAME,
  type OwnText,
  SHARED,
  stillRuns,
} from './shared';

const ONLY_THE_USE = {
  ko: '기능과 모습은 그대로 두고, ui.md대로 UI와 UX만 바꿔 줘',
  en: 'Keep the features and the look, and change only the UI and UX to match ui.md',
};

export const CONTROLS: OwnText = {
  id: 'ui',
  file: 'ui.md',
  name: { ko: '조작 설명서', en: 'controls spec' },
  whatToWrite: {
    ko: '답 칸에 헷갈린 순간과 바꿀 것을 적고 저장을 눌러요.',
    en: 'In the answer box, write what confused you and what should change. Then press Save.',
  },
};

export const UI_UX: Mission = {
  ...SHARED,
  id: 'mb-7-ui-ux',
  title: { ko: '7. 사용하는 방법 바꾸기', en: "7. Change how it's used" },
  context: minecraftContext('ui-ux'),
  targets: [ASKING, CHECKING],
  summary: {
    ko: '게임을 하다가 헷갈린 순간을 찾아 바꿔요.',
    en: 'Find a moment in your game that left you confused, and change it.',
  },
  brief: text(
    [
      '할 수 있는 일은 그대로 두고, 게임을 덜 헷갈리게 만들어요.',
      'Make your game less confusing without changing what you can do in it.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 블록을 누르고 숫자 키 1~5를 누르면서 스위치를 켜고 꺼 봐요. 고른 블록이 눈에 띄나요? 조작법은 필요할 때만 보이나요? 할 때마다 게임이 반응하나요?',
      '1. Press **Open lesson**. Click blocks and press keys 1 to 5 while you flip the switches. Does the selected block stand out? Do the controls show only when you need them? Does the game respond to what you do?',
    ],
    [
      '2. **결과물 열기**를 누르고 내 게임을 해요. ‘어, 뭐지?’ 하고 멈칫한 순간을 하나 찾아요.',
      '2. Press **Open my work** and play your own game. Find one moment that made you go “wait, what?”',
    ],
    [
      '3. 그 순간이 어떻게 바뀌면 좋을지 아래 답 칸에 적고 **저장**을 눌러요. 수업의 문장을 가져와도 돼요.',
      '3. In the answer box below, write how that moment should change, then press **Save**. You can use sentences from the lesson too.',
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this sentence in the chat.'],
    BLANK,
    quoted(ONLY_THE_USE),
    BLANK,
    [
      '5. 다시 해 봐요. 같은 자리에서 또 멈칫하나요?',
      '5. Play again. Do you still stumble at the same spot?',
    ],
    BLANK,
    [
      '화면에 보이는 칸, 글자, 버튼이 **UI**예요. 그걸 쓰면서 느끼고 알게 되는 것이 **UX**예요.',
      'The slots, words and buttons you see are the **UI**. What you feel and understand while using them is the **UX**.',
    ],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 게임을 하다 헷갈린 순간을 찾아 무엇이 바뀌어야 하는지 씁니다.',
        'In this mission the student finds a moment of confusion in the game and writes down what should change.',
      ],
      BLANK,
      [
        '저장했다고 하면 맨 위의 `ui.md`를 읽고 쓰는 경험만 바꿉니다: HUD, 안내, 강조, Feedback, Hierarchy. 조작법처럼 처음에만 필요한 것은 시간이 지나거나 첫 입력이 오면 사라지게 하고, 고른 칸처럼 지금 중요한 것은 눈에 띄게 합니다.',
        'Once it is saved, read `ui.md` at the top of the project and change only the experience: HUD, hints, emphasis, Feedback, Hierarchy. What is needed only at first, such as the controls help, goes away after a time or at the first input. What matters now, such as the selected slot, stands out.',
      ],
      BLANK,
      [
        '바꾼 것은 값으로 말합니다. 예: "고른 칸에 2px 흰 테두리를 넣었고, 조작법은 처음 움직인 뒤 오른쪽 아래로 옮겨 가요."',
        'Report with values, such as "The selected slot has a 2px white border, and the help moves to the bottom right after the first move."',
      ],
      ASK_BACK,
    ),
    KEEP_THE_GAME,
  ),
  lesson: 'ui-ux',
  answer: {
    file: CONTROLS.file,
    label: { ko: '조작 설명서 (ui.md)', en: 'Controls spec (ui.md)' },
    placeholder: text(
      ['헷갈린 순간과, 어떻게 바뀌면 좋을지 적어요.', 'Write what confused you and how it should change.'],
      [
        '예: 버스가 왔는지 몰랐어요. 도착하면 번호를 크게 보여 주세요.',
        'Example: I couldn’t tell that the bus was here. Show its number big when it arrives.',
      ],
    ),
  },
  prompt: {
    placeholder: {
      ko: '답 칸에 저장한 다음, 여기서 바꿔 달라고 해요',
      en: 'Save what should change, then ask for it here',
    },
    chips: [
      ONLY_THE_USE,
      {
        ko: '지금 화면에 보이는 것들이 무슨 뜻인지 알려 줘',
        en: 'Tell me what the things on the screen mean',
      },
    ],
  },
  artifact: 'index.html',
  checks: [isSaved(CONTROLS), isNotEmpty(CONTROLS), stillRuns('evaluation')],
};
