import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { minecraftContext } from './context';
import { ASKING, isNotEmpty, isSaved, KEEP_THE_GAME, type OwnText, SHARED, stillRuns } from './shared';

const NEXT_STEP = {
  ko: 'goal.md를 읽고 첫 번째 것부터 만들어 줘. 하나를 다 만들면 내가 해 볼 수 있게 멈춰 줘',
  en: 'Read goal.md and start with the first thing. Stop when it works so I can try it',
};

const GOAL: OwnText = {
  id: 'goal',
  file: 'goal.md',
  name: { ko: '마지막 목표', en: 'final goal' },
  whatToWrite: {
    ko: '답 칸에 더할 것, 바꿀 것, 완성 조건을 적고 저장을 눌러요.',
    en: 'In the answer box, write what you’ll add, what you’ll change and when it’s done. Then press Save.',
  },
};

export const FINISH_YOUR_GAME: Mission = {
  ...SHARED,
  id: 'mb-13-finish-your-game',
  title: { ko: '13. 내 게임 완성하기', en: '13. Finish your game' },
  context: minecraftContext('finish-your-game'),
  targets: [ASKING],
  summary: {
    ko: '마지막 목표를 스스로 정해 게임을 완성하고 친구에게 보여 줘요.',
    en: 'Set your own final goal, finish the game and show it to a friend.',
  },
  brief: text(
    [
      '이제 정답은 없어요. 내가 바라는 게임으로 마무리해요.',
      'From here there’s no right answer: you finish the game the way you want it.',
    ],
    BLANK,
    [
      '1. 이 글 끝의 답 칸에 세 가지를 적고 **저장**을 눌러요. 바꿀 것은 한 개에서 세 개면 돼요. 많이 시작하는 것보다 정한 것을 끝내는 게 나아요.',
      '1. Write three things in the answer box below and press **Save**. One to three changes are enough: it’s better to finish a few than to start a lot.',
    ],
    ['   - **더할 것**', '   - **What I’ll add**'],
    ['   - **바꿀 것**', '   - **What I’ll change**'],
    [
      '   - **완성 조건**: 가장 중요해요. 해 보면 됐는지 알 수 있게 써요.',
      '   - **Done when**: the most important one. Write it so that you can check it by playing.',
    ],
    ['2. 채팅에 이 문장을 보내요.', '2. Send this in the chat.'],
    BLANK,
    quoted(NEXT_STEP),
    BLANK,
    [
      '3. 만들고, 해 보고, 문제를 찾고, 고치고, 다시 해 봐요. 목표를 다 이룰 때까지요.',
      '3. Build, play, find the problem, fix it, play again, until your goal is met.',
    ],
    [
      '4. 아래 ‘링크로 공개하기’를 읽고, 게임을 공개해요.',
      '4. Read “Publishing as a link” below and publish your game.',
    ],
    [
      '5. 친구에게 해 보라고 하고 마지막으로 다듬어요.',
      '5. Let a friend play it, then make your last fixes.',
    ],
    BLANK,
    '---',
    BLANK,
    ['### AI와 만들 때', '### Building with the AI'],
    BLANK,
    ['목표는 이렇게 쓸 수 있어요.', 'A goal can look like this.'],
    BLANK,
    ['> 더할 것: TNT 블록', '> What I’ll add: a TNT block'],
    ['> 바꿀 것: 핫바에 TNT 칸이 생긴다.', '> What I’ll change: the hotbar gets a slot for TNT'],
    [
      '> 완성 조건: 놓고 3초 뒤에 터지고, 주변의 블록이 사라진다.',
      '> Done when: it goes off 3 seconds after I place it, and the blocks around it are gone',
    ],
    BLANK,
    [
      '**큰 것은 나눠요.** TNT 놓기, 3초 뒤에 터지기, 주변의 블록 없애기. 하나를 다 만들면 다음으로 가요.',
      '**Split what’s big.** Place TNT, have it go off after 3 seconds, clear the blocks around it. One at a time.',
    ],
    BLANK,
    ['**안 되면 어디까지 됐는지 말해요.**', '**When something doesn’t work, say how far it gets.**'],
    ['❌ TNT가 안 돼.', '❌ TNT is broken.'],
    ['⭕ TNT는 놓이는데 3초가 지나도 안 터져.', '⭕ I can place TNT, but after 3 seconds nothing happens.'],
    BLANK,
    [
      '**궁금하면 코드도 물어봐요.** 어디서 3초를 세는지 보여 달라고 할 수 있어요.',
      '**Curious? Ask about the code.** It can show you where the 3 seconds are counted.',
    ],
    BLANK,
    ['### 링크로 공개하기', '### Publishing as a link'],
    BLANK,
    [
      '**공개하면 게임과 그 코드, 그림을 누구나 볼 수 있어요.** 먼저 살펴보고 이름, 학교, 연락처 같은 것이 있으면 지워요.',
      '**Once it’s published, anyone can see your game with its code and pictures.** Look through them first and delete names, schools, contact details and the like.',
    ],
    BLANK,
    [
      '1. 채팅 맨 위에서 ▾가 붙은 프로젝트 이름을 눌러요.',
      '1. Above the chat, press your project’s name, the one with the ▾.',
    ],
    [
      '2. **배포 주소 이름**에 영문이나 숫자를 3자 이상 써요. 이 이름이 주소가 돼요. 비워 두면 지금 주소를 그대로 써요.',
      '2. Type at least 3 letters or digits into **Deploy address name**. They become the address. Leave it blank to keep the one you have.',
    ],
    [
      '3. **링크로 공개**를 눌러요. 다 되면 채팅에 주소가 나와요. 이미 있는 이름이면 비슷한 이름으로 바뀌어요.',
      '3. Press **Publish as a link**. The address appears in the chat. If the name is taken, you get a similar one.',
    ],
    BLANK,
    [
      '- 고친 다음 다시 공개하면 같은 주소에 새 버전(r2, r3…)이 올라가요.',
      '- Publish again after a fix, and a new version (r2, r3 and so on) goes to the same address.',
    ],
    [
      '- 5MB가 넘는 파일이 하나라도 있으면 공개할 수 없어요. `.history` 폴더는 올라가지 않아요.',
      '- You can’t publish while any file is over 5MB. The `.history` folder isn’t uploaded.',
    ],
    [
      '- 공개한 주소에서만 안 되면 대개 외부 라이브러리의 주소나 파일 이름 때문이에요. AI에게 그 둘을 봐 달라고 해요.',
      '- Works here but not at the address? It’s usually the address of an outside library, or a file name. Ask the AI to check those two.',
    ],
    BLANK,
    ['### 친구에게 해 보라고 하기', '### Let a friend play'],
    BLANK,
    [
      '설명하지 말고 건네줘요. 어디서 멈추는지, 무엇을 먼저 누르는지 지켜봐요. 그걸 보고 마지막으로 고쳐요.',
      'Hand it over without explaining anything. Watch where they stop and what they press first. Then make your last fixes.',
    ],
    BLANK,
    ['### 끝내기 전에', '### Before you finish'],
    BLANK,
    ['☐ 정한 것을 모두 더했어요.', '☐ Everything you planned to add is there.'],
    ['☐ 정한 것을 모두 바꿨어요.', '☐ Everything you planned to change has changed.'],
    ['☐ 완성 조건이 모두 맞아요.', '☐ Every “done when” is true.'],
    ['☐ 블록을 부수고 놓을 수 있어요.', '☐ You can break and place blocks.'],
    ['☐ 인벤토리와 크래프팅이 그대로 돼요.', '☐ The inventory and crafting still work.'],
    ['☐ 처음 하는 사람도 조작법을 알 수 있어요.', '☐ A new player can figure out the controls.'],
    ['☐ 5분 동안 해도 멈추지 않아요.', '☐ You can play for 5 minutes without it getting stuck.'],
    ['☐ 게임에 개인 정보가 없어요.', '☐ There are no personal details in the game.'],
    ['☐ 공개한 주소를 직접 열어 봤어요.', '☐ You’ve opened the published address yourself.'],
    ['☐ 친구가 해 봤어요.', '☐ A friend has played it.'],
  ),
  guidance: paragraphs(
    text(
      [
        '이 미션에서 학생은 마지막 목표를 스스로 정하고 게임을 끝냅니다. 무엇을 만들지, 무엇이 좋은지, 언제 끝인지는 학생이 정합니다. 목표를 말하기 전에는 기능을 권하지 않습니다.',
        'In this mission the student sets a final goal and finishes the game. What to make, what is good and when it is done are the student’s decisions. Propose no feature before the student has stated a goal.',
      ],
      BLANK,
      [
        '바라는 것이 막연하면 더할 것, 바꿀 것, 완성 조건을 답 칸에 적어 달라고 짧게 부탁하고 예를 한두 개 듭니다. 저장했다고 하면 맨 위의 `goal.md`를 읽고 그 안에서만 일합니다. 확인할 수 없는 조건이 있으면 확인할 수 있게 바꾸는 방법을 한 번만 권합니다.',
        'On a vague wish, briefly ask for three things in the answer box, with one or two examples: what to add, what to change, when it is done. Once it is saved, read `goal.md` at the top of the project and work only within it. If a condition cannot be verified, suggest once how to make it verifiable.',
      ],
      BLANK,
      [
        '큰 부탁은 작은 단계로 나눠 하나씩 더합니다. 단계마다 한두 줄로 알리고 학생이 해 보게 합니다. 인벤토리와 크래프팅도 그대로 둡니다. 그냥 안 된다고 하면 한 가지만 묻습니다: 무엇이 어디까지 되고 무엇이 안 되나요? 코드를 물으면 학생의 게임에 있는 진짜 코드를 짧게 인용합니다.',
        'Split big requests into small steps and add them one at a time. Report each in one or two lines and let the student play. The inventory and crafting stay as well. On a vague report that something is broken, ask one question: what works, up to where, and what does not? Asked about code, quote short pieces of the real code of the game.',
      ],
      BLANK,
      [
        '공개는 학생이 프로젝트 메뉴에서 합니다. 대신 해 줄 수 없습니다. 프로젝트의 파일이 그대로 올라가고 5MB가 넘는 파일이 있으면 멈추므로, 큰 그림이나 소리 파일을 만들지 않고 소리는 Web Audio로 만듭니다. 게임은 맨 위의 `index.html`에 두고, 꼭 필요할 때만 같은 폴더에 파일을 몇 개 더합니다. 외부 라이브러리는 CDN의 전체 HTTPS 주소로 불러오고, 파일 이름은 대소문자까지 똑같이 씁니다. 공개한 주소에서만 안 되면 이 둘부터 봅니다.',
        'Publishing is done by the student from the project menu: you cannot do it for them. The project’s files are uploaded as they are, and one over 5MB stops it, so make no large image or audio files, and synthesise sound with Web Audio. Keep the game in the `index.html` at the top, with a few more files in the same folder only if needed. Load outside libraries from full HTTPS addresses of a CDN, and write file names exactly, capital letters included. When only the published address fails, look at these two first.',
      ],
    ),
    KEEP_THE_GAME,
  ),
  answer: {
    file: GOAL.file,
    label: { ko: '마지막 목표 (goal.md)', en: 'Final goal (goal.md)' },
    placeholder: text(
      [
        '더할 것, 바꿀 것, 완성 조건을 적어요.',
        'Write what you’ll add, what you’ll change and when it’s done.',
      ],
      [
        '예: 완성 조건은 공을 열 번 받으면 노래가 나오는 것.',
        'Example: Done when ten catches in a row start a song.',
      ],
    ),
  },
  prompt: {
    placeholder: {
      ko: '목표를 저장한 다음, 여기서 하나씩 만들어요',
      en: 'Save your goal first, then build it here bit by bit',
    },
    chips: [NEXT_STEP, { ko: '게임을 다시 열어 줘', en: 'Open the game again' }],
  },
  artifact: 'index.html',
  checks: [isSaved(GOAL), isNotEmpty(GOAL), stillRuns('workflow.prompt')],
};
