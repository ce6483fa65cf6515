import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { ASKING, isNotEmpty, isSaved, type OwnText, SHARED } from './shared';

const BUILD = {
  ko: 'prd.md를 읽고 적힌 대로 게임을 만들어 줘',
  en: 'Read prd.md and build the game it describes',
};
const HELP_ME_WRITE = {
  ko: '설명서 쓰는 걸 도와줘. 한 번에 하나씩 물어봐 줘',
  en: 'Help me write the spec. Ask me one thing at a time',
};

export const PRD: OwnText = {
  id: 'prd',
  file: 'prd.md',
  name: { ko: '게임 설명서', en: 'game spec' },
  whatToWrite: {
    ko: '답 칸에 어떤 게임을 만들지 적고 저장을 눌러요.',
    en: 'In the answer box, write what game to build, then press Save.',
  },
};

export const WRITE_THE_PRD: Mission = {
  ...SHARED,
  id: 'mb-3-write-the-prd',
  title: { ko: '3. 설명서 쓰고 다시 만들기', en: '3. Write the spec, build again' },
  context: minecraftContext('write-spec'),
  targets: [ASKING],
  summary: {
    ko: '어떤 게임인지 먼저 글로 정하고, 그 글대로 다시 만들어요.',
    en: 'Write down what the game is, then have it built again from your text.',
  },
  brief: text(
    [
      '이번에는 어떤 게임인지 먼저 글로 정해요.',
      'This time you write down what the game is before anything gets built.',
    ],
    BLANK,
    [
      '한 문장만 보냈을 때는 무엇을 넣고 어디서 끝낼지 AI가 정했어요.',
      'When you sent a single sentence, the AI decided what went in and when to stop.',
    ],
    BLANK,
    [
      '1. 지난 메모(**파일** 탭의 `wish.md`)를 보면서 이 글 끝의 답 칸에 네 가지를 적고 **저장**을 눌러요.',
      '1. Look at your note (`wish.md` in the **Files** tab). In the answer box below, write these four things, then press **Save**.',
    ],
    ['   - **게임**: 어떤 게임인지 한 문장으로', '   - **Game**: what it is, in one sentence'],
    ['   - **할 수 있는 것**: 플레이어가 하는 행동', '   - **What you can do**: the player’s actions'],
    ['   - **화면에 있는 것**: 꼭 보여야 하는 것', '   - **On screen**: what has to be there'],
    [
      '   - **완성 조건**: 직접 해 보고 확인할 수 있는 것',
      '   - **Done when**: things you can try out and check',
    ],
    BLANK,
    ['2. 채팅에 이 문장을 보내요.', '2. Send this sentence in the chat.'],
    BLANK,
    quoted(BUILD),
    BLANK,
    [
      '3. 다 만들어지면 게임을 해 봐요. 적은 것이 다 되나요?',
      '3. When it’s built, play it. Does everything you wrote work?',
    ],
    BLANK,
    [
      '첫 게임은 사라지지 않았어요. 따로 넣어 두었어요.',
      'Your first game isn’t lost. It’s been put away for you.',
    ],
    BLANK,
    ['### 이렇게 써요', '### What it can look like'],
    BLANK,
    [
      '이건 다른 게임의 설명서예요. 형식만 참고해요.',
      'This spec is for a different game. Copy only the format.',
    ],
    BLANK,
    ['> 게임: 떨어지는 음표를 바구니로 받는 게임', '> Game: Catch falling notes in a basket.'],
    ['> 할 수 있는 것: ← → 키로 바구니를 움직인다.', '> What you can do: Move the basket with ← and →.'],
    ['> 화면에 있는 것: 바구니, 음표, 점수', '> On screen: the basket, the notes, the score.'],
    [
      '> 완성 조건: 음표를 받으면 점수가 1 오른다. 세 번 놓치면 끝난다.',
      '> Done when: A caught note adds 1 to the score. Three misses end the game.',
    ],
    BLANK,
    [
      '‘재미있게’라고 쓰면 무엇이 재미있는지는 AI가 정해요. 해 볼 수 있는 행동을 쓰면 내가 정해요. 이런 글을 **PRD**라고 불러요.',
      'Write “make it fun” and the AI decides what’s fun. Write actions that can be tried out, and you decide. A text like this is called a **PRD**.',
    ],
    BLANK,
    ['쓰다가 막히면 AI에게 부탁해요.', 'Stuck while writing? Ask the AI.'],
    BLANK,
    quoted(HELP_ME_WRITE),
  ),
  guidance: text(
    [
      '이 미션에서 학생은 게임을 먼저 글로 정하면 결과가 어떻게 달라지는지 봅니다.',
      'In this mission the student sees what changes when a game is first decided in writing.',
    ],
    BLANK,
    [
      '`prd.md`는 학생의 글입니다. 써 달라고 하면 어떤 게임인지, 무엇을 할 수 있는지, 화면에 무엇이 있는지, 무엇이 되면 다 된 것인지 한 번에 하나씩 묻습니다. 학생이 답한 것만 다듬어 채팅에 보여 주고, 답 칸에 적는 일은 학생에게 맡깁니다.',
      '`prd.md` is the student’s text. Asked to write it, ask one thing at a time: what the game is, what the player can do, what is on screen, when it is done. Tidy up only what the student answered, show it in the chat, and leave writing it into the answer box to the student.',
    ],
    BLANK,
    [
      '만들어 달라고 하면 프로젝트 맨 위의 `prd.md`를 읽고, 적힌 그대로 처음부터 만듭니다. 적힌 것을 빼지 않고, 적히지 않은 것을 더하지 않습니다. 무엇으로 만들지는 묻지 말고 고릅니다. 마인크래프트 같은 게임은 1인칭 3D로 만들고, Three.js를 CDN에서 불러와도 됩니다. 뒤의 미션들이 마우스로 둘러보기, 빛과 그림자, 안개를 씁니다.',
      'Asked to build, read `prd.md` at the top of the project and build exactly that from scratch: leave out nothing that is written, add nothing that is not. Choose the technology yourself without asking. A Minecraft-style game is 3D in first person and may load Three.js from a CDN: later missions use mouse look, light and shadow, and fog.',
    ],
    BLANK,
    [
      '결과는 맨 위의 `index.html` 파일 하나입니다. 할 일 메모나 빈 함수를 남기지 않습니다. `.history` 폴더는 지난 미션의 보관함입니다. 읽거나 인용하거나 바꾸거나 지우지 않습니다.',
      'The result is a single `index.html` at the top, without to-do notes or empty functions. The `.history` folder is the archive of an earlier mission: do not read, quote, change or delete it.',
    ],
  ),
  answer: {
    file: PRD.file,
    label: { ko: '게임 설명서 (prd.md)', en: 'Game spec (prd.md)' },
    placeholder: text(
      ['게임:', 'Game:'],
      ['할 수 있는 것:', 'What you can do:'],
      ['화면에 있는 것:', 'On screen:'],
      ['완성 조건:', 'Done when:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '설명서를 저장한 다음, 여기서 만들어 달라고 해요',
      en: 'Save the spec first, then ask for the game here',
    },
    chips: [BUILD, HELP_ME_WRITE],
  },
  artifact: 'index.html',
  archive: { folder: 'mission-1', files: ['index.html'] },
  checks: [
    isSaved(PRD),
    isNotEmpty(PRD),
    {
      id: 'built-from-the-prd',
      capabilityId: 'workflow.prompt',
      type: 'artifact_exists',
      target: 'index.html',
      name: { ko: '새 게임 파일이 생겼나요?', en: 'The new game file is there' },
      whenFailed: {
        ko: `아직 새 index.html이 없어요. 설명서를 저장했다면 채팅에 “${BUILD.ko}”를 보내요.`,
        en: `There’s no new index.html yet. Once the spec is saved, send “${BUILD.en}” in the chat.`,
      },
    },
  ],
};
