import type { Mission } from '../../form/mission';
import { NOT_EMPTY } from '../../form/patterns';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { PRD } from './mb-3-write-the-prd';
import { ASK_BACK, ASKING, CHECKING, KEEP_THE_GAME, SHARED, stillRuns } from './shared';

const HEADING = { ko: '## 새로 원하는 것', en: '## What I want next' };
const COMPARE = {
  ko: '게임을 prd.md와 비교해서 다른 것만 고쳐 줘. 잘되는 건 그대로 둬',
  en: 'Compare the game with prd.md and change only what differs. Keep what works',
};

export const CHECK_AND_FIX: Mission = {
  ...SHARED,
  id: 'mb-4-check-and-fix',
  title: { ko: '4. 직접 검사하고 고치기', en: '4. Check it yourself, then fix it' },
  context: minecraftContext('verify-and-repair'),
  targets: [ASKING, CHECKING],
  summary: {
    ko: '게임을 하나씩 검사하고, 바꾸고 싶은 것을 설명서에 더해요.',
    en: 'Test the game point by point, then add the changes you want to the spec.',
  },
  brief: text(
    [
      '파일이 생겼다고 게임이 다 된 건 아니에요. 직접 검사해 봐요.',
      'A game file isn’t a finished game yet, so test it yourself.',
    ],
    BLANK,
    [
      '1. 게임에서 하나씩 해 봐요. 안 보이면 **결과물 열기**를 눌러요.',
      '1. Try these one by one in your game. Can’t see it? Press **Open my work**.',
    ],
    BLANK,
    ['☐ W, A, S, D로 움직여요.', '☐ W, A, S and D move you.'],
    ['☐ 마우스로 둘러봐요.', '☐ The mouse turns your view.'],
    ['☐ 스페이스로 점프해요.', '☐ Space makes you jump.'],
    ['☐ 블록을 부숴요.', '☐ You can break a block.'],
    ['☐ 블록을 다시 놓아요.', '☐ You can put one back.'],
    ['☐ 숫자 키로 블록을 바꿔요.', '☐ The number keys switch blocks.'],
    ['☐ 잔디, 흙, 돌 블록이 있어요.', '☐ There are grass, dirt and stone blocks.'],
    BLANK,
    [
      '2. 안 되는 것, 마음에 안 드는 것을 골라 확인할 수 있는 문장으로 바꿔요.',
      '2. Pick what doesn’t work or bothers you, and turn it into a sentence you can check.',
    ],
    BLANK,
    ['❌ 게임을 더 좋게 해 줘.', '❌ Make the game better.'],
    [
      '⭕ 숫자 4를 누르면 나무 블록, 5를 누르면 나뭇잎 블록을 놓을 수 있다.',
      '⭕ Key 4 gives me wood blocks to place, and key 5 leaf blocks.',
    ],
    BLANK,
    [
      `3. 아래 답 칸에 지난번 설명서가 들어 있어요. 지우지 말고 맨 끝에 \`${HEADING.ko}\`이라고 쓴 다음, 그 밑에 문장을 적고 **저장**을 눌러요.`,
      `3. Your spec is in the answer box below. Don’t delete it: add the line \`${HEADING.en}\` at the end, write your sentences under it and press **Save**.`,
    ],
    ['4. 채팅에 이 문장을 보내요.', '4. Send this sentence in the chat.'],
    BLANK,
    quoted(COMPARE),
    BLANK,
    [
      '5. 다시 해 봐요. 적은 것이 정말 바뀌었나요? 잘되던 것은 그대로인가요?',
      '5. Play again. Did the things you wrote really change? Does the rest still work?',
    ],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 게임을 직접 검사하고, 바라는 것을 확인할 수 있는 문장으로 써서 고칩니다.',
        'In this mission the student tests the game, puts wishes into sentences that can be checked, and has it mended.',
      ],
      BLANK,
      [
        '`prd.md`를 저장했다고 하면 맨 위의 그 파일을 읽고 게임과 비교해서 다른 것만 고칩니다. 이미 되는 것을 지키는 일이 이 미션의 핵심입니다. `prd.md`는 바꾸지 않습니다.',
        'Once the student says that `prd.md` is saved, read it at the top of the project, compare the game with it and change only what differs. Keeping what works is the point of this mission. Do not change `prd.md`.',
      ],
      ASK_BACK,
    ),
    KEEP_THE_GAME,
  ),
  answer: {
    file: PRD.file,
    label: { ko: '게임 설명서에 더하기 (prd.md)', en: 'Add to your game spec (prd.md)' },
    placeholder: text(
      [
        '설명서 맨 끝에 이 줄을 쓰고, 그 밑에 적어요.',
        'Add this line at the end of your spec and write under it.',
      ],
      [HEADING.ko, HEADING.en],
    ),
  },
  prompt: {
    placeholder: {
      ko: '설명서에 더한 다음, 여기서 고쳐 달라고 해요',
      en: 'Add to the spec first, then ask for the changes here',
    },
    chips: [COMPARE, { ko: '게임을 다시 열어 줘', en: 'Open the game again' }],
  },
  artifact: 'index.html',
  checks: [
    {
      id: 'prd-revised',
      capabilityId: 'workflow.prompt',
      type: 'file_state',
      target: PRD.file,
      pattern: NOT_EMPTY,
      name: { ko: '게임 설명서가 남아 있나요?', en: 'The game spec is still there' },
      whenFailed: {
        ko: `prd.md가 비어 있어요. 답 칸에 게임 설명서를 적고, “${HEADING.ko}” 밑에 바꿀 것을 더한 다음 저장을 눌러요.`,
        en: `prd.md is empty. Write your game spec in the answer box, add your changes under “${HEADING.en}” and press Save.`,
      },
    },
    stillRuns('evaluation'),
  ],
};
