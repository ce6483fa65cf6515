/** Joins keys, rules and picture. */
import { createGame, step } from './game.js';
import { draw } from './render.js';
import { restart } from './restart.js';

const KEYS = { ArrowLeft: 'left', KeyA: 'left', ArrowRight: 'right', KeyD: 'right' };
/** A page that was in the background must not jump ahead. */
const LONGEST_STEP_SECONDS = 1 / 30;

const picture = document.getElementById('game').getContext('2d');
const state = createGame();
const input = { left: false, right: false };

addEventListener('keydown', ({ code }) => {
  if (code in KEYS) input[KEYS[code]] = true;
  if (code === 'KeyR') restart(state);
});
addEventListener('keyup', ({ code }) => {
  if (code in KEYS) input[KEYS[code]] = false;
});
// A key that is let go outside the game sends no "keyup" here.
addEventListener('blur', () => Object.assign(input, { left: false, right: false }));

let last = performance.now();
requestAnimationFrame(function showNext(now) {
  step(state, input, Math.min((now - last) / 1000, LONGEST_STEP_SECONDS));
  last = now;
  draw(picture, state);
  requestAnimationFrame(showNext);
});
