import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { ASKING, isNotEmpty, isSaved, KEEP_THE_GAME, type OwnText, SHARED, stillRuns } from './shared';

const ADD_RESPONSES = {
  ko: '기능, 모습, 조작은 그대로 두고 feel.md에 적은 반응만 더해 줘',
  en: 'Keep the features, look and controls, and add only the responses in feel.md',
};

const FEEL: OwnText = {
  id: 'feel',
  file: 'feel.md',
  name: { ko: '느낌 설명서', en: 'feel spec' },
  whatToWrite: {
    ko: '동작 하나를 골라, 게임이 어떻게 반응할지 답 칸에 적고 저장을 눌러요.',
    en: 'In the answer box, write how the game should respond to one action. Then press Save.',
  },
};

export const GAME_FEEL: Mission = {
  ...SHARED,
  id: 'mb-9-game-feel',
  title: { ko: '9. 느낌 바꾸기', en: '9. Change how it feels' },
  context: minecraftContext('game-feel'),
  targets: [ASKING],
  summary: {
    ko: '밋밋한 동작 하나를 골라 게임이 기분 좋게 반응하게 해요.',
    en: 'Pick an action that feels flat and have the game respond to it.',
  },
  brief: text(
    [
      '하는 일은 똑같은데 손맛이 다른 게임을 만들어요.',
      'Make the same actions feel better without changing what they do.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 클릭, 오른쪽 클릭, 스페이스를 번갈아 하면서 Animation, Particle, Sound, Camera를 켜고 꺼 봐요.',
      '1. Press **Open lesson**. Click, right-click and press space while you switch Animation, Particle, Sound and Camera on and off.',
    ],
    [
      '2. **결과물 열기**를 누르고 내 게임을 해요. 밋밋하게 느껴지는 동작을 하나 골라요.',
      '2. Press **Open my work** and play your own game. Pick one action that feels flat.',
    ],
    [
      '3. 게임이 그 동작에 어떻게 반응하면 좋을지 아래 답 칸에 적고 **저장**을 눌러요. 수업의 문장을 가져와도 돼요. 이런 식이에요.',
      '3. In the answer box below, write how the game should respond to it, then press **Save**. You can use sentences from the lesson too. Something like this:',
    ],
    BLANK,
    [
      '> 블록을 부수면 작은 픽셀 조각이 튀었다가 0.5초쯤 뒤에 사라진다. 부수는 방법은 그대로다.',
      '> When a block breaks, small pixel pieces fly out and vanish after about 0.5 seconds. Breaking itself stays the same.',
    ],
    BLANK,
    ['4. 채팅에 이 문장을 보내요.', '4. Send this sentence in the chat.'],
    BLANK,
    quoted(ADD_RESPONSES),
    BLANK,
    [
      '5. 같은 동작을 다시 해 봐요. 하는 일은 같은데 느낌이 달라졌나요?',
      '5. Do the same action again. It does the same thing. Does it feel different?',
    ],
    BLANK,
    [
      '내가 한 일에 게임이 반응할 때의 기분을 **Game Feel**이라고 해요.',
      'How good it feels when a game responds to you is called **Game Feel**.',
    ],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 기능을 바꾸지 않고 게임의 느낌만 바꿔 봅니다.',
        'In this mission the student changes how the game feels without changing what it does.',
      ],
      BLANK,
      [
        '저장했다고 하면 맨 위의 `feel.md`를 읽고 적힌 반응만 더합니다. `prd.md`, `graphics.md`, `ui.md`에 적힌 것은 그대로 지킵니다. 블록 부수기는 여전히 블록을 부술 뿐입니다.',
        'Once it is saved, read `feel.md` at the top of the project and add only the responses written there. Keep what `prd.md`, `graphics.md` and `ui.md` say. Breaking a block still just breaks it.',
      ],
      BLANK,
      [
        '효과는 작고 짧게 만듭니다. 조각은 0.5초, 흔들림은 0.1~0.2초, 카메라 움직임은 몇 픽셀입니다. 소리는 Web Audio로 짧은 진동음을 만들어 냅니다. 소리 파일은 쓰지 않습니다.',
        'Keep effects small and short: pieces for 0.5 s, shakes for 0.1 to 0.2 s, camera moves of a few pixels. Synthesise sounds with Web Audio, as a short oscillator that dies away. Use no audio files.',
      ],
      BLANK,
      [
        '끝나면 같은 동작을 다시 해 보라고 합니다.',
        'Afterwards ask the student to do the same action again.',
      ],
    ),
    KEEP_THE_GAME,
  ),
  lesson: 'game-feel',
  answer: {
    file: FEEL.file,
    label: { ko: '느낌 설명서 (feel.md)', en: 'Feel spec (feel.md)' },
    placeholder: text(
      ['무엇을 하면 게임이 어떻게 반응할지 적어요.', 'Write what you do and how the game should respond.'],
      ['예: 공을 치면 ‘탁’ 소리가 난다.', 'Example: Hitting the ball makes a short “tock”.'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '답 칸에 저장한 다음, 여기서 더해 달라고 해요',
      en: 'Save the response first, then ask for it here',
    },
    chips: [ADD_RESPONSES, { ko: '게임을 다시 열어 줘', en: 'Open the game again' }],
  },
  artifact: 'index.html',
  checks: [isSaved(FEEL), isNotEmpty(FEEL), stillRuns('workflow.prompt')],
};
