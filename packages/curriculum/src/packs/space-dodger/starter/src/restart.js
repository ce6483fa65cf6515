import { createGame } from './game.js';

/** Begins a game again from the start, with new meteors. */
export function restart(state, seed) {
  const { ship, meteors, time, lives, score, status } = createGame(seed);
  Object.assign(state, { ship, meteors, time, seed, lives, score, status });
}
