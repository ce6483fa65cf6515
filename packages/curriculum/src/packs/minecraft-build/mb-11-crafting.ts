import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { ASKING, isNotEmpty, isSaved, KEEP_THE_GAME, type OwnText, SHARED, stillRuns } from './shared';

const ADD_CRAFTING = {
  ko: 'crafting.md대로 크래프팅을 넣어 줘. 레시피는 세 가지야: 나무 1개로 판자 4개, 판자 2개로 막대기 4개, 판자 3개와 막대기 2개로 나무 곡괭이 1개',
  en: 'Add crafting from crafting.md. There are three recipes: 1 wood makes 4 planks, 2 planks make 4 sticks, 3 planks and 2 sticks make 1 wooden pickaxe',
};

const CRAFTING_RULES: OwnText = {
  id: 'crafting',
  file: 'crafting.md',
  name: { ko: '크래프팅 설명서', en: 'crafting spec' },
  whatToWrite: {
    ko: '답 칸에 무엇으로 무엇을 만드는지 적고 저장을 눌러요.',
    en: 'In the answer box, write what is made from what. Then press Save.',
  },
};

export const CRAFTING: Mission = {
  ...SHARED,
  id: 'mb-11-crafting',
  title: { ko: '11. 재료로 만들기', en: '11. Craft from materials' },
  context: minecraftContext('crafting'),
  targets: [ASKING],
  summary: {
    ko: '모은 나무로 판자, 막대기, 곡괭이를 만드는 규칙을 정해요.',
    en: 'Decide the rules for turning wood into planks, sticks and a pickaxe.',
  },
  brief: text(
    [
      '모은 재료로 새 물건을 만들 수 있게 해요.',
      'Let players turn what they’ve collected into something new.',
    ],
    BLANK,
    ['- 나무 1개 → 판자 4개', '- 1 wood → 4 planks'],
    ['- 판자 2개 → 막대기 4개', '- 2 planks → 4 sticks'],
    ['- 판자 3개 + 막대기 2개 → 나무 곡괭이 1개', '- 3 planks + 2 sticks → 1 wooden pickaxe'],
    BLANK,
    [
      '1. 크래프팅의 규칙을 이 글 끝의 답 칸에 적고 **저장**을 눌러요. 이 열한 줄에서 시작해도 돼요.',
      '1. In the answer box below, write your crafting rules, then press **Save**. You can start from these eleven.',
    ],
    BLANK,
    ['- E로 여는 인벤토리 안에 만드는 곳이 있다.', '- The inventory that E opens has a place for crafting.'],
    ['- 레시피마다 버튼이 하나씩 있다.', '- Each recipe has a button of its own.'],
    [
      '- 버튼에 재료와 결과가 각각 몇 개인지 보인다.',
      '- The button shows the materials, the result and how many of each.',
    ],
    ['- 나무 1개로 판자 4개를 만든다.', '- 1 wood makes 4 planks.'],
    ['- 판자 2개로 막대기 4개를 만든다.', '- 2 planks make 4 sticks.'],
    ['- 판자 3개와 막대기 2개로 나무 곡괭이 1개를 만든다.', '- 3 planks and 2 sticks make 1 wooden pickaxe.'],
    ['- 만들면 쓴 재료가 줄어든다.', '- Crafting takes away the materials it uses.'],
    ['- 만든 물건과 개수가 인벤토리에 보인다.', '- The inventory shows what I’ve made and how many.'],
    ['- 재료가 모자라면 버튼이 눌리지 않는다.', '- Without enough materials, I can’t press the button.'],
    ['- 무엇이 모자란지 알려 준다.', '- The game tells me what’s missing.'],
    ['- 모으기, 놓기, 움직이기는 전과 같다.', '- Collecting, placing and moving stay as they were.'],
    BLANK,
    ['2. 채팅에 이 문장을 보내요.', '2. Send this in the chat.'],
    BLANK,
    quoted(ADD_CRAFTING),
    BLANK,
    [
      '3. **결과물 열기**를 누르고, 나무를 모아 하나씩 만들어 봐요.',
      '3. Press **Open my work**, collect some wood and craft your way down the list.',
    ],
    BLANK,
    [
      '☐ 판자를 만들면 나무가 1개 줄고 판자가 4개 늘어요.',
      '☐ Making planks takes 1 wood and gives 4 planks.',
    ],
    [
      '☐ 막대기를 만들면 판자가 2개 줄고 막대기가 4개 늘어요.',
      '☐ Making sticks takes 2 planks and gives 4 sticks.',
    ],
    [
      '☐ 곡괭이를 만들면 판자가 3개, 막대기가 2개 줄고 곡괭이가 1개 생겨요.',
      '☐ Making the pickaxe takes 3 planks and 2 sticks and gives 1 pickaxe.',
    ],
    [
      '☐ 재료가 모자란 버튼은 누르기 전에 알아볼 수 있어요.',
      '☐ You can see which buttons won’t work before you press them.',
    ],
    ['☐ 블록을 모으고 놓는 건 전과 같아요.', '☐ Collecting and placing blocks work as before.'],
    BLANK,
    [
      '무엇을 몇 개 쓰고 무엇을 몇 개 얻는지 정한 것을 **Recipe**라고 해요. 재료가 있을 때만 만들 수 있어요. 나무가 3개일 때 판자를 한 번 만들면 나무 2개와 판자 4개가 남아요.',
      'What you spend, what you get, and how many of each: that’s a **Recipe**. It works only while you have the materials. With 3 wood, making planks once leaves you 2 wood and 4 planks.',
    ],
    BLANK,
    [
      '곡괭이로는 무엇을 할 수 있으면 좋을까요? 예를 들면 돌을 부수는 데 손으로는 2초, 곡괭이로는 0.5초가 걸리게 할 수 있어요. 정했다면 답 칸에 더하고 AI에게 또 부탁해 봐요.',
      'What should the pickaxe be good for? Breaking stone could take 2 seconds by hand and 0.5 with the pickaxe, for example. If you’ve decided, add it in the answer box and ask the AI again.',
    ],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 재료가 물건이 되는 규칙을 정하고, 개수가 맞는지 해 보며 확인합니다.',
        'In this mission the student decides how materials become things, and plays to see that the counts are right.',
      ],
      BLANK,
      [
        '크래프팅을 그냥 넣어 달라고 하면, 레시피와 규칙을 답 칸에 적고 저장해 달라고 먼저 부탁하고 예를 한두 개 듭니다. `crafting.md`가 있으면 맨 위의 그 파일을 읽고 적힌 그대로 만듭니다.',
        'On a bare request for crafting, first ask the student to write recipes and rules in the answer box and save them, with one or two examples. Once `crafting.md` is there, read it at the top of the project and build exactly that.',
      ],
      BLANK,
      [
        '레시피는 데이터입니다: 재료와 결과를 종류별 개수로 적은 항목이 레시피마다 하나씩 있는 목록 하나, 예를 들어 `{ inputs: { wood: 1 }, outputs: { planks: 4 } }`. 함수 `craft(recipe)` 하나가 State를 보고, 조건을 확인한 다음, State를 바꿉니다. 버튼도 같은 조건 `canCraft`로 켜고 끕니다. 재료가 모자라면 버튼을 끄고 짧은 안내를 보여 줍니다. 판자, 막대기, 곡괭이는 인벤토리의 물건이고, 달리 적혀 있지 않으면 놓을 수 있는 블록이 아닙니다.',
        'Recipes are data: one list with one entry for each recipe, with its inputs and outputs as counts by kind, such as `{ inputs: { wood: 1 }, outputs: { planks: 4 } }`. One function, `craft(recipe)`, looks at State, tests the condition, then changes State. The buttons are enabled by the same condition, `canCraft`. When materials are short, the button is disabled and a short notice shows. Planks, sticks and the pickaxe are things in the inventory, not blocks to place, unless the rules say otherwise.',
      ],
      BLANK,
      [
        '세상에 나무 블록이 없으면 시작할 수 없다고 먼저 말하고, 학생이 원할 때만 몇 개 놓습니다. 인벤토리가 아직 없으면 그렇다고 말하고, `inventory.md`대로 꼭 필요한 만큼만 만든 다음 크래프팅을 더합니다.',
        'If the world has no wood blocks, say first that crafting could not begin, and place a few only if the student wants them. If there is no inventory yet, say so, build the minimum from `inventory.md`, then add crafting.',
      ],
      BLANK,
      [
        '끝나면 레시피마다 한 줄씩, 무엇이 몇 개 줄고 느는지 말합니다.',
        'Afterwards say in one line for each recipe exactly how much it takes and gives.',
      ],
    ),
    KEEP_THE_GAME,
  ),
  answer: {
    file: CRAFTING_RULES.file,
    label: { ko: '크래프팅 설명서 (crafting.md)', en: 'Crafting spec (crafting.md)' },
    placeholder: text(
      [
        '무엇을 몇 개 쓰고 무엇을 몇 개 얻는지 적어요.',
        'Write what is used, what comes out, and how many of each.',
      ],
      [
        '예: 밥 1그릇과 김 2장으로 김밥 1줄을 만든다.',
        'Example: 2 slices of bread and 1 cheese make 1 sandwich.',
      ],
    ),
  },
  prompt: {
    placeholder: {
      ko: '레시피를 저장한 다음, 여기서 넣어 달라고 해요',
      en: 'Save the recipes first, then ask for them here',
    },
    chips: [ADD_CRAFTING, { ko: '게임을 다시 열어 줘', en: 'Open the game again' }],
  },
  artifact: 'index.html',
  checks: [isSaved(CRAFTING_RULES), isNotEmpty(CRAFTING_RULES), stillRuns('workflow.prompt')],
};
