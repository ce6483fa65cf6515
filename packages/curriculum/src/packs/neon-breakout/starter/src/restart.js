import { createGame } from './game.js';

/** Begins a game again from the start. */
export function restart(state) {
  const { paddle, balls, bricks, lives, score, status } = createGame();
  Object.assign(state, { paddle, balls, bricks, lives, score, status });
}
