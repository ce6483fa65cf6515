/** An example of a well-made game. `games.test.ts` runs the game's tests on it. */
import { createGame, HEIGHT, nextRandom, SHIP_Y, WIDTH } from './starter-game.js';

export { createGame, HEIGHT, nextRandom, SHIP_Y, WIDTH };

const FEATURE = 'none';
const SHIP_SPEED = 360;
const METEORS_EVERY_SECONDS = 0.5;

export function step(state, input, seconds) {
  if (state.status !== 'playing') return;
  const { ship } = state;
  const way = (input.right ? 1 : 0) - (input.left ? 1 : 0);
  ship.x = Math.min(WIDTH - ship.width, Math.max(0, ship.x + way * SHIP_SPEED * seconds));
  const before = state.time;
  state.time += seconds;
  if (hasPassed(METEORS_EVERY_SECONDS, before, state.time)) dropMeteors(state);
  if (hasPassed(1, before, state.time)) state.score += 10;
  if (FEATURE === 'shield' && hasPassed(10, before, state.time)) state.shield = true;
  if (FEATURE === 'speed-up' && hasPassed(15, before, state.time)) state.fallSpeed *= 1.3;
  moveMeteors(state, seconds);
  if (state.status === 'playing' && state.time >= 45) state.status = 'won';
}

function dropMeteors(state) {
  const count = FEATURE === 'twin-meteors' && state.time >= 20 ? 2 : 1;
  for (let index = 0; index < count; index++) {
    state.meteors.push({ x: nextRandom(state) * WIDTH, y: -20, radius: 16, vy: state.fallSpeed });
  }
}

function moveMeteors(state, seconds) {
  const { ship } = state;
  for (const meteor of state.meteors) meteor.y += meteor.vy * seconds;
  const hits = state.meteors.filter(
    ({ x, y, radius }) =>
      y + radius > SHIP_Y &&
      y - radius < SHIP_Y + 24 &&
      x + radius > ship.x &&
      x - radius < ship.x + ship.width,
  );
  state.meteors = state.meteors.filter((meteor) => !hits.includes(meteor) && meteor.y < HEIGHT + 40);
  for (const _hit of hits) loseLife(state);
}

function loseLife(state) {
  if (state.shield) {
    state.shield = false;
    return;
  }
  state.lives = Math.max(0, state.lives - 1);
  if (state.lives === 0) state.status = 'lost';
}

function hasPassed(every, before, now) {
  return Math.floor(now / every) > Math.floor(before / every);
}
