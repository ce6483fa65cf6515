/** What each suite asks of the game. The shape of its state is described at the top of "src/game.js". */
import { chosenFeature, newGame } from './common.mjs';

export { bughunt, spec } from './common.mjs';

export const core = {
  async 'ball moves'(expect) {
    const { state, play } = await newGame();
    const { x, y } = state.balls[0];
    play(0.2);
    expect(
      state.balls[0].x !== x || state.balls[0].y !== y,
      'step()을 불러도 공이 움직이지 않아요.',
      'The ball doesn’t move when step() is called.',
    );
  },
  async 'paddle moves'(expect) {
    const { state, play, WIDTH } = await newGame();
    const start = state.paddle.x;
    play(0.2, { left: true });
    expect(state.paddle.x < start, '왼쪽 키를 눌러도 받침이 안 가요.', 'The paddle doesn’t go left.');
    play(5, { right: true }, keepBallUp);
    expect(state.paddle.x > start, '오른쪽 키를 눌러도 받침이 안 가요.', 'The paddle doesn’t go right.');
    expect(
      state.paddle.x + state.paddle.width <= WIDTH + 1,
      '받침이 화면 밖으로 나가요.',
      'The paddle leaves the screen.',
    );
  },
  async 'ball bounces off the walls'(expect) {
    const { state, play, WIDTH } = await newGame();
    state.balls = [{ x: WIDTH - 40, y: 300, vx: 240, vy: -180 }];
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
    const { state, play, PADDLE_Y } = await newGame();
    state.balls = [{ x: state.paddle.x + state.paddle.width / 2, y: PADDLE_Y - 40, vx: 0, vy: 300 }];
    play(0.4);
    expect(state.balls[0]?.vy < 0, '공이 받침에서 튕기지 않아요.', 'The ball doesn’t bounce off the paddle.');
  },
  async 'a brick gives 10 points'(expect) {
    const { state, play } = await newGame();
    const count = aimAtBrick(state);
    play(0.5, {}, undefined, () => state.bricks.length === count);
    expect(
      state.bricks.length === count - 1,
      '공이 닿아도 벽돌이 안 깨져요.',
      'A brick that the ball hits doesn’t break.',
    );
    expect(
      state.score === 10,
      '벽돌 하나를 깨면 10점이어야 해요.',
      'Breaking a brick should give 10 points.',
    );
  },
  async 'a lost ball costs a life'(expect) {
    const { state, play, HEIGHT } = await newGame();
    const dropBall = () => {
      for (const ball of state.balls) Object.assign(ball, { x: 5, y: HEIGHT + 60, vx: 0, vy: 300 });
    };
    dropBall();
    play(0.2);
    expect(state.lives === 2, '공을 놓쳐도 목숨이 안 줄어요.', 'Losing the ball doesn’t cost a life.');
    play(3, {}, undefined, () => state.balls.length === 0);
    expect(
      state.status === 'playing' && state.balls.length > 0,
      '목숨이 남았는데 새 공이 안 나와요.',
      'There are lives left, but no new ball comes.',
    );
    play(20, {}, dropBall, () => state.status === 'playing');
    expect(
      state.status === 'lost',
      '목숨이 없으면 status가 lost여야 해요.',
      'Without lives, status should be lost.',
    );
  },
  async 'clearing every brick wins'(expect) {
    const { state, play } = await newGame();
    aimAtBrick(state);
    state.bricks = state.bricks.slice(0, 1);
    play(0.5);
    expect(
      state.status === 'won',
      '벽돌을 다 깨면 status가 won이어야 해요.',
      'With every brick gone, status should be won.',
    );
  },
};

export const feature = chosenFeature({
  'power-up': powerUp,
  'speed-ramp': speedRamp,
  'multi-ball': multiBall,
});

async function powerUp(expect) {
  const { state, play } = await newGame();
  const brick = state.bricks.find(({ power }) => power);
  expect(brick, 'power: true인 벽돌이 하나도 없어요.', 'No brick has power: true.');
  const { width } = state.paddle;
  aimAtBrick(state, brick);
  play(0.5);
  expect(
    state.paddle.width > width,
    '파워 벽돌을 깨도 받침이 안 넓어져요.',
    'Breaking a power brick doesn’t widen the paddle.',
  );
}

async function speedRamp(expect) {
  const slow = await speedAfterBrick(0);
  const fast = await speedAfterBrick(40);
  expect(fast > slow * 1.01, '50점이 되어도 공이 안 빨라져요.', 'The ball doesn’t get faster at 50 points.');
}

/** How far the ball gets in a frame at most. */
async function speedAfterBrick(score) {
  const { state, play } = await newGame();
  state.score = score;
  aimAtBrick(state);
  let [last] = state.balls;
  let fastest = 0;
  play(0.6, {}, ({ balls: [ball = last] }) => {
    fastest = Math.max(fastest, Math.hypot(ball.x - last.x, ball.y - last.y));
    last = { ...ball };
  });
  return fastest;
}

async function multiBall(expect) {
  const { state, play } = await newGame();
  state.score = 20;
  aimAtBrick(state);
  play(0.5);
  expect(
    state.balls.length >= 2,
    '30점이 되어도 state.balls에 공이 하나예요.',
    'At 30 points there’s still one ball in state.balls.',
  );
}

/** Sends a single ball up into a brick from just below, and gives how many bricks stand. */
function aimAtBrick(state, brick = state.bricks.findLast(({ power }) => !power)) {
  state.bricks = [brick, ...state.bricks.filter((other) => other !== brick && other.x !== brick.x)];
  state.balls = [{ x: brick.x + brick.width / 2, y: brick.y + brick.height + 40, vx: 0, vy: -240 }];
  return state.bricks.length;
}

function keepBallUp({ balls }) {
  for (const ball of balls) if (ball.y > 360) ball.vy = -Math.abs(ball.vy);
}
