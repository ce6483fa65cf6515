/**
 * The rules of the game. Nothing here draws or reads keys, so the game can be tested without a screen.
 *
 * A game is one record, `state`:
 *   ship       { x, width }            x is its left edge; its top edge is at SHIP_Y
 *   meteors    [{ x, y, radius, vy }]  the centre, and the speed of falling in pixels a second
 *   fallSpeed  how fast a new meteor falls, in pixels a second
 *   time       seconds survived
 *   seed       where the random numbers go on
 *   lives, score
 *   status     'playing', then 'won' or 'lost'; before it begins, such as on a start screen, 'ready'
 *
 * What the student has decided stands in "game-spec.json" at the top of the project, such as
 *   { "controls": { "left": ["ArrowLeft", "a"], "right": [...] }, "lives": 3, "points": 10, "win": "...", "restart": "r" }
 * Later "feature" joins it, which has to be called so.
 */
export const WIDTH = 480;
export const HEIGHT = 640;
export const SHIP_Y = 590;

const FALL_SPEED = 180;

/** Games with the same seed have the same meteors. */
export function createGame(seed = 1) {
  return {
    ship: { x: WIDTH / 2 - 20, width: 40 },
    meteors: [],
    fallSpeed: FALL_SPEED,
    time: 0,
    seed,
    lives: 3,
    score: 0,
    status: 'playing',
  };
}

/** A number from 0 to 1. Everything random in the game comes from here, so that a game can be played again. */
export function nextRandom(state) {
  state.seed = (state.seed + 0x6d2b79f5) | 0;
  let mixed = Math.imul(state.seed ^ (state.seed >>> 15), 1 | state.seed);
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
}

/**
 * Moves the game on: changes `state` by what happens in that many seconds.
 * `input` says which keys are held: { left, right }.
 */
export function step(_state, _input, _seconds) {
  // The first playable version is built here.
}
