import { isAnswered } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, studioGuidance } from './shared';

const FILE = 'launch.md';
const PUT_ON_TOP = {
  ko: 'launch.md의 첫 줄을 이름과 소개 바로 밑에 큰 글씨로 넣어 줘. id가 why인 구역으로 만들고, 다른 곳은 그대로 둬',
  en: 'Put the first line of launch.md right under the name and intro, in large letters, as a section with the id why. Leave everything else as it is',
};

export const WHY_MINE: Mission = {
  ...GROWING_PAGE,
  id: 'zp-10-why-mine',
  hintPolicy: 'guarded',
  title: {
    ko: '10. 왜 내 걸 쓸까 — 한 문장 올리고 처음 배포하기',
    en: '10. Why mine — put the one line on top and publish',
  },
  context: zoltProject('why-mine', 'public-csv', 'first-user'),
  targets: [
    { capabilityId: 'evidence.decision', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'workflow.context', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '왜 내 도구를 쓰는지 한 문장으로 답하고, 페이지를 처음 공개해요.',
    en: 'Answer in one sentence why people would use your tool, and publish it.',
  },
  brief: text(
    ['# 지금도 그럭저럭 되는데, 왜 이걸 써요?', '# I manage without it. Why should I use this?'],
    BLANK,
    [
      '왜 내 도구를 써야 할까요? 한 문장으로 답해서 페이지 맨 위에 올리고, 처음으로 공개해요.',
      'Why would anyone use your tool? Put your answer, one sentence, at the top of the page, then publish it for the first time.',
    ],
    BLANK,
    [
      '1. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요.',
      '1. Write five lines in the answer box below and press **Save**.',
    ],
    [
      '   - **무엇이 나아지나**: ‘이걸 쓰면 ___가 ___를 더 잘할 수 있어요.’ 첫 줄이 페이지에 올라가요.',
      '   - **What gets better**: “With this, ___ can ___ better.” This first line goes on the page.',
    ],
    [
      '   - **지금은 어떻게 하나**: 찾아보기, 물어보기, 감으로 정하기…',
      '   - **How people do it now**: search, ask someone, go by feel…',
    ],
    ['   - **그게 불편한 이유**', '   - **What’s annoying about that**'],
    [
      '   - **이걸 고를 이유**: ‘AI를 써서’는 이유가 못 돼요. 지금 방법으로는 안 되는 것을 써요.',
      '   - **Why they’d pick this**: “it uses AI” isn’t a reason. Write what their way can’t do.',
    ],
    [
      '   - **첫 사용자와 보여 줄 방법**: 이번 주에 진짜로 보여 줄 수 있는 한 사람. 이름 대신 ‘같은 반 친구’처럼 써요.',
      '   - **My first user, and how I’ll show it**: one person you can really show it to this week. No name: “a classmate” will do.',
    ],
    ['2. 채팅에 이 문장을 보내요.', '2. Send this in the chat.'],
    BLANK,
    quoted(PUT_ON_TOP),
    BLANK,
    ['3. 페이지를 공개해요.', '3. Publish the page.'],
    [
      '   - 채팅 맨 위에서 ▾가 붙은 프로젝트 이름을 눌러요.',
      '   - Above the chat, press your project’s name, the one with the ▾.',
    ],
    [
      '   - **배포 주소 이름**에 영문이나 숫자를 3자 이상 써요. 이 이름이 주소가 돼요.',
      '   - Type at least 3 letters or digits into **Deploy address name**. They become the address.',
    ],
    [
      '   - **링크로 공개**를 눌러요. 다 되면 채팅에 파일 수와 주소가 나와요.',
      '   - Press **Publish as a link**. The number of files and the address appear in the chat.',
    ],
    [
      '4. 그 주소를 브라우저에서 한 번 열어 봐요. 여기서는 되는데 거기서만 안 되는 것이 있으면 AI에게 말해요.',
      '4. Open that address in a browser once. If something works here but not there, tell the AI.',
    ],
    BLANK,
    ['### 무엇이 공개되나요', '### What goes public?'],
    BLANK,
    [
      '**주소를 아는 사람은 누구나 이 페이지를 볼 수 있어요.** 공개하기 전에 끝까지 읽고 이름, 연락처, 집 주소가 있으면 지워요.',
      '**Anyone with the address can see this page.** Before you publish, read all of it and delete names, contact details and home addresses.',
    ],
    BLANK,
    [
      '올라가는 것은 `site` 폴더 안의 페이지뿐이에요. 답 칸의 파일과 데이터 파일은 내 컴퓨터와 계정에 남아요.',
      'Only the page in the `site` folder is uploaded. The files of your answers and your data stay on your computer and in your account.',
    ],
    BLANK,
    [
      '나중에 페이지를 고치면 **링크로 공개**를 다시 눌러야 바뀌어요. 주소는 그대로예요. 이미 있는 이름이면 비슷한 이름으로 바뀌고, 채팅이 알려 줘요.',
      'When you change the page later, press **Publish as a link** again to update it. The address stays the same. If the name is taken, you get a similar one, and the chat tells you.',
    ],
    BLANK,
    ['### 해 보면 좋은 것', '### Worth doing'],
    BLANK,
    [
      '두세 사람에게 지금은 어떻게 하는지 물어봐요. 그러면 둘째 줄을 상상하지 않고 들은 대로 쓸 수 있어요.',
      'Ask two or three people how they do it now. Then your second line is something you heard, not something you imagined.',
    ],
    BLANK,
    ['### 이렇게 써요', '### What it can look like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 무엇이 나아지나: 이걸 쓰면 1학년이 집에 갈 때 덜 위험한 길을 더 빨리 고를 수 있어요.',
      '> What gets better: With this, first-years can choose a safer way home faster.',
    ],
    ['> 지금은 어떻게 하나: 앞사람을 따라간다.', '> How people do it now: They follow whoever walks ahead.'],
    [
      '> 그게 불편한 이유: 앞사람도 어디가 위험한지 모른다.',
      '> What’s annoying about that: The person ahead doesn’t know where it’s dangerous either.',
    ],
    [
      '> 이걸 고를 이유: 지금 시간에 사고가 많던 길을 바로 알 수 있다.',
      '> Why they’d pick this: It shows at once which streets had accidents at this hour.',
    ],
    [
      '> 첫 사용자와 보여 줄 방법: 동아리 후배, 쉬는 시간에 옆에서 링크를 연다.',
      '> My first user, and how I’ll show it: a younger club member; I’ll sit with them at break and open the link.',
    ],
  ),
  guidance: studioGuidance(
    10,
    text(
      [
        '이 미션에서 학생은 왜 이 도구를 쓰는지 한 문장으로 답하고, 페이지를 처음 공개합니다.',
        'In this mission the student answers in one sentence why people would use this tool, and publishes the page for the first time.',
      ],
      BLANK,
      [
        '그 문장, 지금 쓰는 방법, 첫 사용자는 학생이 정합니다. `launch.md`를 저장하기 전에는 문장을 쓰지 않고 사용자 후보를 늘어놓지 않습니다. 첫 줄이 기능만 말하면("표를 보여 줘요") 고쳐 쓰지 말고 한 번만 묻습니다: 그 덕분에 누가 무엇을 더 잘할 수 있나요?',
        'That sentence, the current way and the first user are the student’s decisions. Before `launch.md` is saved, write no sentence and list no candidate users. If the first line only names a feature ("it shows a table"), do not rewrite it; ask once what someone can do better thanks to it.',
      ],
      BLANK,
      [
        '부탁하면 한 가지만 더합니다: 이름과 한 줄 소개 바로 밑에 `id="why"`인 구역. `launch.md`의 첫 줄을 큰 한 줄로 넣습니다. 줄 머리("무엇이 나아지나:")는 뺍니다.',
        'On the request add one thing: a section with `id="why"` right under the name and the one-line intro, with the first line of `launch.md` as one large line, without its line head ("What gets better:").',
      ],
      BLANK,
      [
        '공개하는 순서에서 막히면 도와줍니다. 여기서는 되는데 공개한 주소에서만 안 되면 바깥 주소를 쓰는 곳과 파일 이름의 대소문자부터 봅니다.',
        'Help a student who is stuck in the steps of publishing. When the page works here but not at its address, look first at references to outside addresses and at capital letters in file names.',
      ],
    ),
  ),
  answer: {
    file: FILE,
    label: { ko: '왜 내 도구를 쓸까 (launch.md)', en: 'Why use mine? (launch.md)' },
    placeholder: text(
      ['무엇이 나아지나:', 'What gets better:'],
      ['지금은 어떻게 하나:', 'How people do it now:'],
      ['그게 불편한 이유:', 'What’s annoying about that:'],
      ['이걸 고를 이유:', 'Why they’d pick this:'],
      ['첫 사용자와 보여 줄 방법:', 'My first user, and how I’ll show it:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '다섯 줄을 저장한 다음, 여기서 올려 달라고 해요',
      en: 'Save your lines first, then ask to add the first one',
    },
    chips: [
      PUT_ON_TOP,
      {
        ko: '공개하기 전에, 페이지에 이름이나 연락처 같은 개인 정보가 있는지 봐 줘',
        en: 'Before I publish: does the page have any names, contact details or the like?',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-10-launch-not-empty',
      capabilityId: 'evidence.decision',
      file: FILE,
      name: { ko: '왜 쓰는지 적었나요?', en: 'Why people would use it is written down' },
      whatToWrite: {
        ko: '답 칸에 다섯 줄을 적고 저장을 눌러요.',
        en: 'Write your five lines in the answer box and press Save.',
      },
    }),
    hasSection('why', {
      id: 'zp-10-value-on-top',
      capabilityId: 'workflow.context',
      name: { ko: '그 한 문장이 페이지에 있나요?', en: 'That one sentence is on the page' },
      whenFailed: {
        ko: `그 문장이 아직 페이지에 없어요. 답 칸을 저장했으면 채팅에 “${PUT_ON_TOP.ko}”를 보내요.`,
        en: `The sentence isn’t on the page yet. Once your lines are saved, send “${PUT_ON_TOP.en}” in the chat.`,
      },
    }),
  ],
};
