/**
 * The rules of the game. Nothing here draws or reads keys, so the game can be tested without a screen.
 *
 * A game is one record, `state`:
 *   paddle   { x, width }               x is its left edge; its top edge is at PADDLE_Y
 *   balls    [{ x, y, vx, vy }]         the centre, and the speed in pixels a second
 *   bricks   [{ x, y, width, height }]  those still standing; `power: true` marks a power brick
 *   speed    how fast a new ball flies, in pixels a second
 *   lives, score
 *   status   'playing', then 'won' or 'lost'; before it begins, such as on a start screen, 'ready'
 *
 * What the student has decided stands in "game-spec.json" at the top of the project, such as
 *   { "controls": { "left": ["ArrowLeft", "a"], "right": [...] }, "lives": 3, "points": 10, "win": "...", "restart": "r" }
 * Later "feature" joins it, which has to be called so.
 */
export const WIDTH = 640;
export const HEIGHT = 480;
export const PADDLE_Y = 440;
export const BALL_RADIUS = 7;

const COLUMNS = 8;
const ROWS = 4;
const BRICK = { width: 68, height: 20, gap: 8, top: 50 };
const SPEED = 300;

export function createGame() {
  const bricks = Array.from({ length: COLUMNS * ROWS }, (_, index) => ({
    x: BRICK.gap + (index % COLUMNS) * (BRICK.width + BRICK.gap) + 12,
    y: BRICK.top + Math.floor(index / COLUMNS) * (BRICK.height + BRICK.gap),
    width: BRICK.width,
    height: BRICK.height,
  }));
  return {
    paddle: { x: WIDTH / 2 - 50, width: 100 },
    balls: [{ x: WIDTH / 2, y: PADDLE_Y - 30, vx: SPEED * 0.6, vy: -SPEED * 0.8 }],
    bricks,
    speed: SPEED,
    lives: 3,
    score: 0,
    status: 'playing',
  };
}

/**
 * Moves the game on: changes `state` by what happens in that many seconds.
 * `input` says which keys are held: { left, right }.
 */
export function step(_state, _input, _seconds) {
  // The first playable version is built here.
}
