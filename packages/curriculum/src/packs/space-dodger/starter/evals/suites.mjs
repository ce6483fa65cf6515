/** What each suite asks of the game. The shape of its state is described at the top of "src/game.js". */
import { featureTests } from './feature.mjs';
import { copyOf, endOf, startGame, withRandom } from './play.mjs';
import { restartTests } from './restart.mjs';

export { spec } from './spec.mjs';

const PARTS = {
  ship: ['우주선이', 'the ship'],
  meteors: ['운석이', 'the meteors'],
  fallSpeed: ['운석의 속도가', 'the speed of the meteors'],
  time: ['버틴 시간이', 'the time survived'],
  lives: ['목숨이', 'the lives'],
  score: ['점수가', 'the score'],
  status: ['게임이', 'the game'],
};
const NEEDED = ['ship', 'meteors', 'lives', 'score', 'status'];
/** By chance, one meteor may be faster than the next. */
const SEEDS = [1, 2, 3, 4, 5, 6, 7, 8];

export const core = {
  async 'ship moves'(expect) {
    const { state, play, WIDTH } = await newGame(expect);
    play(0.2, { right: true }, clearSky);
    const start = state.ship.x;
    play(0.5, { left: true }, clearSky);
    expect(state.ship.x < start, '왼쪽 키를 눌러도 우주선이 안 가요.', 'The ship doesn’t go left.');
    const left = state.ship.x;
    play(5, { right: true }, clearSky);
    expect(state.ship.x > left, '오른쪽 키를 눌러도 우주선이 안 가요.', 'The ship doesn’t go right.');
    expect(
      state.ship.x + state.ship.width <= WIDTH + 1,
      '우주선이 화면 밖으로 나가요.',
      'The ship leaves the screen.',
    );
  },
  async 'meteors fall'(expect) {
    const { state, play } = await newGame(expect);
    waitForMeteor(state, play);
    expect(state.meteors.length > 0, '5초가 지나도 운석이 안 나와요.', 'No meteor appears within 5 seconds.');
    const y = lowest(state);
    play(0.2);
    expect(lowest(state) > y, '운석이 떨어지지 않아요.', 'The meteors don’t fall.');
  },
  async 'a game has 3 lives'(expect) {
    const { state, play, SHIP_Y } = await newGame(expect);
    const { lives } = state;
    expect(lives === 3, '게임은 목숨 3개로 시작해야 해요.', 'The game should begin with 3 lives.');
    const hitShip = meteorOnShip(state, play, SHIP_Y);
    play(3, {}, hitShip, () => state.lives === lives);
    play(0.5); // the same meteor must not hit again in each frame
    expect(
      state.lives === lives - 1,
      '운석에 한 번 맞으면 목숨이 하나 줄어야 해요.',
      'One hit should cost one life.',
    );
    play(30, {}, hitShip);
    expect(
      endOf(state) === 'lost',
      '목숨을 다 잃어도 게임이 진 것으로 끝나지 않아요.',
      'When all lives are gone, the game doesn’t end as a loss.',
    );
  },
  async 'a second gives 10 points'(expect) {
    const { state, play } = await newGame(expect);
    play(5.5, {}, clearSky);
    expect(
      state.score >= 50 && state.score < 60,
      `5초를 버티면 50점이어야 하는데 ${state.score}점이에요.`,
      `Surviving 5 seconds should give 50 points, but it gives ${state.score}.`,
    );
  },
  async 'surviving 45 seconds wins'(expect) {
    const { state, play } = await newGame(expect);
    play(44, {}, clearSky);
    expect(!endOf(state), '45초가 되기 전에 게임이 끝나요.', 'The game ends before 45 seconds are over.');
    play(2, {}, clearSky);
    expect(
      endOf(state) === 'won',
      '45초를 버텨도 게임이 이긴 것으로 끝나지 않아요.',
      'After 45 seconds, the game doesn’t end as a win.',
    );
  },
  async 'the same seed gives the same game'(expect) {
    const [first, second] = [
      await withRandom(0.1, () => playOn(expect)),
      await withRandom(0.9, () => playOn(expect)),
    ];
    expect(
      first === second,
      '같은 게임을 다시 하면 운석이 달라져요. AI에게 Math.random() 대신 nextRandom(state)를 쓰고, 바뀌는 값은 모두 state에 두라고 해요.',
      'Playing the same game again gives different meteors. Tell the AI to use nextRandom(state) instead of Math.random(), and to keep every value that changes in state.',
    );
  },
};

