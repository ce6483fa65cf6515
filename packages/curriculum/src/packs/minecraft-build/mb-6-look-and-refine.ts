import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { LOOK } from './mb-5-graphics';
import { ASK_BACK, ASKING, CHECKING, isNotEmpty, KEEP_THE_GAME, SHARED, stillRuns } from './shared';

const ONLY_THE_CHANGE = {
  ko: 'graphics.md에서 바뀐 문장만 게임에 반영해 줘',
  en: 'Apply only the sentences that changed in graphics.md',
};

export const LOOK_AND_REFINE: Mission = {
  ...SHARED,
  id: 'mb-6-look-and-refine',
  title: { ko: '6. 눈으로 확인하고 다듬기', en: '6. Look, then refine' },
  context: minecraftContext('verify-and-refine-look'),
  targets: [ASKING, CHECKING],
  summary: {
    ko: '새 화면을 눈으로 살펴보고, 가장 거슬리는 것 하나를 고쳐요.',
    en: 'Take a good look at the new visuals and refine the one thing that bothers you most.',
  },
  brief: text(
    [
      '바뀐 화면을 눈으로 살펴보고, 가장 거슬리는 것 하나를 다듬어요.',
      'Look closely at what changed, then refine the one thing that bothers you most.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 둘러보면서 스스로 물어봐요.',
      '1. Press **Open my work**, walk around and ask yourself:',
    ],
    BLANK,
    ['**Texture** (블록의 무늬)', '**Texture** (the pattern on the blocks)'],
    ['☐ 잔디, 흙, 돌이 한눈에 구별되나요?', '☐ Can you tell grass, dirt and stone apart at once?'],
    ['☐ 가까이 가도 무늬가 또렷한가요?', '☐ Is the pattern still sharp up close?'],
    ['☐ 블록이 많아도 어지럽지 않나요?', '☐ Is it easy on the eye even with lots of blocks?'],
    BLANK,
    ['**Lighting** (빛)', '**Lighting**'],
    ['☐ 빛이 어디서 오는지 알 수 있나요?', '☐ Can you tell where the light comes from?'],
    ['☐ 밝은 면과 어두운 면이 있나요?', '☐ Do blocks have a bright side and a dark side?'],
    ['☐ 원하던 시간대처럼 보이나요?', '☐ Does it look like the time of day you wanted?'],
    BLANK,
    ['**Fog** (안개)', '**Fog**'],
    ['☐ 먼 곳이 흐려지나요?', '☐ Do faraway blocks fade?'],
    ['☐ 가까운 블록은 또렷한가요?', '☐ Are the blocks near you still clear?'],
    ['☐ 안개와 하늘의 색이 이어지나요?', '☐ Do the fog and the sky have matching colours?'],
    BLANK,
    [
      '모두 맞는데도 뭔가 아쉬울 수 있어요. 잘못한 게 아니에요. 봐야 비로소 말할 수 있는 것도 있으니까요.',
      'You may tick every box and still feel that something’s off. That’s fine: some things you can only put into words once you’ve seen the result.',
    ],
    BLANK,
    [
      '2. 가장 거슬리는 것 하나를 골라요. 이 글 끝의 답 칸에서 그 문장을 고치거나 한 줄을 더하고 **저장**을 눌러요.',
      '2. Pick the one thing that bothers you most. In the answer box below, change its sentence or add a line, then press **Save**.',
    ],
    BLANK,
    ['❌ 빛이 이상해.', '❌ The light is weird.'],
    ['⭕ 해를 더 낮추고 하늘을 보라색으로 바꿔 줘.', '⭕ Put the sun lower and make the sky purple.'],
    ['❌ 안개가 별로야.', '❌ I don’t like the fog.'],
    ['⭕ 안개가 지금보다 두 배 먼 곳에서 시작하게 해 줘.', '⭕ Make the fog start twice as far away as now.'],
    BLANK,
    ['3. 채팅에 이 문장을 보내요.', '3. Send this sentence in the chat.'],
    BLANK,
    quoted(ONLY_THE_CHANGE),
    BLANK,
    [
      '4. **결과물 열기**로 다시 봐요. 더 고치고 싶으면 또 하나만 골라요.',
      '4. Look again with **Open my work**. Want to change more? Again, pick just one thing.',
    ],
    BLANK,
    [
      '말이 헷갈리면 **수업 보기**에서 스위치를 다시 켜 봐요.',
      'Not sure what a word means? **Open lesson** and flip its switch again.',
    ],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 결과를 눈으로 보고, 걸리는 것 하나를 정확한 말로 고칩니다.',
        'In this mission the student judges the result by eye and refines one thing in precise words.',
      ],
      BLANK,
      [
        '맨 위의 `graphics.md`를 읽고 바뀐 문장만 반영합니다. 학생이 하나를 바꿨으면 그 하나만 바꿉니다. 다른 빛, 색, 안개 설정과 `prd.md`의 기능은 건드리지 않습니다. 바꾼 것은 값으로 말합니다. 예: "하늘색을 #8a6fb0으로, 해의 높이를 15°로 바꿨어요."',
        'Read `graphics.md` at the top of the project and apply only the sentences that changed. If the student changed one thing, change that one thing: no other light, colour or fog setting, and no feature of `prd.md`. Report with values, such as "The sky is now #8a6fb0 and the sun stands at 15°."',
      ],
      BLANK,
      [
        '무늬는 그대로 코드로 그립니다. `generate_image`를 쓰지 않습니다.',
        'Textures stay drawn in code. Do not use `generate_image`.',
      ],
      ASK_BACK,
    ),
    KEEP_THE_GAME,
  ),
  lesson: 'graphics-3d',
  answer: {
    file: LOOK.file,
    label: { ko: '화면 설명서 다듬기 (graphics.md)', en: 'Refine your look spec (graphics.md)' },
    placeholder: {
      ko: '무엇을 어떻게 바꿀지 한 줄로 적어요.',
      en: 'Write in one line what to change and how.',
    },
  },
  prompt: {
    placeholder: {
      ko: '답 칸에서 하나만 고친 다음, 여기서 부탁해요',
      en: 'Change one thing in the spec, then ask for it here',
    },
    chips: [
      ONLY_THE_CHANGE,
      { ko: '방금 무엇을 얼마나 바꿨어?', en: 'What did you just change, and by how much?' },
    ],
  },
  artifact: 'index.html',
  checks: [isNotEmpty(LOOK), stillRuns('evaluation')],
};
