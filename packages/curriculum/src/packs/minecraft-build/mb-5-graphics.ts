import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { ASKING, isNotEmpty, isSaved, KEEP_THE_GAME, type OwnText, SHARED, stillRuns } from './shared';

const RESTYLE = {
  ko: 'prd.md의 기능은 그대로 두고, 화면만 graphics.md대로 바꿔 줘',
  en: 'Keep the features in prd.md and change only the look to match graphics.md',
};

export const LOOK: OwnText = {
  id: 'look',
  file: 'graphics.md',
  name: { ko: '화면 설명서', en: 'look spec' },
  whatToWrite: {
    ko: '답 칸에 화면을 어떻게 바꿀지 적고 저장을 눌러요.',
    en: 'In the answer box, write how the game should look. Then press Save.',
  },
};

export const GRAPHICS: Mission = {
  ...SHARED,
  id: 'mb-5-graphics',
  title: { ko: '5. 화면 바꾸기', en: '5. Change how it looks' },
  context: minecraftContext('style-and-polish'),
  targets: [ASKING],
  summary: {
    ko: '스위치를 켜고 끄며 마음에 드는 모습을 찾아 내 게임에 옮겨요.',
    en: 'Flip switches until you like what you see, then bring that look to your game.',
  },
  brief: text(
    ['이번에는 게임이 어떻게 보일지 정해요.', 'This time you decide what your game looks like.'],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 작은 3D 세상 옆에 Texture, Lighting, Shadow, Fog 같은 스위치가 여덟 개 있어요. 켜고 꺼 봐요.',
      '1. Press **Open lesson**. Beside a small 3D world there are eight switches, such as Texture, Lighting, Shadow and Fog. Flip them.',
    ],
    [
      '2. 스위치를 켤 때마다 AI에게 할 말이 한 문장씩 생겨요. 마음에 드는 것만 켜 두고 **문장 복사**를 눌러요.',
      '2. Each switch that’s on adds a sentence for the AI. Leave on only what you like and press **Copy**.',
    ],
    [
      '3. 아래 답 칸에 붙여 넣고 **저장**을 눌러요. 내 말로 고쳐도 돼요.',
      '3. Paste it into the answer box below and press **Save**. You can put it in your own words.',
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this sentence in the chat.'],
    BLANK,
    quoted(RESTYLE),
    BLANK,
    [
      '5. **결과물 열기**를 눌러요. 수업에서 켠 것이 내 게임에도 보이나요?',
      '5. Press **Open my work**. Does your game now show everything you switched on in the lesson?',
    ],
    BLANK,
    [
      '직접 쓸 때는 무엇을 어떻게 바꿀지 적어요. ‘예쁘게’라고만 하면 무엇이 예쁜지는 AI가 정해요.',
      'When you write your own, say what to change and how. Ask for “pretty” and the AI decides what’s pretty.',
    ],
    BLANK,
    ['❌ 그래픽 좋게 해 줘.', '❌ Make the graphics better.'],
    [
      '⭕ 잔디, 흙, 돌에 서로 다른 픽셀 무늬를 넣어 줘.',
      '⭕ Give grass, dirt and stone each their own pixel pattern.',
    ],
    [
      '⭕ 해 질 녘처럼 낮은 데서 주황색 빛이 비치게 해 줘.',
      '⭕ Make the light low and orange, like in the evening.',
    ],
    ['⭕ 멀리 있는 블록은 안개에 흐려지게 해 줘.', '⭕ Make faraway blocks fade into fog.'],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 게임의 모습을 말로 정하는 법을 배웁니다.',
        'In this mission the student learns to decide the look of a game in words.',
      ],
      BLANK,
      [
        '`graphics.md`가 생기기 전에는 보이는 것을 아무것도 바꾸지 않습니다. 바꿔 달라고 하면 먼저 답 칸에 적고 저장해 달라고 합니다. 저장했다고 하면 맨 위의 `prd.md`와 `graphics.md`를 읽고 보이는 것만 바꿉니다. 조작, 블록 놓기와 부수기, 점프는 그대로입니다.',
        'Change nothing visible before `graphics.md` exists; asked to, have the student write it in the answer box and save it first. Once it is saved, read `prd.md` and `graphics.md` at the top of the project and change only what is seen. Controls, placing and breaking blocks, and jumping stay as they are.',
      ],
      BLANK,
      [
        '무늬는 코드로 그린 `CanvasTexture`로 만듭니다. 그림 파일을 쓰지 않고 `generate_image`도 쓰지 않습니다. Three.js와 `three/addons`는 CDN에서 불러와도 됩니다. 그림자는 `renderer.shadowMap`, 안개는 `scene.fog`, 후처리는 `EffectComposer`로 만듭니다. 게임이 다른 기술로 되어 있으면 그 기술로 같은 것을 만듭니다.',
        'Draw textures in code as a `CanvasTexture`: no image files and no `generate_image`. Three.js and `three/addons` may come from a CDN. Use `renderer.shadowMap` for shadows, `scene.fog` for fog and `EffectComposer` for post-processing. In a game built with another technology, make the same with that one.',
      ],
    ),
    KEEP_THE_GAME,
  ),
  lesson: 'graphics-3d',
  answer: {
    file: LOOK.file,
    label: { ko: '화면 설명서 (graphics.md)', en: 'Look spec (graphics.md)' },
    placeholder: text(
      [
        '수업에서 복사한 문장을 붙여 넣거나 직접 적어요.',
        'Paste the sentences from the lesson, or write your own.',
      ],
      ['예: 물에 하늘이 비치게 해 줘.', 'Example: Make the water reflect the sky.'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '답 칸에 저장한 다음, 여기서 바꿔 달라고 해요',
      en: 'Save the look first, then ask for it here',
    },
    chips: [
      RESTYLE,
      { ko: '지금 내 게임의 빛은 어디서 비쳐?', en: 'Where does the light in my game come from right now?' },
    ],
  },
  artifact: 'index.html',
  checks: [isSaved(LOOK), isNotEmpty(LOOK), stillRuns('workflow.prompt')],
};
