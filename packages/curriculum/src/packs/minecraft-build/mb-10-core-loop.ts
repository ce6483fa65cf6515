import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { ASKING, isNotEmpty, isSaved, KEEP_THE_GAME, type OwnText, SHARED, stillRuns } from './shared';

const ADD_INVENTORY = {
  ko: 'inventory.md대로 인벤토리를 넣고, 한 줄씩 되는지 확인해 줘',
  en: 'Add the inventory from inventory.md and check that each line works',
};

const INVENTORY: OwnText = {
  id: 'inventory',
  file: 'inventory.md',
  name: { ko: '인벤토리 설명서', en: 'inventory spec' },
  whatToWrite: {
    ko: '답 칸에 블록을 얻고 쓰는 규칙을 적고 저장을 눌러요.',
    en: 'In the answer box, write the rules for getting and using blocks. Then press Save.',
  },
};

export const CORE_LOOP: Mission = {
  ...SHARED,
  id: 'mb-10-core-loop',
  title: { ko: '10. 규칙 만들기', en: '10. Make a rule' },
  context: minecraftContext('core-loop'),
  targets: [ASKING],
  summary: {
    ko: '부순 블록을 모으고, 모은 만큼만 놓는 규칙을 만들어요.',
    en: 'Make a rule: collect the blocks you break, and place only what you have.',
  },
  brief: text(
    ['플레이어가 자꾸 또 하고 싶어지는 일은 무엇일까요?', 'What will make players want one more round?'],
    BLANK,
    [
      '**부순다 → 얻는다 → 모은다 → 쓴다 → 더 얻는다.** 이렇게 도는 고리를 **Core Loop**라고 해요. 먼저 모을 곳, 인벤토리를 만들어요.',
      '**Break → get → collect → use → get more.** A cycle like this is called a **Core Loop**. It begins with a place to collect things: the inventory.',
    ],
    BLANK,
    [
      '1. 인벤토리의 규칙을 이 글 끝의 답 칸에 적고 **저장**을 눌러요. 이 아홉 줄에서 시작해 내 게임에 맞게 바꿔도 돼요.',
      '1. In the answer box below, write the rules of your inventory, then press **Save**. You can start from these nine and change them to suit your game.',
    ],
    BLANK,
    ['- 블록을 부수면 그 블록을 1개 얻는다.', '- Breaking a block gives me one of that block.'],
    ['- 핫바의 칸마다 가진 개수가 보인다.', '- Each hotbar slot shows how many I have.'],
    ['- 블록을 놓으면 1개 줄어든다.', '- Placing a block takes one away.'],
    ['- 0개인 블록은 놓을 수 없다.', '- With 0 of a block, I can’t place it.'],
    ['- 놓을 수 없을 때는 이유를 알려 준다.', '- When I can’t place one, the game tells me why.'],
    ['- E를 누르면 인벤토리가 열린다.', '- E opens the inventory.'],
    ['- 인벤토리에 블록의 종류와 개수가 보인다.', '- The inventory shows each kind and how many I have.'],
    ['- E를 다시 누르면 닫힌다.', '- E closes it again.'],
    ['- 움직이기, 점프, 부수기는 전과 같다.', '- Moving, jumping and breaking stay as they were.'],
    BLANK,
    ['2. 채팅에 이 문장을 보내요.', '2. Send this sentence in the chat.'],
    BLANK,
    quoted(ADD_INVENTORY),
    BLANK,
    ['3. **결과물 열기**를 누르고 하나씩 해 봐요.', '3. Press **Open my work** and try these one by one.'],
    BLANK,
    ['☐ 흙을 부수면 흙이 1개 늘어요.', '☐ Breaking dirt adds 1 dirt.'],
    ['☐ 돌을 부수면 돌만 1개 늘어요.', '☐ Breaking stone adds 1 stone and nothing else.'],
    ['☐ 핫바의 숫자가 바로 바뀌어요.', '☐ The number on the hotbar changes at once.'],
    ['☐ 흙을 놓으면 흙이 1개 줄어요.', '☐ Placing dirt takes 1 dirt away.'],
    ['☐ 0개인 블록은 놓이지 않아요.', '☐ You can’t place a block you have 0 of.'],
    ['☐ 왜 안 놓이는지 알 수 있어요.', '☐ You can tell why not.'],
    ['☐ E를 누르면 인벤토리가 열려요.', '☐ E opens the inventory.'],
    ['☐ 인벤토리와 핫바의 개수가 같아요.', '☐ The inventory and the hotbar show the same numbers.'],
    ['☐ E를 다시 누르면 닫혀요.', '☐ E closes it again.'],
    ['☐ 움직이고, 점프하고, 부수는 건 전과 같아요.', '☐ Moving, jumping and breaking work as before.'],
    BLANK,
    [
      '게임이 지금 기억하고 있는 것을 **State**라고 해요. 내 위치, 고른 블록, 점수, 체력, 흙의 개수 같은 거예요. 화면의 숫자는 State를 보여 줄 뿐이에요.',
      'What the game remembers right now is called its **State**: where you stand, which block is selected, your score, your health, how much dirt you have. The numbers on screen only show it.',
    ],
    BLANK,
    [
      '다음 미션에서는 모은 재료로 새 물건을 만들어요. 그걸 크래프팅이라고 해요.',
      'In the next mission you’ll turn what you’ve collected into new things. That’s called crafting.',
    ],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 게임의 규칙을 글로 정하고, 규칙대로 되는지 해 보며 확인합니다.',
        'In this mission the student decides a rule of the game in writing and plays to see that it holds.',
      ],
      BLANK,
      [
        '인벤토리를 그냥 넣어 달라고 하면, 바라는 동작을 미션의 답 칸에 적고 저장해 달라고 짧게 부탁합니다. 예는 한두 개만 듭니다: 무엇을 얻는지, 핫바의 개수, 0개일 때, E 키. `inventory.md`가 있으면 맨 위의 그 파일을 읽고 적힌 그대로 만듭니다.',
        'On a bare request for an inventory, briefly ask the student to write the wanted behaviour in the mission’s answer box and save it. Name one or two examples only: which block is gained, counts on the hotbar, no placing at zero, the E key. Once `inventory.md` is there, read it at the top of the project and build exactly that.',
      ],
      BLANK,
      [
        '가진 것은 State입니다: 블록 종류마다 개수가 하나씩 있는 객체 하나, 예를 들어 `{ grass: 0, dirt: 0, stone: 0, wood: 0 }`. 핫바와 인벤토리는 그 객체만 보고 그립니다. 부수면 그 종류가 1 늘고, 놓으면 1 줄고, 0이면 놓이지 않고 짧은 안내가 1~2초 보입니다. E로 인벤토리를 열고 닫습니다. 열려 있는 동안에는 움직이기, 점프, 놓기, 부수기를 멈추고, 마우스 잠금은 풀어도 됩니다. 처음 개수가 적혀 있지 않으면 모두 0에서 시작하고 그렇다고 한 줄로 말합니다.',
        'What the player holds is State: one object with one count for each kind of block, such as `{ grass: 0, dirt: 0, stone: 0, wood: 0 }`. The hotbar and the inventory draw from it alone. Breaking adds 1 of that kind, placing takes 1, and at 0 nothing is placed and a short notice shows for 1 to 2 seconds. E opens and closes the inventory. While it is open, moving, jumping, placing and breaking stop; pointer lock may be released. Where no starting counts are written, start every count at 0 and say so in one line.',
      ],
      BLANK,
      [
        '끝나면 규칙마다 한 줄씩 어떻게 움직이는지 말하고, 부수기, 놓기, 0개일 때 놓기, E로 열고 닫기를 해 보라고 합니다.',
        'Afterwards say in one line for each rule how it behaves, and have the student try breaking, placing, placing at 0, and opening and closing with E.',
      ],
    ),
    KEEP_THE_GAME,
  ),
  answer: {
    file: INVENTORY.file,
    label: { ko: '인벤토리 설명서 (inventory.md)', en: 'Inventory spec (inventory.md)' },
    placeholder: text(
      [
        '블록을 얻고 쓰는 규칙을 한 줄에 하나씩 적어요.',
        'Write your rules for getting and using blocks, one per line.',
      ],
      ['예: 물고기를 잡으면 가방에 1마리 늘어난다.', 'Example: Catching a fish adds 1 fish to the bag.'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '규칙을 저장한 다음, 여기서 넣어 달라고 해요',
      en: 'Save the rules first, then ask for them here',
    },
    chips: [
      ADD_INVENTORY,
      { ko: '내 게임이 지금 기억하고 있는 것은 뭐야?', en: 'What does my game remember right now?' },
    ],
  },
  artifact: 'index.html',
  checks: [isSaved(INVENTORY), isNotEmpty(INVENTORY), stillRuns('workflow.prompt')],
};
