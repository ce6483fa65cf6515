/** What each suite asks of the game. The shape of its state is described at the top of "src/game.js". */
import { featureTests } from './feature.mjs';
import { copyOf, endOf, startGame, withRandom } from './play.mjs';
import { restartTests } from './restart.mjs';

export { spec } from './spec.mjs';

const PARTS = {
  paddle: ['패들이', 'the paddle'],
  balls: ['공이', 'the ball'],
  bricks: ['벽돌이', 'the bricks'],
  speed: ['공의 속도가', 'the speed of the ball'],
  lives: ['목숨이', 'the lives'],
  score: ['점수가', 'the score'],
  status: ['게임이', 'the game'],
};
const NEEDED = ['paddle', 'balls', 'bricks', 'lives', 'score', 'status'];

export const core = {
  async 'ball moves'(expect) {
    const { state, play } = await newGame(expect);
    const { x, y } = state.balls[0];
    play(0.2);
    expect(
      state.balls[0]?.x !== x || state.balls[0]?.y !== y,
      '공이 움직이지 않아요.',
      'The ball doesn’t move.',
    );
  },
  async 'paddle moves'(expect) {
    const { state, play, WIDTH } = await newGame(expect);
    play(0.2, { right: true }, keepBallUp);
    const start = state.paddle.x;
    play(0.5, { left: true }, keepBallUp);
    expect(state.paddle.x < start, '왼쪽 키를 눌러도 패들이 안 가요.', 'The paddle doesn’t go left.');
    const left = state.paddle.x;
    play(5, { right: true }, keepBallUp);
    expect(state.paddle.x > left, '오른쪽 키를 눌러도 패들이 안 가요.', 'The paddle doesn’t go right.');
    expect(
      state.paddle.x + state.paddle.width <= WIDTH + 1,
      '패들이 화면 밖으로 나가요.',
      'The paddle leaves the screen.',
    );
  },
  async 'ball bounces off the walls'(expect) {
    const { state, play, WIDTH } = await newGame(expect);
    placeBall(state, { x: WIDTH - 40, y: 300, vx: 240, vy: -180 });
    const isInside = play(4, {}, keepBallUp, () =>
      state.balls.every(({ x, y }) => x > -20 && x < WIDTH + 20 && y > -20),
    );
    expect(
      isInside,
      '공이 벽에서 튕기지 않고 나가 버려요.',
      'The ball flies out instead of bouncing off the walls.',
    );
  },
  async 'ball bounces off the paddle'(expect) {
    const { state, play, PADDLE_Y } = await newGame(expect);
    const { lives } = state;
    const { x, width } = state.paddle;
    placeBall(state, { x: x + width / 2, y: PADDLE_Y - 40, vx: 0, vy: 300 });
    play(2, {}, undefined, () => state.balls[0]?.vy > 0);
    expect(
      state.balls[0]?.vy < 0 && state.lives === lives,
      '공이 패들에서 튕기지 않아요.',
      'The ball doesn’t bounce off the paddle.',
    );
  },
  async 'a brick gives 10 points'(expect) {
    const { state, play } = await newGame(expect);
    const { score } = state;
    const broken = breakBrick(state, play);
    expect(broken > 0, '공이 닿아도 벽돌이 안 깨져요.', 'A brick that the ball hits doesn’t break.');
    expect(
      state.score === score + 10 * broken,
      '벽돌 하나를 깨면 10점이어야 해요.',
      'Breaking a brick should give 10 points.',
    );
  },
  async 'a game has 3 lives'(expect) {
    const { state, play, HEIGHT } = await newGame(expect);
    const { lives } = state;
    expect(lives === 3, '게임은 목숨 3개로 시작해야 해요.', 'The game should begin with 3 lives.');
    const dropBall = () => {
      for (const ball of state.balls) Object.assign(ball, { x: 5, y: HEIGHT + 60, vx: 0, vy: 300 });
    };
    dropBall();
    play(1, {}, undefined, () => state.lives === lives);
    play(0.2); // the same ball must not be lost again in each frame
    expect(
      state.lives === lives - 1,
      '공을 놓치면 목숨이 하나 줄어야 해요.',
      'Losing the ball should cost one life.',
    );
    play(3, {}, undefined, () => state.balls.length === 0);
    expect(
      !endOf(state) && state.balls.length > 0,
      '목숨이 남았는데 새 공이 안 나와요.',
      'There are lives left, but no new ball appears.',
    );
    play(20, {}, dropBall);
    expect(
      endOf(state) === 'lost',
      '목숨을 다 잃어도 게임이 진 것으로 끝나지 않아요.',
      'When all lives are gone, the game doesn’t end as a loss.',
    );
  },
  async 'clearing every brick wins'(expect) {
    const { state, play } = await newGame(expect);
    state.bricks = state.bricks.filter(({ power }) => !power).slice(-1);
    breakBrick(state, play);
    play(3, {}, keepBallUp);
    expect(
      endOf(state) === 'won',
      '벽돌을 다 깨도 게임이 이긴 것으로 끝나지 않아요.',
      'When every brick is gone, the game doesn’t end as a win.',
    );
  },
};

