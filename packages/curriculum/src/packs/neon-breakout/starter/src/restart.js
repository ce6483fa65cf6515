import { createGame } from './game.js';

/** Begins a game again from the start. */
export function restart(state) {
  const { balls, bricks, speed, lives, score, status } = createGame();
  Object.assign(state, { balls, bricks, speed, lives, score, status });
}
