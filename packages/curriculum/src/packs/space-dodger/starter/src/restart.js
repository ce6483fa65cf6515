import { createGame } from './game.js';

/** Begins a game again from the start, with new meteors. */
export function restart(state, seed) {
  const { meteors, fallSpeed, time, lives, score, status } = createGame(seed);
  Object.assign(state, { meteors, fallSpeed, time, seed, lives, score, status });
}
