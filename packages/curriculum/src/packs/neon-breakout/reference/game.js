/** An example of a well-made game. `games.test.ts` runs the game's tests on it. */
import { BALL_RADIUS, createGame as createStarter, HEIGHT, PADDLE_Y, WIDTH } from './starter-game.js';

export { BALL_RADIUS, HEIGHT, PADDLE_Y, WIDTH };

const FEATURE = 'none';
const PADDLE_SPEED = 420;
/** With the speed-ramp feature, the ball leaves the paddle at this speed from 50 points on. */
const FAST = 330;

export function createGame() {
  const state = { ...createStarter(), multiBallLaunched: false };
  if (FEATURE === 'power-up') for (const index of [3, 12]) state.bricks[index].power = true;
  return state;
}

export function step(state, input, seconds) {
  if (state.status !== 'playing') return;
  const { paddle } = state;
  const way = (input.right ? 1 : 0) - (input.left ? 1 : 0);
  paddle.x = Math.min(WIDTH - paddle.width, Math.max(0, paddle.x + way * PADDLE_SPEED * seconds));
  for (const ball of state.balls) moveBall(state, ball, seconds);
  state.balls = state.balls.filter(({ y }) => y < HEIGHT + BALL_RADIUS);
  if (state.balls.length === 0) loseLife(state);
  if (state.bricks.length === 0) state.status = 'won';
}

function moveBall(state, ball, seconds) {
  const { paddle, bricks } = state;
  ball.x += ball.vx * seconds;
  ball.y += ball.vy * seconds;
  if (ball.x < BALL_RADIUS) ball.vx = Math.abs(ball.vx);
  if (ball.x > WIDTH - BALL_RADIUS) ball.vx = -Math.abs(ball.vx);
  if (ball.y < BALL_RADIUS) ball.vy = Math.abs(ball.vy);
  if (ball.vy > 0 && isInside(ball, { ...paddle, y: PADDLE_Y, height: 12 })) {
    ball.vy = FEATURE === 'speed-ramp' && state.score >= 50 ? -FAST : -ball.vy;
  }
  const hit = bricks.find((brick) => isInside(ball, brick));
  if (!hit) return;
  bricks.splice(bricks.indexOf(hit), 1);
  ball.vy = -ball.vy;
  scorePoints(state, hit);
}

function scorePoints(state, brick) {
  state.score += 10;
  if (brick.power) state.paddle.width += 40;
  if (FEATURE === 'multi-ball' && state.score >= 30 && !state.multiBallLaunched) {
    state.multiBallLaunched = true;
    state.balls.push({ ...state.balls[0], vx: 120 });
  }
}

function loseLife(state) {
  state.lives--;
  if (state.lives === 0) state.status = 'lost';
  else state.balls = createStarter().balls;
}

function isInside({ x, y }, { x: left, y: top, width, height }) {
  return (
    x > left - BALL_RADIUS &&
    x < left + width + BALL_RADIUS &&
    y > top - BALL_RADIUS &&
    y < top + height + BALL_RADIUS
  );
}