export const bughunt = restartTests(newGame, PARTS);

export const feature = featureTests({
  Shield: { spelling: /shield|실드|쉴드|보호막/, test: shield },
  'Speed-up': { spelling: /speedup|스피드업/, test: speedUp },
  'Twin Meteors': { spelling: /twinmeteor|트윈|쌍둥이/, test: twinMeteors },
});

async function shield(expect) {
  const { state, play, SHIP_Y } = await newGame(expect);
  const hitShip = meteorOnShip(state, play, SHIP_Y);
  play(10.5, {}, clearSky);
  expect(
    state.shield,
    '10초를 버텨도 state.shield가 안 생겨요.',
    'After 10 seconds there’s no state.shield.',
  );
  const { lives } = state;
  hitShip();
  play(0.1);
  expect(
    state.lives === lives,
    '보호막이 있는데도 목숨이 줄어요.',
    'A hit costs a life even with the shield.',
  );
  expect(
    !state.shield,
    '보호막이 한 번 막은 뒤에도 state.shield에 남아 있어요.',
    'After taking a hit, the shield is still there in state.shield.',
  );
}

async function speedUp(expect) {
  const early = await nextMeteorsAfter(expect, 1);
  const late = await nextMeteorsAfter(expect, 16);
  expect(
    late.speed > early.speed * 1.01,
    '15초가 지나도 운석이 안 빨라져요.',
    'Meteors don’t get faster after 15 seconds.',
  );
}

async function twinMeteors(expect) {
  const early = await nextMeteorsAfter(expect, 1);
  const late = await nextMeteorsAfter(expect, 21);
  expect(
    late.count > early.count * 1.5,
    '20초가 지나도 운석이 두 개씩 나오지 않아요.',
    'After 20 seconds meteors still don’t come in pairs.',
  );
}

/** How far the next meteor falls in a moment, and how many come together, over several games. */
async function nextMeteorsAfter(expect, seconds) {
  const sum = { speed: 0, count: 0 };
  for (const seed of SEEDS) {
    const { state, play } = await newGame(expect);
    play(seconds, {}, clearSky);
    clearSky(state);
    state.seed = seed; // by which chance makes the same meteor, early and late
    waitForMeteor(state, play);
    const y = lowest(state);
    play(0.2);
    sum.speed += lowest(state) - y;
    sum.count += state.meteors.length;
  }
  return sum;
}

function newGame(expect) {
  return startGame(expect, NEEDED, ({ ship }) => ship.x);
}

/** The game after ten seconds. */
async function playOn(expect) {
  const { state, play } = await newGame(expect);
  play(10);
  const { ship, meteors, lives, score } = state;
  return JSON.stringify([ship, meteors, lives, score]);
}

/** Gives what puts a meteor, such as the game makes them, on the ship. */
function meteorOnShip(state, play, y) {
  waitForMeteor(state, play);
  const [meteor = { radius: 16, vy: 180 }] = state.meteors;
  return () => {
    state.meteors = [copyOf(meteor, { x: state.ship.x + state.ship.width / 2, y })];
  };
}

function waitForMeteor(state, play) {
  play(5, {}, undefined, () => state.meteors.length === 0);
}

function lowest({ meteors }) {
  return Math.max(...meteors.map(({ y }) => y));
}

function clearSky(state) {
  state.meteors = [];
}
