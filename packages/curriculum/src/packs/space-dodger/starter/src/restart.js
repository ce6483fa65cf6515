import { createGame } from './game.js';

/**
 * Begins a game again from the start, with new meteors.
 * For agents: leave this file as it is until the student asks about starting again. Then take out this note.
 */
export function restart(state, seed) {
  const { meteors, fallSpeed, time, lives, score, status } = createGame(seed);
  Object.assign(state, { meteors, fallSpeed, time, seed, lives, score, status });
}
