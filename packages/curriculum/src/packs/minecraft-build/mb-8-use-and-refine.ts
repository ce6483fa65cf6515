import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { CONTROLS } from './mb-7-ui-ux';
import { ASK_BACK, ASKING, CHECKING, isNotEmpty, KEEP_THE_GAME, SHARED, stillRuns } from './shared';

const APPLY_AND_TELL = {
  ko: '기능은 그대로 두고 ui.md대로 고쳐 줘. 한 줄마다 어떻게 만들었는지 알려 줘',
  en: 'Keep the features and apply ui.md. For each line, tell me how you built it',
};

export const USE_AND_REFINE: Mission = {
  ...SHARED,
  id: 'mb-8-use-and-refine',
  title: { ko: '8. 써보고 다듬기', en: '8. Use it, then refine' },
  context: minecraftContext('verify-and-refine-ux'),
  targets: [ASKING, CHECKING],
  summary: {
    ko: '게임을 하며 불편한 순간 세 가지를 찾아 다듬어요.',
    en: 'Play, note three annoying moments and smooth them out.',
  },
  brief: text(
    [
      '새 기능은 더하지 않아요. 있는 것을 더 편하게 다듬어요.',
      'No new features this time: you make what’s there easier to use.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 5분쯤 해요. 불편한 순간이 오면 적어 둬요. 세 가지면 돼요.',
      '1. Press **Open my work** and play for about five minutes. Note each annoying moment until you have three.',
    ],
    [
      '2. 하나씩, 됐는지 안 됐는지 확인할 수 있는 문장으로 바꿔요. 이런 식이에요.',
      '2. Turn each one into sentences that are either true or not. Like these:',
    ],
    BLANK,
    ['**핫바** (화면 아래의 블록 칸)', '**Hotbar** (the row of blocks at the bottom)'],
    ['- 고른 칸이 다른 칸보다 크다.', '- The selected slot is bigger than the others.'],
    ['- 고른 칸에 밝은 테두리가 있다.', '- The selected slot has a bright border.'],
    ['- 고른 블록의 이름이 핫바 위에 보인다.', '- The selected block’s name shows above the hotbar.'],
    BLANK,
    ['**조작법**', '**Controls help**'],
    ['- 게임을 처음 시작하면 보인다.', '- It shows when the game first starts.'],
    ['- 시작하고 5초 뒤에 사라진다.', '- It disappears 5 seconds after the start.'],
    BLANK,
    ['**멈춤**', '**Pause**'],
    [
      '- ESC를 누르면 화면 가운데에 멈춤 메뉴가 뜬다.',
      '- ESC shows a pause menu in the middle of the screen.',
    ],
    ['- 멈춘 동안에는 움직이지 않는다.', '- I can’t move while the game is paused.'],
    ['- 화면을 누르면 게임으로 돌아간다.', '- A click on the screen takes me back to the game.'],
    BLANK,
    [
      '3. 이 글 끝의 답 칸에 지난번 글이 들어 있어요. 그 끝에 더하고 **저장**을 눌러요.',
      '3. What you wrote last time is in the answer box below. Add your sentences at the end and press **Save**.',
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this sentence in the chat.'],
    BLANK,
    quoted(APPLY_AND_TELL),
    BLANK,
    ['5. 다시 해 보고 하나씩 확인해요.', '5. Play again and check:'],
    BLANK,
    ['☐ 적은 문장이 모두 그대로 됐나요?', '☐ Is every sentence you wrote true now?'],
    ['☐ 불편했던 세 순간이 편해졌나요?', '☐ Are your three moments less annoying?'],
    ['☐ 전에 되던 것이 그대로 되나요?', '☐ Does everything from before still work?'],
    ['☐ 같은 기능인데 쓰기가 더 쉬워졌나요?', '☐ Are the same features easier to use?'],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 불편한 순간을 확인할 수 있는 문장으로 바꾸고, 고친 것을 하나씩 확인합니다.',
        'In this mission the student turns awkward moments into sentences that can be checked, and then checks each one.',
      ],
      BLANK,
      [
        '저장했다고 하면 맨 위의 `ui.md`를 읽고 반영합니다. 게임에서 할 수 있는 일은 바꾸지 않습니다. 멈춤처럼 상태가 있는 UI는 지금 어떤 상태인지 분명히 보여 줍니다. 멈춘 동안에는 아무것도 움직이지 않고, 돌아가는 방법이 화면에 보입니다.',
        'Once it is saved, read `ui.md` at the top of the project and apply it. Do not change what the player can do. A UI with a state, such as pause, makes that state unmistakable: nothing moves while paused, and the way back is shown on screen.',
      ],
      BLANK,
      [
        '끝나면 문장마다 한 줄씩 어떻게 만들었는지 말합니다. 예: "고른 칸이 크다: 1.15배로 키우고 2px 흰 테두리를 넣었어요." 학생이 그 목록을 보며 확인합니다.',
        'Afterwards say in one line for each sentence how it was built, such as "Selected slot is bigger: scaled 1.15 times, with a 2px white border." The student checks against that list.',
      ],
      ASK_BACK,
    ),
    KEEP_THE_GAME,
  ),
  lesson: 'ui-ux',
  answer: {
    file: CONTROLS.file,
    label: { ko: '조작 설명서 다듬기 (ui.md)', en: 'Refine your controls spec (ui.md)' },
    placeholder: {
      ko: '불편한 순간을 확인할 수 있는 문장으로 바꿔 적어요.',
      en: 'Turn each annoying moment into a sentence you can check.',
    },
  },
  prompt: {
    placeholder: {
      ko: '답 칸에 더한 다음, 여기서 고쳐 달라고 해요',
      en: 'Add your sentences first, then ask for them here',
    },
    chips: [APPLY_AND_TELL, { ko: '게임을 다시 열어 줘', en: 'Open the game again' }],
  },
  artifact: 'index.html',
  checks: [isNotEmpty(CONTROLS), stillRuns('evaluation')],
};
