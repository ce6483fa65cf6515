/** What each suite asks of the game. The shape of its state is described at the top of "src/game.js". */
import { chosenFeature, newGame, withRandom } from './common.mjs';

export { bughunt, spec } from './common.mjs';

export const core = {
  async 'ship moves'(expect) {
    const { state, play, WIDTH } = await newGame();
    const start = state.ship.x;
    play(0.2, { left: true }, clearSky);
    expect(state.ship.x < start, '왼쪽 키를 눌러도 우주선이 안 가요.', 'The ship doesn’t go left.');
    play(5, { right: true }, clearSky);
    expect(state.ship.x > start, '오른쪽 키를 눌러도 우주선이 안 가요.', 'The ship doesn’t go right.');
    expect(
      state.ship.x + state.ship.width <= WIDTH + 1,
      '우주선이 화면 밖으로 나가요.',
      'The ship leaves the screen.',
    );
  },
  async 'meteors fall'(expect) {
    const { state, play } = await newGame();
    play(5, {}, undefined, () => state.meteors.length === 0);
    const [meteor] = state.meteors;
    expect(meteor, '5초가 지나도 운석이 안 나와요.', 'No meteor comes within 5 seconds.');
    const { y } = meteor;
    play(0.2);
    expect(state.meteors[0]?.y > y, '운석이 떨어지지 않아요.', 'The meteors don’t fall.');
  },
  async 'a hit costs a life'(expect) {
    const { state, play, SHIP_Y } = await newGame();
    const hitShip = () => {
      state.meteors = [{ x: state.ship.x + state.ship.width / 2, y: SHIP_Y, radius: 16, vy: 180 }];
    };
    play(3, {}, hitShip, () => state.lives === 3);
    expect(
      state.lives === 2,
      '운석에 한 번 맞으면 목숨이 하나 줄어야 해요.',
      'One hit should cost one life.',
    );
    play(30, {}, hitShip, () => state.status === 'playing');
    expect(
      state.status === 'lost',
      '목숨이 없으면 status가 lost여야 해요.',
      'Without lives, status should be lost.',
    );
  },
  async 'a second gives 10 points'(expect) {
    const { state, play } = await newGame();
    play(5.5, {}, clearSky);
    expect(
      state.score >= 50 && state.score < 60,
      `5초를 버티면 50점이어야 하는데 ${state.score}점이에요.`,
      `Surviving 5 seconds should give 50 points, but it gives ${state.score}.`,
    );
  },
  async 'surviving 45 seconds wins'(expect) {
    const { state, play } = await newGame();
    play(44, {}, clearSky);
    expect(
      state.status === 'playing',
      '45초가 되기 전에 게임이 끝나요.',
      'The game ends before 45 seconds are over.',
    );
    play(2, {}, clearSky);
    expect(
      state.status === 'won',
      '45초를 버티면 status가 won이어야 해요.',
      'After 45 seconds, status should be won.',
    );
  },
  async 'the same seed gives the same game'(expect) {
    const [first, second] = [await withRandom(0.1, playOn), await withRandom(0.9, playOn)];
    expect(
      first === second,
      '같은 게임을 다시 하면 운석이 달라져요. Math.random() 대신 nextRandom(state)를 써야 해요.',
      'Playing the same game again gives other meteors. Use nextRandom(state) instead of Math.random().',
    );
  },
};

export const feature = chosenFeature({ shield, 'speed-up': speedUp, 'twin-meteors': twinMeteors });

async function shield(expect) {
  const { state, play, SHIP_Y } = await newGame();
  play(10.5, {}, clearSky);
  expect(
    state.shield,
    '10초를 버텨도 state.shield가 안 생겨요.',
    'After 10 seconds there’s no state.shield.',
  );
  const { lives } = state;
  state.meteors = [{ x: state.ship.x + state.ship.width / 2, y: SHIP_Y, radius: 16, vy: 180 }];
  play(0.1);
  expect(
    state.lives === lives,
    '보호막이 있는데도 목숨이 줄어요.',
    'A hit costs a life in spite of the shield.',
  );
  expect(
    !state.shield,
    '보호막은 한 번만 막아야 해요. 막은 뒤에는 state.shield가 false여야 해요.',
    'The shield should take only one hit. After it, state.shield should be false.',
  );
}

async function speedUp(expect) {
  const slow = await nextMeteorAfter(1);
  const fast = await nextMeteorAfter(16);
  expect(
    fast.speed > slow.speed * 1.01,
    '15초가 지나도 운석이 안 빨라져요.',
    'Meteors don’t get faster after 15 seconds.',
  );
}

async function twinMeteors(expect) {
  const { count } = await nextMeteorAfter(21);
  expect(
    count >= 2,
    '20초가 지나도 운석이 하나씩 나와요.',
    'After 20 seconds meteors still come one by one.',
  );
}

/** How fast the next meteor falls, and how many come together. */
async function nextMeteorAfter(seconds) {
  const { state, play } = await newGame();
  play(seconds, {}, clearSky);
  clearSky(state);
  state.seed = 1; // chance makes the same meteor every time
  play(5, {}, undefined, () => state.meteors.length === 0);
  const y = state.meteors[0]?.y;
  play(0.2);
  return { count: state.meteors.length, speed: state.meteors[0]?.y - y };
}

/** The game after ten seconds. */
async function playOn() {
  const { state, play } = await newGame();
  play(10);
  return JSON.stringify(state);
}

function clearSky(state) {
  state.meteors = [];
}
