import { arcadeMissions, SPEC_FORM } from '../../arcade/missions';
import { missionContext } from '../../form/contexts';
import type { Pack } from '../../form/pack';
import { BLANK, text } from '../../form/text';

const context = (task: string) => missionContext('game-dev', task, 'none', 'friends');

const BRIEFS = [
  text(
    ['벽돌 깨기 게임의 첫 규칙을 정해요.', 'Set the first rules for your brick-breaking game.'],
    BLANK,
    ['- 조작: `←` `→` 또는 `A` `D`', '- Controls: `←` `→` or `A` `D`'],
    ['- 목숨: 3개', '- Lives: 3'],
    ['- 점수: 벽돌 하나에 10점', '- Points: 10 for each brick'],
    ['- 벽돌을 모두 깨면 이겨요', '- You win when every brick is gone'],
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
    ['게임을 처음으로 움직이게 해요.', 'Get the game moving for the first time.'],
    BLANK,
    [
      'AI에게 `src/game.js`의 `step()`을 만들어 달라고 해요. 공이 튕기고, 벽돌이 깨지고, 이기거나 져야 해요. 아직 예쁘지 않아도 돼요.',
      'Ask the AI to build `step()` in `src/game.js`. The ball bounces, bricks break, and you can win or lose. It doesn’t have to look good yet.',
    ],
    BLANK,
    ['이번에 어디까지 만들지는 AI에게 맡겨 봐요.', 'Let the AI decide how much to build first.'],
  ),
  text(
    ['게임을 해 보고 어색한 곳을 하나 찾아요.', 'Play the game and find one thing that feels off.'],
    BLANK,
    ['1. **결과물 열기**를 눌러 게임을 해요.', '1. Press **Open my work** and play.'],
    ['2. 무엇을 어떻게 바꿀지 AI에게 정확하게 말해요.', '2. Tell the AI exactly what to change, and how.'],
    ['3. 원래 되던 것은 그대로 두라고 해요.', '3. Tell it to leave alone what already works.'],
  ),
  text(
    [
      '버그 챌린지: 게임 어딘가에 문제가 하나 숨어 있어요.',
      'Bug Challenge: somewhere in the game, one problem is hidden.',
    ],
    BLANK,
    ['1. **검사해보기**를 눌러 무엇이 안 맞는지 봐요.', '1. Press **Run checks** and see what fails.'],
    ['2. AI와 함께 원인을 찾아요.', '2. Find the cause together with the AI.'],
    ['3. 고치고 다시 검사해요.', '3. Fix it and run the checks again.'],
  ),
  text(
    ['기능을 하나 골라 게임에 넣어요.', 'Pick one feature and add it to the game.'],
    BLANK,
    [
      '- **Power-up**: 파워 벽돌을 깨면 패들이 넓어져요',
      '- **Power-up**: breaking a power brick widens the paddle',
    ],
    ['- **Speed Ramp**: 50점부터 공이 빨라져요', '- **Speed Ramp**: from 50 points on, the ball is faster'],
    [
      '- **Multi-ball**: 30점부터 공이 두 개예요 (`state.balls`)',
      '- **Multi-ball**: from 30 points on, there are two balls (`state.balls`)',
    ],
    BLANK,
    [
      '고른 이름을 `game-spec.json`의 `feature`에 적어 달라고 해요. 적혀 있어야 검사가 그 기능을 찾아요.',
      'Have its name written into `feature` in `game-spec.json`. Without it, the checks don’t look for your feature.',
    ],
  ),
  text(
    [
      '친구에게 보내기 전에, 게임이 정말 제대로 되는지 확인해요.',
      'Before you send the game to a friend, make sure that it really works.',
    ],
    BLANK,
    [
      '> 무엇을 확인할지는 알려 주지 않아요. 그걸 알아내는 게 이번 미션이에요.',
      '> You won’t be told what to check. Figuring that out is the mission.',
    ],
  ),
  text(
    [
      '새 기능은 그만 넣고, 친구가 열자마자 할 수 있게 마무리해요.',
      'No more features: finish the game so that a friend can play it the moment it opens.',
    ],
    BLANK,
    ['- 게임 이름 (페이지의 `title`)', '- A name for the game (the page’s `title`)'],
    ['- 조작 방법 설명', '- The controls, explained'],
    ['- 이겼을 때와 졌을 때 나오는 화면', '- A screen for winning and one for losing'],
  ),
];

export const NEON_BREAKOUT: Pack = {
  id: 'neon-breakout',
  title: { ko: 'Neon Breakout', en: 'Neon Breakout' },
  tagline: {
    ko: '나만의 벽돌 깨기 게임을 만들어요. 코드를 다 쓰는 대신 무엇을 만들지 정하고, 맡기고, 해 보며 문제를 찾고, 다 될 때까지 확인해요.',
    en: 'Build a brick-breaking game of your own. You don’t write all the code: you decide what to build, hand it over, find problems by playing, and check until it’s done.',
  },
  learns: {
    ko: 'Agent 지시하기 · 반복 개선 · 디버깅 · 검증하기',
    en: 'Directing the Agent · Iterating · Debugging · Verifying',
  },
  estimatedMinutes: 105,
  units: [
    {
      missions: arcadeMissions({
        prefix: 'nb',
        title: 'Neon Breakout',
        context,
        extraLevel: 0,
        briefs: BRIEFS,
      }),
    },
  ],
};