export const bughunt = restartTests(newGame, PARTS);

export const feature = featureTests({
  'Power-up': { spelling: /powerup|파워업/, test: powerUp },
  'Speed Ramp': { spelling: /speedramp|스피드램프/, test: speedRamp },
  'Multi-ball': { spelling: /multiball|멀티볼/, test: multiBall },
});

async function powerUp(expect) {
  const { state, play } = await newGameWithPower(expect);
  const brick = state.bricks.find(isPowerBrick);
  expect(
    brick,
    '파워 벽돌을 못 찾았어요. AI에게 파워 벽돌마다 power: true를 넣어 달라고 해요.',
    'No power brick was found. Ask the AI to give each one power: true.',
  );
  const { width } = state.paddle;
  breakBrick(state, play, brick);
  state.paddle.x = brick.x + (brick.width - width) / 2; // what makes it wider may first fall down
  play(8, {}, keepBallUp, () => state.paddle.width <= width);
  expect(
    state.paddle.width > width,
    '파워 벽돌을 깨도 패들이 안 넓어져요.',
    'Breaking a power brick doesn’t widen the paddle.',
  );
}

async function speedRamp(expect) {
  const slow = await speedWith(expect, () => 0);
  const fast = await speedWith(expect, (score) => Math.min(Math.max(score, 40), 80));
  expect(fast > slow * 1.01, '50점이 되어도 공이 안 빨라져요.', 'The ball doesn’t get faster at 50 points.');
}

/** How far the ball gets in a frame after a while, when the score is held like this. */
async function speedWith(expect, hold) {
  const { state, play, PADDLE_Y } = await withRandom(0.6, () => newGame(expect));
  const bricks = state.bricks.map((brick) => copyOf(brick));
  const distances = [];
  let last = state.balls[0];
  await withRandom(0.6, () =>
    play(15, {}, (game) => {
      holdPaddleUnderBall(game, PADDLE_Y);
      game.score = hold(game.score);
      if (game.bricks.length < bricks.length / 2) game.bricks = bricks.map((brick) => copyOf(brick));
      const [ball = last] = game.balls;
      distances.push(Math.hypot(ball.x - last.x, ball.y - last.y));
      last = { ...ball };
    }),
  );
  const late = distances.slice(-distances.length / 3).sort((a, b) => a - b);
  return late[Math.floor(late.length / 2)]; // a bounce makes a frame shorter, a new ball makes it longer
}

async function multiBall(expect) {
  const { state, play } = await newGame(expect);
  state.score = 20;
  breakBrick(state, play);
  play(3, {}, keepBallUp, () => state.balls.length < 2);
  expect(
    state.balls.length >= 2,
    '30점이 되어도 state.balls에 공이 하나예요.',
    'At 30 points there’s still one ball in state.balls.',
  );
}

function newGame(expect) {
  return startGame(expect, NEEDED, ({ balls }) => balls[0]?.y);
}

/** Chance may decide which bricks have power. */
async function newGameWithPower(expect) {
  let game = await newGame(expect);
  for (let tries = 0; tries < 20 && !game.state.bricks.some(isPowerBrick); tries++) {
    game = await newGame(expect);
  }
  return game;
}

function isPowerBrick(brick) {
  return Object.entries(brick).some(([name, value]) => value && /power/i.test(`${name} ${value}`));
}

/** Sends a single ball up into a brick from just below, more than once if need be, and gives how many broke. */
function breakBrick(state, play, brick = state.bricks.findLast((other) => !isPowerBrick(other))) {
  const right = brick.x + brick.width;
  const beside = state.bricks.filter(({ x, width }) => x >= right || x + width <= brick.x);
  state.bricks = [brick, ...beside];
  const count = state.bricks.length;
  for (let tries = 0; tries < 5 && state.bricks.length === count; tries++) {
    placeBall(state, { x: brick.x + brick.width / 2, y: brick.y + brick.height + 40, vx: 0, vy: -240 });
    play(0.5, {}, undefined, () => state.bricks.length === count);
  }
  return count - state.bricks.length;
}

/** Leaves one ball. */
function placeBall(state, place) {
  state.balls = [copyOf(state.balls[0] ?? {}, place)];
}

/** Only a ball that bounces off the paddle gets its new speed in many games. */
function holdPaddleUnderBall({ paddle, balls }, paddleY) {
  if (balls[0]) paddle.x = balls[0].x - paddle.width / 2;
  for (const ball of balls) if (ball.y > paddleY + 10) ball.vy = -Math.abs(ball.vy);
}

function keepBallUp({ balls }) {
  for (const ball of balls) if (ball.y > 360) ball.vy = -Math.abs(ball.vy);
}
