import type { UnlockRule } from '@zolt/agent-protocol/course/capabilities';
import { arcadeMissions, SPEC_FORM } from '../../arcade/missions';
import { missionContext } from '../../form/contexts';
import type { Pack } from '../../form/pack';
import { BLANK, text } from '../../form/text';

const dodgerContext = (task: string) => missionContext('space-survival', task, 'none', 'friends');

const SPACE_DODGER_UNLOCK: UnlockRule = {
  target: { kind: 'project', id: 'space-dodger' },
  challengeable: true,
  display: [
    { capabilityId: 'workflow.agent', min: 3 },
    { capabilityId: 'workflow.loop', min: 3 },
  ],
  clauses: [
    { kind: 'level', capabilityId: 'workflow.agent', min: 3 },
    { kind: 'level', capabilityId: 'workflow.loop', min: 3 },
    { kind: 'evidence', capabilityId: 'evaluation', type: 'verification', min: 1 },
  ],
};

const BRIEFS = [
  text(
    ['운석을 피하는 게임의 첫 규칙을 정해요.', 'Set the first rules for your meteor-dodging game.'],
    BLANK,
    ['- 조작: `←` `→` 또는 `A` `D`', '- Controls: `←` `→` or `A` `D`'],
    ['- 목숨: 3개', '- Lives: 3'],
    ['- 점수: 1초를 버틸 때마다 10점', '- Points: 10 for each second survived'],
    ['- 45초를 버티면 이겨요', '- You win when you survive 45 seconds'],
    ['- `R`을 누르면 다시 시작해요', '- `R` starts again'],
    BLANK,
    [
      'AI에게 무엇을 만들지 설명하고, 이 규칙을 `game-spec.json`에 적어 달라고 해요. 게임은 다음 미션에서 만들어요.',
      'Tell the AI what you’re going to build, and have it write these rules into `game-spec.json`. You build the game in the next mission.',
    ],
    BLANK,
    SPEC_FORM,
  ),
  text(
    ['운석이 떨어지고 우주선이 피하게 해요.', 'Make the meteors fall and the ship dodge them.'],
    BLANK,
    [
      'AI에게 `src/game.js`의 `step()`을 만들어 달라고 해요. 움직이기, 운석이 나와 떨어지기, 부딪히기, 시간과 점수, 이기고 지기까지예요.',
      'Ask the AI to build `step()` in `src/game.js`: moving, meteors that appear and fall, collisions, time and score, winning and losing.',
    ],
    BLANK,
    [
      '무작위로 정하는 것은 모두 `nextRandom(state)`로 해야 해요. `Math.random()`을 쓰면 같은 게임을 다시 해 볼 수 없어서 검사에 걸려요.',
      'Everything random has to come from `nextRandom(state)`. With `Math.random()` the same game can’t be played again, and the check fails.',
    ],
  ),
  text(
    ['운석이 너무 빠른가요? 너무 자주 나오나요?', 'Are the meteors too fast? Do they come too often?'],
    BLANK,
    [
      '게임을 해 보고, 고칠 곳을 적어도 하나 스스로 정해요. 무엇을 어떻게 바꿀지 AI에게 말하고, 통과하던 검사는 계속 통과하게 해요.',
      'Play, and decide for yourself on at least one thing to change. Tell the AI what to change and how, and make sure that the checks still pass.',
    ],
  ),
  text(
    ['버그 챌린지: 이번에도 문제가 하나 숨어 있어요.', 'Bug Challenge: one problem is hidden here too.'],
    BLANK,
    ['**검사해보기**를 누르고, 원인을 찾아 고쳐요.', 'Press **Run checks**, find the cause and fix it.'],
  ),
  text(
    ['기능을 하나 골라 게임에 넣어요.', 'Pick one feature and add it to the game.'],
    BLANK,
    [
      '- **Shield**: 10초를 버틸 때마다 보호막이 생겨 한 번 막아 줘요 (`state.shield`)',
      '- **Shield**: every 10 seconds you survive, you get a shield that takes one hit (`state.shield`)',
    ],
    ['- **Speed-up**: 15초마다 운석이 빨라져요', '- **Speed-up**: every 15 seconds the meteors get faster'],
    [
      '- **Twin Meteors**: 20초부터 운석이 두 개씩 나와요',
      '- **Twin Meteors**: from 20 seconds on, meteors come in pairs',
    ],
    BLANK,
    [
      '고른 이름을 `game-spec.json`의 `feature`에 적어 달라고 해요. 적혀 있어야 검사가 그 기능을 찾아요.',
      'Have its name written into `feature` in `game-spec.json`. Without it, the checks don’t look for your feature.',
    ],
  ),
  text(['이 게임이 정말 제대로 되는지 증명해요.', 'Prove that this game really works.'], BLANK, [
    '> 무엇을 확인할지는 이번에도 알려 주지 않아요. 지난 게임에서 해 본 것을 여기서 써 봐요.',
    '> Again, you won’t be told what to check. Use what you did in your last game.',
  ]),
  text(
    [
      '친구가 열자마자 할 수 있게 마무리해요.',
      'Finish the game so that a friend can play it the moment it opens.',
    ],
    BLANK,
    ['- 게임 이름 (페이지의 `title`)', '- A name for the game (the page’s `title`)'],
    ['- 조작 방법 설명', '- The controls, explained'],
    ['- 이겼을 때와 졌을 때 나오는 화면', '- A screen for winning and one for losing'],
  ),
];

export const SPACE_DODGER: Pack = {
  id: 'space-dodger',
  title: { ko: 'Space Dodger', en: 'Space Dodger' },
  tagline: {
    ko: '떨어지는 운석을 45초 동안 피하는 게임을 만들어요. 운석이 매번 다르게 떨어져도, 검사 결과는 언제나 같아야 해요.',
    en: 'Build a game of dodging meteors for 45 seconds. They fall differently every time, but your checks still have to come out the same.',
  },
  learns: {
    ko: '무작위 다루기 · 난이도 설계 · 같은 스킬, 새로운 세계',
    en: 'Taming randomness · Difficulty design · Same skills, new world',
  },
  estimatedMinutes: 90,
  unlock: SPACE_DODGER_UNLOCK,
  units: [
    {
      missions: arcadeMissions({
        prefix: 'sd',
        title: 'Space Dodger',
        context: dodgerContext,
        extraLevel: 1,
        briefs: BRIEFS,
      }),
    },
  ],
};
